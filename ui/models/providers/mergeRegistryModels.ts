import type { ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'
import type { RegistryModel } from './languageModelProvider.ts'

interface MergeRequest {
  /** What the vendor offers. */
  factoryModels: RegistryModel[]
  recordModels: ProviderModelEntry[] | null
  extras: Record<string, unknown>
  /** Custom logos by model id. */
  modelLogos?: Record<string, string>
  recordLogo?: string | null
}

/** The models of a provider with what the user has set for them. A team decides which of its provider's models there are. */
export function mergeRegistryModels({ factoryModels, recordModels, extras, modelLogos = {}, recordLogo }: MergeRequest): RegistryModel[] {
  const entries = new Map((recordModels ?? []).map(entry => [entry.id, entry]))
  const isRestricted = (extras.source === 'teamVirtual' || extras.readOnly === true) && entries.size > 0
  return factoryModels.filter(({ id }) => !isRestricted || entries.has(id)).map((model) => {
    const { label, supportedReasoningEfforts, icon } = model.metadata
    const cascadedLogo = extras.logoCascade === false ? undefined : recordLogo
    const metadata = { ...model.metadata, icon: modelLogos[model.id] ?? cascadedLogo ?? icon }
    const entry = entries.get(model.id)
    if (!entry)
      return { ...model, metadata }
    return {
      ...model,
      metadata: {
        ...metadata,
        label: entry.label ?? label ?? '',
        purpose: { ...entry.purpose ?? model.metadata.purpose, ...supportedReasoningEfforts ? { thinking: supportedReasoningEfforts.length > 0 } : {} },
        useResponsesApi: entry.useResponsesApi ?? false,
        maxContextSize: entry.maxContextSize ?? model.metadata.maxContextSize ?? null,
      },
    }
  })
}
