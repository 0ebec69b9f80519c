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
  /** While another program uses this port, the engine takes another one. */
  port?: number
  /** Other devices may use the engine. */
  enableNetworkAccess?: boolean
  /** Also lets other devices use the engine; `host` then says so, too. */
  makeServiceAvailableOnNetwork?: boolean
  maxParallelChats?: number
  maxLoadedModels?: number
  /** Separated by commas. */
  allowedNetworkOrigins?: string
  allowZideZareziAccess?: boolean
  captureServiceLogs?: boolean
  /** Further variables for the engine's environment. */
  advancedServiceConfigs?: Record<string, string>
  /** Added to requests to the models. */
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
  /** Prompts wait for the engine meanwhile. */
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
