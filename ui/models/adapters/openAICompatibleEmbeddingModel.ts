/*
 * Makes an embedding model for the AI SDK out of a server with an OpenAI-style embeddings
 * endpoint. doEmbed posts the model id and all its values in one request, and readAnswer checks
 * the body before doEmbed reshapes it. An error status goes to failedResponseHandler instead,
 * which takes the message out of the server's JSON.
 */
import type { EmbeddingModelV4 } from '@ai-sdk/provider'
import type { ResponseHandler } from '@ai-sdk/provider-utils'
import { APICallError } from '@ai-sdk/provider'
import { combineHeaders, createJsonErrorResponseHandler, postJsonToApi } from '@ai-sdk/provider-utils'
import { z } from 'zod'

interface EmbeddingSettings { baseURL: string, headers: Record<string, string>, fetch: typeof globalThis.fetch }

interface Answer { data: { embedding: number[] }[], usage?: { prompt_tokens?: number } | null }

const failedResponseHandler = createJsonErrorResponseHandler({
  errorSchema: z.object({ error: z.object({ message: z.string() }) }),
  errorToMessage: ({ error }) => error.message,
})

/**
 * An empty array is no vector, as its first element is undefined.
 */
const isVector = (value: unknown) => Array.isArray(value) && typeof value[0] === 'number'

/** Looks at every vector but not at all of its numbers, as the library's own model does: a stack brings millions of them. */
const readAnswer: ResponseHandler<Answer> = async ({ response, url, requestBodyValues }) => {
  // Read as text first, so that the error can quote a body that is not JSON.
  const text = await response.text()
  try {
    const value = JSON.parse(text) as Answer
    // A body without data throws here, which ends in the same error as a wrong vector.
    if (value.data.every(({ embedding }) => isVector(embedding)))
      return { value }
  }
  catch {}
  throw new APICallError({
    message: 'The server did not answer with embeddings',
    statusCode: response.status,
    responseBody: text.slice(0, 1000),
    url,
    requestBodyValues,
  })
}

export function createOpenAICompatibleEmbeddingModel(modelId: string, { baseURL, headers, fetch }: EmbeddingSettings): EmbeddingModelV4 {
  return {
    specificationVersion: 'v4',
    provider: 'openai.embedding',
    modelId,
    maxEmbeddingsPerCall: 2048,
    supportsParallelCalls: true,
    async doEmbed({ values, abortSignal, headers: callHeaders }) {
      const { value: { data, usage } } = await postJsonToApi({
        url: `${baseURL}/embeddings`,
        headers: combineHeaders(headers, callHeaders),
        body: { model: modelId, input: values },
        abortSignal,
        fetch,
        failedResponseHandler,
        successfulResponseHandler: readAnswer,
      })
      // Usage may be absent or null; a count of 0 is still reported.
      return {
        embeddings: data.map(({ embedding }) => embedding),
        usage: usage?.prompt_tokens === undefined ? undefined : { tokens: usage.prompt_tokens },
        warnings: [],
      }
    },
  }
}
