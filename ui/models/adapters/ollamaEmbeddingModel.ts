/*
 * Turns texts into embedding vectors by posting them one after another to the server's embed
 * endpoint and gathering the vectors and token counts into a single result. Requests of one call
 * run in sequence, so the vectors keep the order of the values. A failure in one of them rejects
 * the whole call, and the vectors gathered before it are lost.
 */
import type { EmbeddingModelV4 } from '@ai-sdk/provider'
import type { OllamaServer } from './ollamaServer.ts'
import { combineHeaders, createJsonResponseHandler, postJsonToApi } from '@ai-sdk/provider-utils'
import { z } from 'zod'
import { toServerOptions } from './ollamaChatModel.ts'
import { ollamaFailedResponseHandler } from './ollamaErrors.ts'

/**
 * Told to callers as the limit and enforced again in doEmbed: 2048 values pass, 2049 throw before
 * a request is sent.
 */
const MAXIMUM = 2048

/**
 * The embeddings are optional here so that a reply without them passes the schema and meets the
 * plainer error in doEmbed.
 */
const responseSchema = z.object({ embeddings: z.array(z.array(z.number())).optional(), prompt_eval_count: z.number().nullish(), model: z.string().optional() })

/** Embeds one value a request: servers differ in what they do with lists. */
export function createOllamaEmbeddingModel(modelId: string, params: Record<string, unknown>, { baseURL, headers, fetch }: OllamaServer): EmbeddingModelV4 {
  return {
    specificationVersion: 'v4',
    provider: 'ollama.embedding',
    modelId,
    maxEmbeddingsPerCall: MAXIMUM,
    supportsParallelCalls: true,
    async doEmbed({ values, abortSignal, headers: callHeaders }) {
      if (values.length > MAXIMUM)
        throw new Error(`Too many values to embed. Maximum: ${MAXIMUM}, Received: ${values.length}`)
      const embeddings: number[][] = []
      let tokens = 0
      for (const input of values) {
        if (input === undefined || input === null)
          continue
        const { value } = await postJsonToApi({
          url: `${baseURL}/embed`,
          headers: combineHeaders(headers, callHeaders),
          // Otherwise the server would silently leave out the end of a long text.
          body: { input, model: modelId, truncate: false, options: toServerOptions(params) },
          abortSignal,
          fetch,
          failedResponseHandler: ollamaFailedResponseHandler,
          successfulResponseHandler: createJsonResponseHandler(responseSchema),
        })
        if (!value.embeddings)
          throw new Error('No embeddings field in response')
        if (!value.embeddings[0])
          throw new Error('Empty embeddings array returned')
        if (abortSignal?.aborted)
          throw new Error('Embedding generation aborted')
        embeddings.push(value.embeddings[0])
        // A server that reports no count adds 0, so the sum covers only what was reported.
        tokens += value.prompt_eval_count ?? 0
      }
      // An empty list is no error and gives an empty result; this is for a list in which every
      // value was skipped.
      if (values.length > 0 && embeddings.length === 0)
        throw new Error('No valid values provided for embedding (all were undefined/null)')
      return { embeddings, usage: { tokens }, warnings: [] }
    },
  }
}
