import type { ImageModel, LanguageModel, ModelMessage } from 'ai'
import type { ModelPurposes, ProviderCredentials } from '#ui/data/schema/modelInfo.ts'
import type { CallParams } from '../call/request/modelParams.ts'
import type { VendorProvider } from './vendorProviders.ts'

/** A model as screens and sends know it. `providerId` is the id of the provider's record. */
export interface RegistryModel {
  id: string
  name: string
  providerId: string
  /** The record's id and the model's, so that it is unique among all providers. */
  providerSpecificId: string
  metadata: {
    label: string
    status?: string
    isCustom?: boolean
    purpose?: ModelPurposes
    supportedReasoningEfforts?: string[]
    maxContextSize?: number | null
    useResponsesApi?: boolean
    /** Of a video model: the frames that can be given, in the vendor's words. */
    frameImages?: string[]
    icon?: string | null
    details?: Record<string, unknown>
  }
}

/** What a vendor may change of a call just before it goes out. */
interface ProviderCall {
  messages: ModelMessage[]
  model: LanguageModel
  params: CallParams
  /** The vendor's id. */
  providerId: string
}

/** A stored provider record turned into something whose models can be called. */
export interface LanguageModelProvider {
  id: string
  name: string
  createdAt?: string
  transformHook: (call: ProviderCall) => Promise<ProviderCall>
  models: RegistryModel[]
  metadata: {
    /** The vendor's id. */
    providerId: string
    credentials: ProviderCredentials | null
    coreInferenceProvider: () => VendorProvider
    imageGenerationModel: (modelId: string, options?: Record<string, unknown>) => ImageModel
    coreLanguageModel: (modelId: string, callSettings?: Record<string, unknown>) => LanguageModel
    extras: Record<string, unknown> & { providerTools?: object }
    logo: string | null
  }
}
