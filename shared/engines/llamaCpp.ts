export const LLAMACPP_DEFAULT_PORT = 11454

/** A build of the server, by what it computes with. Each system offers some of them. */
export type LlamaCppVariant = 'cpu' | 'cuda-12.4' | 'cuda-13.3' | 'cuda-13.4' | 'vulkan' | 'rocm' | 'opencl' | 'sycl'

/** Stored under "llamacppService"; everything may be missing. */
export interface LlamaCppServiceConfig {
  port?: number
  /** Other devices may use the server. */
  enableNetworkAccess?: boolean
  captureServiceLogs?: boolean
  modelsPath?: string
  host?: string
  /** -1 lets the server choose. */
  threads?: number
  parallelSequences?: number
  /** Idle for so long, the server frees the memory of its models; 0 does so at once. */
  keepAliveTimeoutMinutes?: number
  /** Further variables for the server's environment. */
  advancedServiceConfigs?: Record<string, string>
  /** Separated by commas. */
  allowedNetworkOrigins?: string
  allowZideZareziAccess?: boolean
  /** The model that was downloaded last. */
  modelFile?: string
  autoRun?: boolean
  variant?: LlamaCppVariant
  embeddingModelIds?: string[]
  /** By the model's id, as the page sent them last. */
  modelCtxSizes?: Record<string, number>
}

export interface LlamaCppServiceInfo extends LlamaCppServiceConfig {
  modelsPath: string
  /** Known when the server is installed. */
  serviceVersion?: string
  serviceStatus: 'running' | 'stopped'
  /** Prompts wait for the server meanwhile. */
  isStarting?: true
  port: number
  /** The machine's address, when other devices may use the server. */
  deviceNetworkHost?: string
  parallelSequences: number
  captureServiceLogs: boolean
  modelConfigs: { keepAliveTimeout: number, advancedConfigs?: undefined }
}

export interface LlamaCppModelConfigs {
  modelCtxSizes?: Record<string, number>
  /** In minutes. */
  keepAliveTimeout?: number
  embeddingModelIds?: string[]
  modelFile?: string
}

/** What the header of a model's file tells. */
export interface GGUFModelMetadata {
  maxContextSize: number
  architecture?: string
  isEmbedding: boolean
  poolingType?: 'none' | 'mean' | 'cls' | 'last' | 'rank'
  /** What each token of a conversation takes in memory. */
  bytesPerToken?: number
}

/** What the page asks about a model's file. */
export interface GGUFModelFacts extends Pick<GGUFModelMetadata, 'maxContextSize' | 'isEmbedding' | 'bytesPerToken'> {
  /** Of all its parts together. */
  fileSize: number
}

/** A model file of this machine. Its id is its path within the models folder, with "/" on every system. */
export interface InstalledLocalModel {
  id: string
  /** The id again. */
  name: string
  path: string
  isEmbedding?: true
  /** The model has a file beside it that lets it see pictures. */
  hasMmproj?: true
  mmprojPath?: string
  metadata: {
    label: string
    details: {
      fileSize: number
      /** ISO 8601. */
      modifiedAt: string
      parameterSize?: string
      quantizationLevel?: string
      fileCount: number
      format?: 'gguf' | 'ggml'
    }
  }
}
