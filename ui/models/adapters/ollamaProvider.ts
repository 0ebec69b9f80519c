/*
 * Builds the entry point through which chat, embedding and image models of one server are created.
 * The result is a function that makes a chat model when called and also carries the named
 * factories as properties. All of them take their address and headers from the same settings.
 */
import type { EmbeddingModelV4, ImageModelV4, LanguageModelV4 } from '@ai-sdk/provider'
import type { OllamaServer } from './ollamaServer.ts'
import { createOllamaChatModel } from './ollamaChatModel.ts'
import { createOllamaEmbeddingModel } from './ollamaEmbeddingModel.ts'
import { createOllamaImageModel } from './ollamaImageModel.ts'

const DEFAULT_BASE_URL = 'http://127.0.0.1:11434/api'

type Params = Record<string, unknown>
type ChatModelOf = (modelId: string, params?: Params) => LanguageModelV4
type EmbeddingModelOf = (modelId: string, params?: Params) => EmbeddingModelV4
type ImageModelOf = (modelId: string) => ImageModelV4

interface OllamaProvider extends ChatModelOf {
  chat: ChatModelOf
  languageModel: ChatModelOf
  embedding: EmbeddingModelOf
  textEmbedding: EmbeddingModelOf
  textEmbeddingModel: EmbeddingModelOf
  image: ImageModelOf
  imageModel: ImageModelOf
}

/** The models of a server that speaks Ollama's protocol. */
export function createOllamaProvider(settings: Partial<OllamaServer> = {}): OllamaProvider {
  // Worked out anew for each model, which gets its own copy of the headers. Trailing slashes are
  // cut because the models append paths such as "/embed"; an empty address counts as none and
  // gives the default.
  const connection = () => ({ ...settings, baseURL: (settings.baseURL || DEFAULT_BASE_URL).replace(/\/+$/, ''), headers: { ...settings.headers } })
  const chat: ChatModelOf = (modelId, params = {}) => createOllamaChatModel(modelId, params, connection())
  const embedding: EmbeddingModelOf = (modelId, params = {}) => createOllamaEmbeddingModel(modelId, params, connection())
  const image: ImageModelOf = modelId => createOllamaImageModel(modelId, connection())

  function provider(modelId: string, params?: Params) {
    // An ordinary function can be called with new, so this has to be refused at run time.
    if (new.target)
      throw new Error('The Ollama model function cannot be called with the new keyword.')
    return chat(modelId, params)
  }
  // The aliases share one factory, so chat and languageModel behave alike.
  return Object.assign(provider, { chat, languageModel: chat, embedding, textEmbedding: embedding, textEmbeddingModel: embedding, image, imageModel: image })
}
