import type { LanguageModelV4, LanguageModelV4CallOptions } from '@ai-sdk/provider'
import { APICallError } from '@ai-sdk/provider'

/** From GPT-5.4 on a model that calls tools thinks only when it is asked through the responses interface. */
const needsResponses = (modelId: string) => /gpt-(?:5[.-][4-9]|[6-9])(?!\d)/i.test(modelId)

/** How the chat interface refuses models that want the responses interface. The adapter knows these by name, but a deployment may have any name. */
function asksForResponses(error: unknown) {
  return APICallError.isInstance(error) && error.statusCode === 400
    && /responses api|max_completion_tokens|temperature.*not support/i.test(`${error.message} ${error.responseBody}`)
}

/** The options of a model that thinks. The service stores nothing: only the program keeps the reasoning. */
function thinkingOptions({ providerOptions, ...options }: LanguageModelV4CallOptions): LanguageModelV4CallOptions {
  return {
    ...options,
    providerOptions: {
      ...providerOptions,
      openai: { forceReasoning: true, store: false, include: ['reasoning.encrypted_content'], ...providerOptions?.openai },
    },
  }
}

/** Changes to the responses interface as soon as the service asks for it; `asked` remembers the models. */
export function withResponsesWhereAsked(chat: LanguageModelV4, responses: LanguageModelV4, asked: Set<string>): LanguageModelV4 {
  async function ask<T>(
    call: (model: LanguageModelV4, options: LanguageModelV4CallOptions) => PromiseLike<T>,
    options: LanguageModelV4CallOptions,
  ): Promise<T> {
    if (!asked.has(chat.modelId) && !needsResponses(chat.modelId)) {
      try {
        return await call(chat, options)
      }
      catch (error) {
        if (!asksForResponses(error))
          throw error
        asked.add(chat.modelId)
      }
    }
    return call(responses, thinkingOptions(options))
  }
  return {
    specificationVersion: 'v4',
    provider: chat.provider,
    modelId: chat.modelId,
    supportedUrls: chat.supportedUrls,
    doGenerate: options => ask((model, given) => model.doGenerate(given), options),
    doStream: options => ask((model, given) => model.doStream(given), options),
  }
}
