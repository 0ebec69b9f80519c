/*
 * Puts chat models of its own over a given provider and keeps the rest of what that provider
 * offers. The settings are taken once; each model made later builds its address and headers from
 * them through the two callbacks it is given.
 */
import type { LanguageModelV4, ProviderV4 } from '@ai-sdk/provider'
import { retrievalMetadataExtractor } from '../adapters/citations.ts'
import { DrawingChatModel } from '../adapters/drawingChatModel.ts'

interface OpenAICompatibleChatSettings {
  name: string
  baseURL: string
  apiKey?: string
  headers?: Record<string, string>
  queryParams?: Record<string, string>
  fetch?: typeof globalThis.fetch
  includeUsage?: boolean
  supportsStructuredOutputs?: boolean
}

type OpenAICompatibleChatProvider<Base extends object> = Base & {
  (modelId: string): LanguageModelV4
  languageModel: (modelId: string) => LanguageModelV4
  chatModel: (modelId: string) => LanguageModelV4
}

/** The base provider with chat models of our own, whose address and response metadata we decide. */
export function createOpenAICompatibleChatProvider<Base extends Partial<ProviderV4>>(
  base: Base,
  { name, baseURL, apiKey, headers, queryParams, fetch, includeUsage, supportsStructuredOutputs }: OpenAICompatibleChatSettings,
): OpenAICompatibleChatProvider<Base> {
  const baseAddress = baseURL.replace(/\/+$/, '')

  function urlOf({ path }: { path: string }): string {
    const url = new URL(baseAddress + path)
    if (queryParams)
      url.search = new URLSearchParams(queryParams).toString()
    return url.href
  }

  const chatModel = (modelId: string): LanguageModelV4 => new DrawingChatModel(modelId, {
    provider: `${name}.chat`,
    url: urlOf,
    // Later entries win, so an `Authorization` among the given headers replaces the key's.
    headers: () => ({ ...apiKey ? { Authorization: `Bearer ${apiKey}` } : {}, ...headers }),
    fetch,
    includeUsage,
    supportsStructuredOutputs,
    metadataExtractor: retrievalMetadataExtractor,
  })
  // The order matters: our two factories come after `base` and so replace its own of the same
  // names.
  return Object.assign((modelId: string) => chatModel(modelId), base, { languageModel: chatModel, chatModel })
}
