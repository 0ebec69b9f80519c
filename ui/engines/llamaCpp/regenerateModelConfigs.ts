/*
 * Works out a context size for each model of the managed providers and sends the whole set to the
 * server in one request. Sizes are first chosen from the model files, the number of parallel chats
 * and the system's information, then replaced where a saved configuration asks for its own.
 */
import { Result } from '#ui/core/result.ts'
import { useSystemInfoStore } from '#ui/core/system/systemInfoStore.ts'
import { repoFetchAllLanguageModelConfigs } from '#ui/data/modelConfigs/modelConfigRepository.ts'
import { chooseContextSize } from '../localModels/fit/modelFit.ts'
import { useLlamaCppServiceStore } from './llamaCppServiceStore.ts'
import { findManagedProviders } from './managedProvider.ts'
import { readModelFacts } from './readModelFacts.ts'

const EMBEDDING_CONTEXT_SIZE = 8192

/**
 * Tells the server how large a context each model of the open workspace has, and which ones are for embeddings.
 * The server starts its models with it; a request cannot change it.
 */
export async function regenerateModelConfigs(): Promise<void> {
  // This also loads the server's info, which `parallelSequences` is read from below. A locked
  // workspace yields no providers, so nothing is sent then.
  const providers = await findManagedProviders()
  const models = providers.flatMap(provider => provider.models ?? [])
  if (models.length === 0)
    return
  const system = useSystemInfoStore()
  const server = useLlamaCppServiceStore()
  const [facts] = await Promise.all([readModelFacts(models.map(({ id }) => id)), system.loadSystemInfo()])
  const chats = server.info?.parallelSequences ?? 2
  const sizes = Object.fromEntries(
    models.map(({ id, purpose }) => [id, purpose?.embedding ? EMBEDDING_CONTEXT_SIZE : chooseContextSize(facts[id], chats, system.systemInfo)]),
  )
  const embeddingModelIds = models.filter(({ purpose }) => purpose?.embedding).map(({ id }) => id)
  for (const { providerId, modelId, value } of await repoFetchAllLanguageModelConfigs()) {
    // A missing setting becomes NaN and fails `size > 0`, as zero does, so the chosen size stays.
    // A saved 4096 replaces 8192 for an embedding model, but for a chat model it goes through
    // `chooseContextSize` first.
    const size = Number(value?.modelParams?.numCtx)
    if (modelId in sizes && size > 0 && providers.some(({ id }) => id === providerId))
      sizes[modelId] = embeddingModelIds.includes(modelId) ? size : chooseContextSize(facts[modelId], chats, system.systemInfo, size)
  }
  await Result.orThrow(server.updateModelConfigs({ modelCtxSizes: sizes, embeddingModelIds }))
}
