import type { ModelPurpose } from '#ui/data/schema/modelInfo.ts'
import type { RegistryModel } from '../providers/languageModelProvider.ts'
import { nameOfModelFile } from '#shared/models/nameOfModelFile.ts'
import { holdsWords } from '#shared/searchWords.ts'
import { compareNames, compareTexts } from '#ui/core/texts/compareNames.ts'
import { useFuzzySearch } from '#ui/kit/search/useFuzzySearch.ts'

/** The models of one provider. */
export interface ModelGroup { name: string, createdAt?: string, models: RegistryModel[] }

export interface ModelSection { name: string, models: RegistryModel[], isPinnedModels: boolean }

export type SortDirection = 'asc' | 'desc'

/** How the user wants to see the list. */
export interface ModelListDisplay {
  isFuzzy: boolean
  purposes: ModelPurpose[]
  providerSort: 'none' | 'name' | 'createdAt'
  providerDirection: SortDirection
  isGrouped: boolean
  modelSort: 'none' | 'name' | 'recent'
  modelDirection: SortDirection
}

interface ModelSectionsInput {
  groups: ModelGroup[]
  pinned: RegistryModel[]
  searchText: string
  display: ModelListDisplay
  /** By `modelKey`; the larger, the more recent. */
  recency?: Record<string, number>
  titles: { pinned: string, models: string }
}

const { fuzzySearchMatch } = useFuzzySearch()

/** Older records name two purposes differently. */
const aliases: Partial<Record<ModelPurpose, string>> = { coding: 'code', thinking: 'reasoning' }

/** Servers that were started by hand call a model by the whole path of its file. */
const MODEL_FILE = /^(?:\/|[a-z]:\\).*\.gguf$/i

export function displayNameOf({ metadata, name }: RegistryModel): string {
  const label = metadata.label || name
  return MODEL_FILE.test(label) ? nameOfModelFile(label) : label
}

export const modelKey = ({ providerId, id }: Pick<RegistryModel, 'providerId' | 'id'>): string => `${providerId}-${id}`

function hasPurpose({ metadata }: RegistryModel, purposes: ModelPurpose[]): boolean {
  const record = metadata.purpose as Record<string, boolean> | undefined
  return record !== undefined && purposes.some(purpose => record[purpose] === true || record[aliases[purpose] ?? purpose] === true)
}

/** Whether a model is good for nothing but the given purposes. A model that says nothing is not. */
export function hasOnlyPurposes({ metadata }: RegistryModel, purposes: ModelPurpose[]): boolean {
  // Streaming says only how a model answers.
  const own = Object.entries(metadata.purpose ?? {}).filter(([purpose, has]) => has && purpose !== 'streaming').map(([purpose]) => purpose)
  return own.length > 0 && own.every(purpose => purposes.includes(purpose as ModelPurpose))
}

function inDirection<Item>(items: Item[], direction: SortDirection, compare: (one: Item, other: Item) => number): Item[] {
  const sign = direction === 'asc' ? 1 : -1
  return items.toSorted((one, other) => sign * compare(one, other))
}

/** What the list shows: the pinned models, then each provider's or all in one. */
export function buildModelSections({ groups, pinned, searchText, display, recency = {}, titles }: ModelSectionsInput): ModelSection[] {
  const query = searchText.trim().replace(/[._-]+/g, '-')
  function matches(...names: string[]): boolean {
    // "gpt 4o" and "gpt-4o" are the same to most people, but whoever writes "gpt-4" does not mean "GPT-5.4".
    const joined = names.map(name => name.replace(/[\s._-]+/g, '-'))
    // Fuzzy search wants all letters of a word in a single name: two names together have nearly any.
    return holdsWords(joined.join('-'), query) || (display.isFuzzy && query.split(/\s+/).every(word => joined.some(name => fuzzySearchMatch(name, word))))
  }

  function sortModels(models: RegistryModel[]): RegistryModel[] {
    if (display.modelSort === 'none')
      return models
    return inDirection(models, display.modelDirection, display.modelSort === 'name'
      ? (one, other) => compareTexts(displayNameOf(one), displayNameOf(other))
      : (one, other) => (recency[modelKey(one)] ?? 0) - (recency[modelKey(other)] ?? 0))
  }

  function sortGroups(list: ModelGroup[]): ModelGroup[] {
    if (display.providerSort === 'none')
      return list
    return inDirection(list, display.providerDirection, display.providerSort === 'name'
      ? compareNames
      : (one, other) => compareTexts(one.createdAt ?? '', other.createdAt ?? ''))
  }

  const shown = sortGroups(groups
    .map(group => ({
      ...group,
      models: sortModels(group.models.filter(model =>
        matches(group.name, displayNameOf(model)) && (!display.purposes.length || hasPurpose(model, display.purposes)))),
    }))
    .filter(({ models }) => models.length))
  const shownPinned = sortModels(query ? pinned.filter(model => matches(displayNameOf(model))) : pinned)
  const pinnedSection = shownPinned.length ? [{ name: titles.pinned, models: shownPinned, isPinnedModels: true }] : []

  if (display.isGrouped)
    return [...pinnedSection, ...shown.map(({ name, models }) => ({ name, models, isPinnedModels: false }))]
  const pinnedKeys = new Set(shownPinned.map(modelKey))
  const rest = sortModels(shown.flatMap(({ models }) => models).filter(model => !pinnedKeys.has(modelKey(model))))
  return [...pinnedSection, ...(rest.length ? [{ name: titles.models, models: rest, isPinnedModels: false }] : [])]
}
