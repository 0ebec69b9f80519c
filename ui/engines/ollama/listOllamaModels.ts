/*
 * Joins the models of a provider with the entries saved for them in the registry, matched by id,
 * and describes each as installed. Without a provider the list is empty.
 */
import type { LanguageModelProvider } from '#ui/models/providers/languageModelProvider.ts'
import type { InstalledModel } from '../installedModel.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { describeInstalledModel } from '../installedModel.ts'

/** What an Ollama server has, by the provider that leads to it. */
export function listOllamaModels(provider: LanguageModelProvider | undefined): InstalledModel[] {
  const stored = useLanguageModelsRegistryStore().savedLanguageModelsProviders.find(({ id }) => id === provider?.id)?.models
  // The provider's id, label and purpose come after the saved entry and so override it.
  return provider?.models.map(({ id, metadata: { label, purpose, details } }) => describeInstalledModel({
    entry: { ...stored?.find(entry => entry.id === id), id, label, purpose },
    providerId: provider.id,
    details,
  })) ?? []
}
