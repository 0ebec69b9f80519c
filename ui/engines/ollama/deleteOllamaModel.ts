/*
 * Deletes a model through the provider's server and reloads the registry, so that the model leaves
 * the lists. A refused deletion throws before the reload and comes back as an error Result.
 */
import type { LanguageModelProvider } from '#ui/models/providers/languageModelProvider.ts'
import { Result } from '#ui/core/result.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { ollamaServerOf } from './ollamaServer.ts'

/** Deletes a model from the Ollama server that has it. */
export function deleteOllamaModel(modelId: string, provider: LanguageModelProvider): Promise<Result<undefined>> {
  return Result.from(async () => {
    await ollamaServerOf(provider).deleteModel(modelId)
    await useLanguageModelsRegistryStore().loadLanguageModels(true)
    return undefined
  })
}
