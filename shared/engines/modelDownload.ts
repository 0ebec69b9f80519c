/** How the download of a repository goes on. Sizes are in bytes, shares from 0 to 100 and not rounded; null is unknown. */
export interface HFDownloadProgress {
  /** The file's path within the repository; empty between files. */
  fileName: string
  downloadedBytes: number
  totalBytes: number | null
  percentage: number | null
  speed: number
  currentFile: number
  totalFiles: number
  overallDownloadedBytes: number
  overallTotalBytes: number | null
  overallPercentage: number | null
  overallSpeed: number | null
  etaSeconds: number | null
  filesCompleted: number
  phase: 'preparing' | 'downloading' | 'pausing' | 'paused' | 'finalizing' | 'cancelled'
}

export type ModelEngine = 'mlx' | 'llamacpp' | 'localai'

export interface ModelHubDownloadRequest {
  modelId: string
  /** What is fetched: a reference to a repository or a file of it; of Ollama's library the name and tag. */
  modelUrl: string
  source?: 'huggingface' | 'ollama'
  /** Names the job; else the model's id does. */
  jobId?: string
  displayName?: string
  engine?: ModelEngine
  /** Installs and starts the engine first if it is not ready. Without this the download would fail. */
  setUpEngine?: boolean
  /** An Ollama server elsewhere that gets the model. */
  targetOllama?: { providerId: string, baseURL: string, token?: string }
  /** The file that lets the model see pictures, by its path in the repository. */
  projector?: string
}

/** The last two are told while an engine is being set up. */
export type ModelHubDownloadPhase
  = | 'preparing'
    | 'downloading'
    | 'pausing'
    | 'paused'
    | 'verifying'
    | 'importing'
    | 'activating'
    | 'done'
    | 'cancelling'
    | 'cancelled'
    | 'error'
    | 'settingUpService'
    | 'startingService'

export interface ModelHubDownloadProgress {
  jobId?: string
  modelId: string
  displayName?: string
  engine?: ModelEngine
  source?: 'huggingface' | 'ollama'
  format?: 'ollama' | 'safetensors' | 'gguf'
  phase: ModelHubDownloadPhase
  overallPercent?: number
  /** 0 while unknown. */
  bytesDownloaded?: number
  bytesTotal?: number
  speedBps?: number
  etaSeconds?: number
  currentFile?: string
  currentFileIndex?: number
  filesCompleted?: number
  filesTotal?: number
  cancellable?: boolean
  pausable?: boolean
  /** Whose channels pause and resume the download; by default the hub's. */
  downloadController?: 'modelHub' | 'mlx' | 'llamacpp'
  errorMessage?: string
  sourceUrl?: string
  providerId?: string
  installTarget?: 'local' | 'remote'
  startedAt?: number
  updatedAt?: number
}
