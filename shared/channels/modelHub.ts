import type { ModelEngine, ModelHubDownloadProgress, ModelHubDownloadRequest } from '../engines/modelDownload.ts'
import type { IpcStatusResult } from './statusResult.ts'

export const MODEL_HUB_IPC_CHANNELS = {
  DOWNLOAD_MODEL: 'modelHub:downloadModel',
  CANCEL_DOWNLOAD: 'modelHub:cancelDownload',
  PAUSE_DOWNLOAD: 'modelHub:pauseDownload',
  RESUME_DOWNLOAD: 'modelHub:resumeDownload',
  LIST_DOWNLOADS: 'modelHub:listDownloads',
  ON_DOWNLOAD_PROGRESS: 'modelHub:onDownloadProgress',
} as const

export interface ModelHubRequests {
  /** Answers when the job has ended, which may take hours. */
  [MODEL_HUB_IPC_CHANNELS.DOWNLOAD_MODEL]: (request: ModelHubDownloadRequest) => IpcStatusResult<{ jobId: string, modelId: string, engine: ModelEngine }>
  /** Takes the id of a job or of a model. By `modelUrl` it also finds what an earlier run of the program has left half. */
  [MODEL_HUB_IPC_CHANNELS.CANCEL_DOWNLOAD]: (request: { modelId: string, modelUrl?: string }) => IpcStatusResult<{ jobId: string, modelId: string }>
  [MODEL_HUB_IPC_CHANNELS.PAUSE_DOWNLOAD]: (request: { jobId: string }) => IpcStatusResult
  [MODEL_HUB_IPC_CHANNELS.RESUME_DOWNLOAD]: (request: { jobId: string }) => IpcStatusResult
  /** The last record of each job that runs. A page that was loaded anew missed them. */
  [MODEL_HUB_IPC_CHANNELS.LIST_DOWNLOADS]: () => ModelHubDownloadProgress[]
}

export interface ModelHubEvents {
  [MODEL_HUB_IPC_CHANNELS.ON_DOWNLOAD_PROGRESS]: ModelHubDownloadProgress
}
