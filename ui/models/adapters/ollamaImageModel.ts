/*
 * Makes images by handing the work to the OpenAI client, pointed at an address derived from the
 * server's base URL. Servers differ in where they keep these endpoints, so two addresses are
 * derived. A call goes to the primary one first, and to the fallback only if the error looks like
 * a missing endpoint.
 */
import type { ImageModelV4 } from '@ai-sdk/provider'
import type { OllamaServer } from './ollamaServer.ts'
import { createOpenAI } from '@ai-sdk/openai'

/**
 * Trailing slashes go before the change, so the endsWith checks of the callers also hold for
 * "/api/".
 */
function replacePath(baseURL: string, change: (path: string) => string): string {
  const url = new URL(baseURL)
  url.pathname = change(url.pathname.replace(/\/+$/, ''))
  return url.href
}

/** Where the server's OpenAI-compatible endpoints are, and where else they may be. */
export function openAICompatibleBasesOf(baseURL: string): { primary: string, fallback: string } {
  return {
    primary: replacePath(baseURL, (path) => {
      // The path "/api" becomes "/v1/", "/v1" becomes "/v1/", and an empty path becomes "/v1/"
      // too.
      if (path.endsWith('/api'))
        return `${path.slice(0, -'/api'.length)}/v1/`
      return path.endsWith('/v1') ? `${path}/` : `${path}/v1/`
    }),
    fallback: replacePath(baseURL, (path) => {
      // The path "/api" becomes "/api/v1/". For "/api/v1" both addresses are the same.
      if (path.endsWith('/api/v1'))
        return `${path}/`
      return path.endsWith('/api') ? `${path}/v1/` : `${path}/api/v1/`
    }),
  }
}

/**
 * Compared with lowercased messages, so entries must be in lower case.
 */
const MISSING_ENDPOINT = ['invalid json response', 'unexpected end of json input', 'not found', '404']

function looksLikeMissingEndpoint(error: unknown): boolean {
  if (typeof error !== 'object' || error === null)
    return false
  const { statusCode, message, responseBody } = error as { statusCode?: unknown, message?: unknown, responseBody?: unknown }
  return statusCode === 404 || statusCode === 405
    || (typeof message === 'string' && MISSING_ENDPOINT.some(text => message.toLowerCase().includes(text)))
    || (typeof responseBody === 'string' && responseBody.toLowerCase().includes('not found'))
}

/** Makes images through the server's OpenAI-compatible endpoints. */
export function createOllamaImageModel(modelId: string, { baseURL, headers, fetch }: OllamaServer): ImageModelV4 {
  const { primary, fallback } = openAICompatibleBasesOf(baseURL)
  // Without a key the OpenAI client would look for one in the environment and throw if it found
  // none, hence the filler.
  const apiKey = (headers?.Authorization ?? headers?.authorization)?.replace(/^bearer\s+/i, '') || 'ollama'
  const modelAt = (address: string) => createOpenAI({ name: 'openai', baseURL: address, apiKey, headers, fetch }).image(modelId)
  const model = modelAt(primary)
  return {
    specificationVersion: 'v4',
    provider: model.provider,
    modelId: model.modelId,
    maxImagesPerCall: model.maxImagesPerCall,
    async doGenerate(options) {
      try {
        return await model.doGenerate(options)
      }
      catch (error) {
        if (!looksLikeMissingEndpoint(error))
          throw error
        // The outcome is not remembered: the next call tries the primary address first again.
        return modelAt(fallback).doGenerate(options)
      }
    },
  }
}
