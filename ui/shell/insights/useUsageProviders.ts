/*
 * Turns the registry's available providers into a short list of names, icons and models for
 * choosing whose usage to see. Each call starts loading the registry without waiting, and the list
 * follows as it fills.
 */
import { computed } from 'vue'
import { memoizedFindModelItemByProviderId } from '#ui/models/providers/providerDefinitions.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { displayNameOf } from '#ui/models/selector/modelSections.ts'

export interface UsageProvider {
  id: string
  name: string
  icon: string
  models: { id: string, label: string }[]
}

/** The providers whose usage can be looked at. */
export function useUsageProviders() {
  const registry = useLanguageModelsRegistryStore()
  void registry.loadLanguageModels()
  const providers = computed<UsageProvider[]>(() => registry.availableLanguageModelInferenceProviders.map(({ id, name, metadata, models }) => ({
    id,
    name,
    icon: memoizedFindModelItemByProviderId(metadata.providerId)?.icon ?? 'tabler:cloud-question',
    models: models.map(model => ({ id: model.id, label: displayNameOf(model) })),
  })))
  // Only an empty list counts as loading, so providers already shown stay while the registry
  // builds them again.
  const areLoading = computed(() => !providers.value.length && (registry.loadStatusState === 'pending' || registry.isBuildingProviders))
  return { providers, areLoading }
}
