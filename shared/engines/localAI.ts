export const LOCAL_AI_DEFAULT_PORT = 11435

/** A build of Ollama, by what it computes with; "arm64" says nothing about that. macOS has one for all. */
export type LocalAIServiceVariant = 'cuda' | 'rocm' | 'cpu' | 'arm64'

export interface LocalAIModelConfigs {
  /** In minutes. */
  keepAliveTimeout?: number
  advancedConfigs?: Record<string, unknown>
}

/** Stored under "localAIService"; everything may be missing. */
export interface LocalAIServiceConfig {
  /** Another one is taken when somebody holds it. */
  port?: number
  /** Other devices may use the engine. */
  enableNetworkAccess?: boolean
  /** The same; the engine's address then says it, too. */
  makeServiceAvailableOnNetwork?: boolean
  maxParallelChats?: number
  maxLoadedModels?: number
  /** Separated by commas. */
  allowedNetworkOrigins?: string
  allowZideZareziAccess?: boolean
  captureServiceLogs?: boolean
  /** Further variables for the engine's environment. */
  advancedServiceConfigs?: Record<string, string>
  /** For those who call its models. */
  modelConfigs?: LocalAIModelConfigs
  modelsPath?: string
  /** "<ip>:<port>" of the last start. */
  host?: string
  autoRun?: boolean
  variant?: LocalAIServiceVariant
}

export interface LocalAIServiceInfo extends LocalAIServiceConfig {
  host: string
  port: number
  isInstalled: boolean
  modelsPath: string
  serviceVersion?: string
  serviceStatus: 'running' | 'stopped'
  /** Whoever needs the engine waits a moment. */
  isStarting?: true
  /** The machine's address, when other devices may use the engine. */
  deviceNetworkHost?: string
}

/** A folder in which models may lie already. */
export interface ModelsLocation { location: string, exists: boolean }

/** What Ollama tells while it fetches a model: of one layer with a digest, else only how far it is. */
export interface OllamaPullProgress {
  status: string
  digest?: string
  total?: number
  completed?: number
}
