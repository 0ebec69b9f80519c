import { repoFetchAllLanguageModelConfigs } from '#ui/data/modelConfigs/modelConfigRepository.ts'
import { useLlamaCppServiceStore } from './llamaCppServiceStore.ts'
import { findManagedProviders } from './managedProvider.ts'

/** What a model gets that no size was saved for. */
const DEFAULT_CONTEXT_SIZE = 8192

/**
 * Tells the server how large a context each model of the open workspace has, and which ones are for embeddings.
 * The server starts its models with it; a request cannot change it.
 */
export async function regenerateModelConfigs(): Promise<void> {
  const providers = await findManagedProviders()
  const models = providers.flatMap(provider => provider.models ?? [])
  if (models.length === 0)
    return
  const sizes = Object.fromEntries(models.map(({ id }) => [id, DEFAULT_CONTEXT_SIZE]))
  for (const { providerId, modelId, value } of await repoFetchAllLanguageModelConfigs()) {
    const size = Number(value?.modelParams?.numCtx)
    if (modelId in sizes && size > 0 && providers.some(({ id }) => id === providerId))
      sizes[modelId] = size
  }
  const embeddingModelIds = models.filter(({ purpose }) => purpose?.embedding).map(({ id }) => id);
  (await useLlamaCppServiceStore().updateModelConfigs({ modelCtxSizes: sizes, embeddingModelIds })).unwrap()
}
