import type { FeatureExtractionPipeline } from '@huggingface/transformers'
import type { ThreadService, ThreadSurroundings } from '#main/threads/threadService.ts'
import type { KnowledgeEmbeddingRequests } from '#shared/channels/knowledgeEmbedding.ts'
import { createRequire } from 'node:module'
import { whenRuntimeMissing } from '#main/shell/system/missingRuntime.ts'
import { createEmbeddingModels, modelsFolder } from './embeddingModels.ts'

export type EmbeddingThreadFunctions = Pick<KnowledgeEmbeddingRequests, 'transformer:runTransformation'>

/** Turns texts into vectors on the device. One model is held, the last that was asked for. */
export function createService(
  { settings: { userDataPath }, log, notifyToWindow }: ThreadSurroundings<{ userDataPath: string }>,
): ThreadService<EmbeddingThreadFunctions> {
  const ensureModel = createEmbeddingModels({
    userDataPath,
    log,
    report: (modelId, progress) => notifyToWindow('transformer:downloadProgress', { modelId, progress }),
  })
  let held: { modelId: string, extractor: Promise<FeatureExtractionPipeline> } | undefined

  async function load(modelId: string): Promise<FeatureExtractionPipeline> {
    ensureLibraryLoads()
    await ensureModel(modelId)
    const { env, pipeline } = await import('@huggingface/transformers')
    env.allowRemoteModels = false
    env.localModelPath = modelsFolder(userDataPath)
    env.cacheDir = modelsFolder(userDataPath)
    return pipeline('feature-extraction', modelId, { dtype: 'fp32' })
  }

  function extractorOf(modelId: string): Promise<FeatureExtractionPipeline> {
    if (held?.modelId === modelId)
      return held.extractor
    const made = { modelId, extractor: load(modelId) }
    held = made
    made.extractor.catch((error) => {
      log.error(`The model "${modelId}" could not be loaded:`, error)
      // Forgets the model, so that the next request loads it again.
      if (held === made)
        held = undefined
    })
    return made.extractor
  }

  return {
    'transformer:runTransformation': async ({ texts, modelId }) => {
      const extractor = await extractorOf(modelId)
      const vectors: Float32Array[] = []
      for (const text of texts) {
        // The end of a text that is too long would count for nothing, and nobody would know.
        const length = extractor.tokenizer.encode(text).length
        const limit = extractor.tokenizer.model_max_length
        if (length > limit)
          throw new Error(`The input is too long for the model: ${length} tokens, where it reads ${limit}`)
        const output = await extractor(text, { pooling: 'mean', normalize: true })
        vectors.push(Float32Array.from(output.data as Float32Array))
      }
      return vectors
    },
  }
}

/** Fails before a model is fetched in vain. An `import` that failed would fail for good, even after the user has installed what was missing. */
function ensureLibraryLoads(): void {
  try {
    createRequire(import.meta.resolve('@huggingface/transformers'))('onnxruntime-node')
  }
  catch (error) {
    throw whenRuntimeMissing(error) ?? error
  }
}
