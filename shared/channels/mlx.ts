/*
 * Declares the channels of the MLX engine and the types of what passes over them, with the same
 * split into requests, messages and events as the local AI service. Starting or updating the
 * engine is a message whose result comes back as an event, whereas a model download is a request
 * that is answered at its end. In between, progress events report on the download, and `modelId`
 * links them to the requests that cancel, pause or resume it.
 */
import type { EngineServiceAction, EngineSetupRequest, EngineSetupResult, LocalArchivePaths } from '../engines/engineSetup.ts'
import type { InstalledLocalModel } from '../engines/llamaCpp.ts'
import type { ModelsLocation } from '../engines/localAI.ts'
import type { MLXServiceConfig, MLXServiceInfo } from '../engines/mlx.ts'
import type { HFDownloadProgress } from '../engines/modelDownload.ts'
import type { IpcStatusResult } from './statusResult.ts'

/**
 * The two progress channels are easily confused: ON_DOWNLOAD_PROGRESS concerns the engine,
 * ON_MODEL_DOWNLOAD_PROGRESS a single model. Keys and values can differ too, as GET_MLX_INFO
 * stands for `mlxService:getInfo`.
 */
export const MLX_IPC_CHANNELS = {
  START_SETUP: 'mlxService:startSetup',
  FORCE_UPDATE: 'mlxService:forceUpdate',
  GET_MLX_INFO: 'mlxService:getInfo',
  GET_POSSIBLE_MODELS_PATHS: 'mlxService:getPossibleModelsPaths',
  UPDATE_MODELS_PATH: 'mlxService:updateModelsPath',
  PERFORM_SERVICE_ACTION: 'mlxService:performServiceAction',
  UPDATE_SERVICE_CONFIGS: 'mlxService:updateServiceConfigs',
  REMOVE_SERVICE: 'mlxService:removeService',
  DOWNLOAD_MODEL: 'mlxService:downloadModel',
  CANCEL_MODEL_DOWNLOAD: 'mlxService:cancelModelDownload',
  PAUSE_MODEL_DOWNLOAD: 'mlxService:pauseModelDownload',
  RESUME_MODEL_DOWNLOAD: 'mlxService:resumeModelDownload',
  REMOVE_MODEL: 'mlxService:removeModel',
  LIST_INSTALLED_MODELS: 'mlxService:listInstalledModels',
  IMPORT_LOCAL_DIRECTORY: 'mlxService:importLocalDirectory',
  GET_MODEL_CHAT_TEMPLATE: 'mlxService:getModelChatTemplate',
  UPDATE_MODEL_CHAT_TEMPLATE: 'mlxService:updateModelChatTemplate',
  ON_SETUP_COMPLETE: 'mlxService:onSetupComplete',
  ON_INSTALL_COMPLETE: 'mlxService:onInstallComplete',
  ON_DOWNLOAD_PROGRESS: 'mlxService:onDownloadProgress',
  ON_FORCE_UPDATE_COMPLETE: 'mlxService:onForceUpdateComplete',
  ON_MODEL_DOWNLOAD_PROGRESS: 'mlxService:onModelDownloadProgress',
} as const

/** A repository of the public hub, by which its download is known, too. */
interface ModelKey { modelId: string }

export interface MLXRequests {
  [MLX_IPC_CHANNELS.GET_MLX_INFO]: () => IpcStatusResult<MLXServiceInfo>
  /** Where other programs keep models; "exists" says whether this engine can run one of them. */
  [MLX_IPC_CHANNELS.GET_POSSIBLE_MODELS_PATHS]: () => IpcStatusResult<{ huggingFaceHub: ModelsLocation }>
  /**
   * As with the local AI service, the path is a field beside `status` and not part of `data`.
   */
  [MLX_IPC_CHANNELS.UPDATE_MODELS_PATH]: (request: { path: string }) => IpcStatusResult & { modelsPath?: string }
  [MLX_IPC_CHANNELS.PERFORM_SERVICE_ACTION]: (request: EngineServiceAction) => IpcStatusResult<MLXServiceInfo>
  [MLX_IPC_CHANNELS.UPDATE_SERVICE_CONFIGS]: (configs: MLXServiceConfig) => IpcStatusResult<MLXServiceInfo>
  [MLX_IPC_CHANNELS.REMOVE_SERVICE]: () => IpcStatusResult
  /** Answers when the download has ended, which may take hours; without data when it was cancelled. */
  [MLX_IPC_CHANNELS.DOWNLOAD_MODEL]: (request: ModelKey) => IpcStatusResult<{ modelPath: string }>
  /**
   * This and the two requests below get answers of their own, apart from the one that
   * DOWNLOAD_MODEL still owes its caller. They must carry the same `modelId` as that download.
   */
  [MLX_IPC_CHANNELS.CANCEL_MODEL_DOWNLOAD]: (request: ModelKey) => IpcStatusResult
  [MLX_IPC_CHANNELS.PAUSE_MODEL_DOWNLOAD]: (request: ModelKey) => IpcStatusResult
  [MLX_IPC_CHANNELS.RESUME_MODEL_DOWNLOAD]: (request: ModelKey) => IpcStatusResult
  [MLX_IPC_CHANNELS.REMOVE_MODEL]: (request: ModelKey) => IpcStatusResult
  /**
   * The type does not tie the two lists together, so do not assume equal length or matching
   * positions.
   */
  [MLX_IPC_CHANNELS.LIST_INSTALLED_MODELS]: () => IpcStatusResult<{ models: InstalledLocalModel[], modelIds: string[] }>
  /** Status 400 when the folder holds no model that this engine can run. */
  [MLX_IPC_CHANNELS.IMPORT_LOCAL_DIRECTORY]: (
    request: { directoryPath: string, modelId: string },
  ) => IpcStatusResult<{ modelId: string, path: string, outcome: 'imported' | 'unchanged' | 'completed' }>
  [MLX_IPC_CHANNELS.GET_MODEL_CHAT_TEMPLATE]: (request: ModelKey) => IpcStatusResult<{ chatTemplate: string | null }>
  /**
   * The template must be a string here, although the getter may answer null.
   */
  [MLX_IPC_CHANNELS.UPDATE_MODEL_CHAT_TEMPLATE]: (request: { modelId: string, chatTemplate: string }) => IpcStatusResult
}

export interface MLXMessages {
  /**
   * The request is required, unlike in the local AI service's START_SETUP.
   */
  [MLX_IPC_CHANNELS.START_SETUP]: (request: EngineSetupRequest) => void
  /**
   * Only archive paths can be given here, and the request may be left out entirely.
   */
  [MLX_IPC_CHANNELS.FORCE_UPDATE]: (request?: { localArchivePaths?: LocalArchivePaths }) => void
}

export interface MLXEvents {
  /**
   * Setup reports its own result type, while the install and update events below carry an
   * IpcStatusResult, so one handler cannot read all three without telling them apart.
   */
  [MLX_IPC_CHANNELS.ON_SETUP_COMPLETE]: EngineSetupResult
  [MLX_IPC_CHANNELS.ON_INSTALL_COMPLETE]: IpcStatusResult
  /** How much of the engine itself has been downloaded, from 0 to 100. */
  [MLX_IPC_CHANNELS.ON_DOWNLOAD_PROGRESS]: { progress: number }
  [MLX_IPC_CHANNELS.ON_FORCE_UPDATE_COMPLETE]: IpcStatusResult
  /**
   * All model downloads share this channel, so a listener has to compare `modelId` before it
   * applies the progress.
   */
  [MLX_IPC_CHANNELS.ON_MODEL_DOWNLOAD_PROGRESS]: { modelId: string, progress: HFDownloadProgress }
}
