/*
 * Finds or sets up a model that makes pictures. One function looks at what is available and, with
 * a saved key, adds a missing model itself; the other saves a key that the user has just given.
 * Both keep the provider's other models.
 */
import type { FirstImageModel } from '#registries/onboarding.ts'
import type { Result as Outcome } from '#ui/core/result.ts'
import { firstImageModels } from '#registries/onboarding.ts'
import { Result } from '#ui/core/result.ts'
import { upsertLanguageModelProvider } from '#ui/models/records/languageModelProviders.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'

const entryOf = ({ model, label }: FirstImageModel) => ({ id: model, label, purpose: { image: true, text: false } })

/** Answers whether a model for pictures is at hand. Where a key is known, it only has to be added. */
export async function readyImageModel(): Promise<boolean> {
  const registry = useLanguageModelsRegistryStore()
  await registry.ensureInferenceProvidersReady()
  // Any model for pictures will do here, also one that is not among the first choices.
  if (registry.availableLanguageModelInferenceProviders.some(({ models }) => models.some(({ metadata }) => metadata.purpose?.image)))
    return true
  for (const choice of firstImageModels) {
    // The choices are tried in the order of the registry, and the first with a saved key wins.
    const record = registry.savedLanguageModelsProviders.find(({ providerId, credentials }) => providerId === choice.vendorId && credentials?.apiKey)
    const models = record?.models ?? []
    if (!record)
      continue
    // Added only if it is not listed, so a repeated call makes no duplicate.
    if (!models.some(({ id }) => id === choice.model))
      await Result.orThrow(registry.updateLanguageModelProvider(record.id, { models: [...models, entryOf(choice)] }))
    return true
  }
  return false
}

/** The key is not tried out. What else is known of the provider stays. */
export function connectImageProvider(choice: FirstImageModel, apiKey: string): Promise<Outcome<unknown>> {
  const { vendorId, vendor, model } = choice
  return Result.from(async () => {
    const registry = useLanguageModelsRegistryStore()
    const known = registry.savedLanguageModelsProviders.find(({ providerId }) => providerId === vendorId)
    // An entry with the same id is replaced: models a and b become a and a new b when b is chosen.
    // Other credentials stay beside the new key.
    await Result.orThrow(upsertLanguageModelProvider(vendorId, {
      name: known?.name ?? vendor,
      providerId: vendorId,
      credentials: { ...known?.credentials, apiKey },
      models: [...(known?.models ?? []).filter(({ id }) => id !== model), entryOf(choice)],
      extras: known?.extras ?? {},
    }))
    // Comes after the saving, so that the registry reads the provider with its new key.
    await registry.loadLanguageModels(true)
  })
}
