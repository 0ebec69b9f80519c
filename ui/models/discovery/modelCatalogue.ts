import type { ModelPurpose, ModelPurposes, ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'
import type { RegistryModel } from '../providers/languageModelProvider.ts'
import { modelCatalogue } from '#registries/modelCatalogue.ts'
import { ollamaFamilies } from '#registries/ollamaFamilies.ts'
import { findModelLogo } from '#ui/core/constants/modelLogos.ts'
import { isZivuCliProxyProvider } from '../providers/providerKinds.ts'
import { resolveSupportedReasoningEfforts } from '../thinking/supportedReasoningEfforts.ts'
import { VENDOR_LOOKS } from './vendorLooks.ts'

type ModelMetadata = RegistryModel['metadata']

/** Vendors whose lists do not say how much a model may think; its name does. */
const resolvesEfforts = (vendorId: string) => ['openai', 'azure', 'openaiCompatible'].includes(vendorId) || isZivuCliProxyProvider(vendorId)

/** Reasoning efforts of a listed model, or nothing when they are not known. */
export function effortsOf(vendorId: string, { id, supportedReasoningEfforts }: Pick<ProviderModelEntry, 'id' | 'supportedReasoningEfforts'>): string[] | undefined {
  return resolvesEfforts(vendorId) ? resolveSupportedReasoningEfforts(id, supportedReasoningEfforts) : supportedReasoningEfforts
}

/** The models of a vendor that are known without asking it. */
export function findCatalogueModels(vendorId: string): ProviderModelEntry[] {
  const models = modelCatalogue.providers.find(({ id }) => id === vendorId)?.models ?? []
  return models.map((model) => {
    const efforts = effortsOf(vendorId, model)
    return { ...model, ...efforts ? { supportedReasoningEfforts: efforts } : {} }
  })
}

/** What a stored model entry of any vendor but the Ollama family shows. */
export function findNonOllamaModelDetailsRegistry(vendorId: string, entry: ProviderModelEntry): ModelMetadata {
  const known = findCatalogueModels(vendorId).find(({ id }) => id === entry.id)
  const efforts = effortsOf(vendorId, { id: entry.id, supportedReasoningEfforts: entry.supportedReasoningEfforts ?? known?.supportedReasoningEfforts })
  return {
    label: entry.label || known?.label || known?.id || entry.id || 'Unknown',
    status: 'available',
    isCustom: entry.isCustom ?? false,
    useResponsesApi: entry.useResponsesApi ?? false,
    purpose: { ...entry.purpose ?? known?.purpose ?? { text: true, streaming: true }, ...efforts?.length ? { thinking: true } : {} },
    supportedReasoningEfforts: efforts,
    maxContextSize: entry.maxContextSize ?? known?.maxContextSize ?? null,
    icon: VENDOR_LOOKS[vendorId]?.icon ?? null,
  }
}

const LONGEST_FIRST = Object.keys(ollamaFamilies).sort((one, other) => other.length - one.length)

function purposeOfOllamaModel(name: string): ModelPurposes {
  const family = name.toLowerCase().split('/').at(-1)!.split(':')[0]!
  const known = LONGEST_FIRST.find(key => family === key || family.startsWith(`${key}-`))
  const names = (known ? ollamaFamilies[known]! : /embed|minilm/.test(family) ? 'embedding' : 'text').split(' ') as ModelPurpose[]
  const isChat = !names.includes('embedding')
  return { ...Object.fromEntries(names.map(purpose => [purpose, true])), streaming: isChat }
}

/** What a model of an Ollama server shows, by its name. */
export function findOllamaModelDetailsFromRegistry(name: string): ModelMetadata {
  const efforts = resolveSupportedReasoningEfforts(name.split(':')[0]!)
  return {
    label: name,
    status: 'available',
    purpose: purposeOfOllamaModel(name),
    ...efforts ? { supportedReasoningEfforts: efforts } : {},
    icon: findModelLogo(name) ?? 'IconOllama',
  }
}
