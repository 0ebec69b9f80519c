/*
 * Narrows a provider's models by search text, then by ticked state and capability, and sorts what
 * is left by name if asked. The sort makes a new array, so the caller's list keeps its order.
 */
import type { ModelPurpose, ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'
import { holdsWords } from '#shared/searchWords.ts'
import { compareTexts } from '#ui/core/texts/compareNames.ts'
import { useFuzzySearch } from '#ui/kit/search/useFuzzySearch.ts'

type SelectionFilter = 'all' | 'selected' | 'unselected'

export interface ModelListFilter {
  query: string
  isFuzzy: boolean
  selection: SelectionFilter
  capabilities: ModelPurpose[]
  direction: 'default' | 'asc' | 'desc'
}

const { fuzzyFilter } = useFuzzySearch()
const nameOf = ({ label, id }: ProviderModelEntry): string => (label || id).toLowerCase()

/** The models of the list that the user asked to see. */
export function filterProviderModels(models: ProviderModelEntry[], chosenIds: ReadonlySet<string>, filter: ModelListFilter): ProviderModelEntry[] {
  const found = filter.isFuzzy
    ? fuzzyFilter(models, filter.query, ({ label, id }) => [label, id])
    : models.filter(({ label, id }) => holdsWords(`${label}\n${id}`, filter.query))
  // For 'unselected' the right side is false, so a model stays when its id is not chosen. With
  // several capabilities ticked, one match is enough.
  const shown = found
    .filter(({ id }) => filter.selection === 'all' || chosenIds.has(id) === (filter.selection === 'selected'))
    .filter(({ purpose }) => !filter.capabilities.length || filter.capabilities.some(capability => purpose?.[capability]))
  // Keeps the order that the search gave, which sorting by name would lose.
  if (filter.direction === 'default')
    return shown
  const sign = filter.direction === 'asc' ? 1 : -1
  return shown.toSorted((one, other) => sign * compareTexts(nameOf(one), nameOf(other)))
}
