import type { CatalogueModel } from '#registries/modelCatalogue.ts'
import type { ModelPurpose, ModelPurposes, ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'
import type { RegistryModel } from '../providers/languageModelProvider.ts'
import type { VendorId } from './vendorLooks.ts'
import { modelCatalogue } from '#registries/modelCatalogue.ts'
import { ollamaFamilies } from '#registries/ollamaFamilies.ts'
import { findModelLogo } from '../avatar/modelLogos.ts'
import { isZivuCliProxyProvider } from '../providers/providerKinds.ts'
import { resolveSupportedReasoningEfforts } from '../thinking/supportedReasoningEfforts.ts'
import { findVendorLook } from './vendorLooks.ts'

type ModelMetadata = RegistryModel['metadata']

/** Vendors whose lists do not say how much a model may think; its name does. */
const resolvesEfforts = (vendorId: string) => ['openai', 'azure', 'openaiCompatible'].includes(vendorId) || isZivuCliProxyProvider(vendorId)

/** Reasoning efforts of a listed model, or nothing when they are not known. */
export function effortsOf(
  vendorId: string,
  { id, supportedReasoningEfforts }: Pick<ProviderModelEntry, 'id' | 'supportedReasoningEfforts'>,
): string[] | undefined {
  return resolvesEfforts(vendorId) ? resolveSupportedReasoningEfforts(id, supportedReasoningEfforts) : supportedReasoningEfforts
}

const purposesIn = (words: string): ModelPurposes => Object.fromEntries(words.split(' ').filter(Boolean).map(purpose => [purpose, true]))

function toEntry(vendorId: string, { id, label, purpose, efforts, maxContextSize }: CatalogueModel): ProviderModelEntry {
  // For most vendors the efforts only say that a model thinks, and the user may have changed that.
  const supportedReasoningEfforts = effortsOf(vendorId, { id, supportedReasoningEfforts: vendorId === 'deepseek' ? efforts?.split(' ') : undefined })
  return {
    id,
    label,
    purpose: purposesIn(purpose),
    ...supportedReasoningEfforts ? { supportedReasoningEfforts } : {},
    ...maxContextSize ? { maxContextSize } : {},
  }
}

/** The models of a vendor that are known, and offered, without asking it. */
export function findCatalogueModels(vendorId: string): ProviderModelEntry[] {
  return (modelCatalogue[vendorId] ?? []).filter(({ isRetired }) => !isRetired).map(model => toEntry(vendorId, model))
}

/** Whose models a vendor sells beside its own. */
const RESOLD: Partial<Record<VendorId, VendorId[]>> = {
  azure: ['openai'],
  openaiCompatible: ['openai'],
  amazonBedrock: ['anthropic'],
  openRouter: ['openai', 'anthropic', 'googleGenerative', 'deepseek', 'xai'],
  zivuCliProxy: ['openai', 'anthropic', 'googleGenerative', 'xai'],
}

/** Vendors write the same name with dots or dashes, with their own name before it and a date, version or variant behind it. */
function bareNameOf(modelId: string): string {
  const name = modelId.toLowerCase().split('/').at(-1)!.replace(/^.*anthropic\./, '').replace(/:.*$/, '')
  return name.replace(/-v\d+$/, '').replace(/-(?:\d{8}|\d{4}-\d{2}-\d{2}|latest)$/, '').replaceAll('.', '-')
}

const byBareName = new Map(Object.entries(modelCatalogue).map(([vendorId, models]) => [vendorId, new Map(models.map(model => [bareNameOf(model.id), model]))]))

/** What is known of a model, also of one that is no longer offered or sold by another vendor. */
export function findCatalogueModel(vendorId: string, modelId: string): CatalogueModel | undefined {
  const name = bareNameOf(modelId)
  const seller = isZivuCliProxyProvider(vendorId) ? 'zivuCliProxy' : vendorId
  return [vendorId, ...RESOLD[seller as VendorId] ?? []].map(maker => byBareName.get(maker)?.get(name)).find(model => model !== undefined)
}

export const findCataloguePurpose = (vendorId: string, modelId: string): ModelPurposes => purposesIn(findCatalogueModel(vendorId, modelId)?.purpose ?? '')

const PROTOCOLS = ['openaiCompatible', 'vornHalyx']

/** What a stored model entry of any vendor but the Ollama family shows. */
export function findNonOllamaModelDetailsRegistry(vendorId: string, entry: ProviderModelEntry): ModelMetadata {
  const found = findCatalogueModel(vendorId, entry.id)
  const known = found && toEntry(vendorId, found)
  const efforts = effortsOf(vendorId, { id: entry.id, supportedReasoningEfforts: entry.supportedReasoningEfforts ?? known?.supportedReasoningEfforts })
  return {
    label: entry.label || known?.label || known?.id || entry.id || 'Unknown',
    status: 'available',
    isCustom: entry.isCustom ?? false,
    useResponsesApi: entry.useResponsesApi ?? false,
    purpose: { ...entry.purpose ?? known?.purpose ?? { text: true, streaming: true }, ...efforts?.length ? { thinking: true } : {} },
    supportedReasoningEfforts: efforts,
    maxContextSize: entry.maxContextSize ?? known?.maxContextSize ?? null,
    ...entry.frameImages && { frameImages: entry.frameImages },
    // A protocol's icon tells nothing about a model: without its maker's logo, it shows its first letter.
    icon: PROTOCOLS.includes(vendorId) ? findModelLogo(entry.id) ?? null : findVendorLook(vendorId)?.icon ?? null,
  }
}

const LONGEST_FIRST = Object.keys(ollamaFamilies).sort((one, other) => other.length - one.length)

/** The capabilities that newer servers name. */
const PURPOSE_OF_CAPABILITY: Record<string, ModelPurpose> = {
  completion: 'text',
  vision: 'vision',
  tools: 'tools',
  thinking: 'thinking',
  embedding: 'embedding',
  image: 'image',
}

function purposeOfOllamaModel(name: string): ModelPurposes {
  const family = name.toLowerCase().split('/').at(-1)!.split(':')[0]!
  const known = LONGEST_FIRST.find(key => family === key || family.startsWith(`${key}-`))
  const names = (known ? ollamaFamilies[known]! : /embed|minilm/.test(family) ? 'embedding' : 'text').split(' ') as ModelPurpose[]
  const isChat = !names.includes('embedding')
  return { ...Object.fromEntries(names.map(purpose => [purpose, true])), streaming: isChat }
}

/** What a model of an Ollama server shows, by its name where the server does not say more. */
export function findOllamaModelDetailsFromRegistry(name: string, capabilities: string[] = []): ModelMetadata {
  const efforts = resolveSupportedReasoningEfforts(name.split(':')[0]!)
  const byName = purposeOfOllamaModel(name)
  const told = capabilities.flatMap(capability => PURPOSE_OF_CAPABILITY[capability] ?? [])
  const purpose = { ...Object.fromEntries(told.map(purpose => [purpose, true])), ...byName.coding ? { coding: true } : {}, streaming: told.includes('text') }
  return {
    label: name,
    status: 'available',
    purpose: told.length > 0 ? purpose : byName,
    ...efforts ? { supportedReasoningEfforts: efforts } : {},
    icon: findModelLogo(name) ?? 'IconOllama',
  }
}
