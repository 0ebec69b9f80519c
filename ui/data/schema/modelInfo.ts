export const THINKING_EFFORTS = [
  'default-thinking',
  'no-thinking',
  'exclude-thinking',
  'minimal-thinking',
  'light-thinking',
  'moderate-thinking',
  'deep-thinking',
  'very-deep-thinking',
  'max-thinking',
  'dynamic-thinking',
] as const

export type ThinkingEffort = typeof THINKING_EFFORTS[number]

export interface ThinkingConfig {
  thinkingEffort: ThinkingEffort
  thinkingDisplay?: 'summarized' | 'omitted'
}

/** The settings of a model call that can be saved for a model, a split or a preset. */
export interface ModelCallSettings {
  modelParams?: Record<string, unknown>
  advancedModelParams?: Record<string, unknown>
  providerOptions?: Record<string, unknown>
  thinkingConfig?: ThinkingConfig
}

/** A chosen model. `providerId` is the id of the provider's record, never the vendor's. */
export interface ModelInfo extends ModelCallSettings {
  id: string
  providerId: string
}

export type ModelPurpose = 'text' | 'vision' | 'coding' | 'embedding' | 'tools' | 'streaming' | 'image' | 'video' | 'thinking'
export type ModelPurposes = Partial<Record<ModelPurpose, boolean>>

/** A model as its provider's record lists it. */
export interface ProviderModelEntry {
  id: string
  label: string
  isCustom?: boolean
  status?: 'available'
  purpose?: ModelPurposes
  supportedReasoningEfforts?: string[]
  maxContextSize?: number | null
  useResponsesApi?: boolean
  /** Of a video model: the frames that can be given, in the vendor's words. */
  frameImages?: string[]
}

/** A secret value as it is stored once the workspace has a passphrase. */
export interface EncryptedEnvelope {
  __enc: true
  [field: string]: unknown
}

export interface ProviderCredentials {
  apiKey?: string | null
  token?: string | null
  accessKeyId?: string | null
  secretAccessKey?: string | null
  sessionToken?: string | null
  region?: string | null
  authMode?: 'apiKey' | 'sigv4' | null
  /** JSON text of a record from header name to value. */
  customHeaders?: string | null
}

export type StoredProviderCredentials = { [K in keyof ProviderCredentials]: ProviderCredentials[K] | EncryptedEnvelope }
