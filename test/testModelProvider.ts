import type { ModelPurposes } from '#ui/data/schema/modelInfo.ts'
import type { LanguageModelProvider, RegistryModel } from '#ui/models/providers/languageModelProvider.ts'
import { createOpenAICompatible } from '@ai-sdk/openai-compatible'

interface TestProviderOptions {
  vendorId?: string
  /** The client library's provider; without it one for the OpenAI-compatible server at `address`. */
  vendor?: { languageModel: (modelId: string) => unknown, imageModel?: (modelId: string) => unknown }
  address?: string
  apiKey?: string
  models: Record<string, ModelPurposes>
  metadata?: Partial<RegistryModel['metadata']>
  extras?: Record<string, unknown>
}

/** A provider as the registry holds it, for calls to a stand-in. Its record has the id "record". */
export function createTestModelProvider({ vendorId = 'openaiCompatible', address, apiKey = 'key', models, metadata, extras = {}, ...options }: TestProviderOptions): LanguageModelProvider {
  const vendor = options.vendor ?? createOpenAICompatible({ name: 'openai', baseURL: `${address}/v1`, apiKey, includeUsage: true })
  return {
    id: 'record',
    name: vendorId,
    transformHook: async call => call,
    models: Object.entries(models).map(([id, purpose]) => ({ id, name: id, providerId: 'record', providerSpecificId: `record::${id}`, metadata: { label: id, purpose, ...metadata } })),
    metadata: {
      providerId: vendorId,
      credentials: { apiKey },
      extras,
      logo: null,
      coreInferenceProvider: () => vendor as never,
      imageGenerationModel: modelId => vendor.imageModel!(modelId) as never,
      coreLanguageModel: modelId => vendor.languageModel(modelId) as never,
    },
  }
}
