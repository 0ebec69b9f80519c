/*
 * Declares the typed contract for running a llama.cpp engine and its models across the process
 * boundary. One table holds the channel names, and three maps use its entries as keys: requests
 * that give an answer, messages that give none, and events with their payloads. Long work is
 * followed through events, while a model download also answers its own request at the end. Each
 * name in the table stands in exactly one of the maps, so a new channel needs an entry in the
 * table and one in the fitting map.
 */
import type { EngineCompatibility, EngineServiceAction, EngineSetupRequest, EngineSetupResult, LocalArchivePaths } from '../engines/engineSetup.ts'
import type { GGUFModelFacts, InstalledLocalModel, LlamaCppModelConfigs, LlamaCppServiceConfig, LlamaCppServiceInfo, LlamaCppVariant } from '../engines/llamaCpp.ts'
import type { HFDownloadProgress } from '../engines/modelDownload.ts'
import type { IpcStatusResult } from './statusResult.ts'

/**
 * `as const` keeps each value as a literal type. The maps below use these values as computed keys,
 * which TypeScript accepts in an interface only for literal or unique symbol types; with plain
 * `string` values they would not compile.
 */
export const LLAMACPP_IPC_CHANNELS = {
  START_SETUP: 'llamacppService:startSetup',
  FORCE_UPDATE: 'llamacppService:forceUpdate',
  CHECK_COMPATIBILITY: 'llamacppService:checkCompatibility',
  GET_LLAMACPP_INFO: 'llamacppService:getInfo',
  UPDATE_MODELS_PATH: 'llamacppService:updateModelsPath',
  PERFORM_SERVICE_ACTION: 'llamacppService:performServiceAction',
  UPDATE_SERVICE_CONFIGS: 'llamacppService:updateServiceConfigs',
  UPDATE_MODEL_CONFIGS: 'llamacppService:updateModelConfigs',
  REMOVE_SERVICE: 'llamacppService:removeService',
  DOWNLOAD_MODEL: 'llamacppService:downloadModel',
  CANCEL_MODEL_DOWNLOAD: 'llamacppService:cancelModelDownload',
  PAUSE_MODEL_DOWNLOAD: 'llamacppService:pauseModelDownload',
  RESUME_MODEL_DOWNLOAD: 'llamacppService:resumeModelDownload',
  REMOVE_MODEL: 'llamacppService:removeModel',
  LIST_INSTALLED_MODELS: 'llamacppService:listInstalledModels',
  IMPORT_LOCAL_FILE: 'llamacppService:importLocalFile',
  READ_GGUF_METADATA: 'llamacppService:readGGUFMetadata',
  GET_MODEL_INFO: 'llamacppService:getModelInfo',
  GET_MODEL_CHAT_TEMPLATE: 'llamacppService:getModelChatTemplate',
  UPDATE_MODEL_CHAT_TEMPLATE: 'llamacppService:updateModelChatTemplate',
  CHECK_MMPROJ_AVAILABILITY: 'llamacppService:checkMmprojAvailability',
  DOWNLOAD_MMPROJ: 'llamacppService:downloadMmproj',
  ON_SETUP_COMPLETE: 'llamacppService:onSetupComplete',
  ON_INSTALL_COMPLETE: 'llamacppService:onInstallComplete',
  ON_DOWNLOAD_PROGRESS: 'llamacppService:onDownloadProgress',
  ON_INSTALLATION_PROGRESS: 'llamacppService:onInstallationProgress',
  ON_FORCE_UPDATE_COMPLETE: 'llamacppService:onForceUpdateComplete',
  ON_MODEL_DOWNLOAD_PROGRESS: 'llamacppService:onModelDownloadProgress',
  ON_MMPROJ_DOWNLOAD_PROGRESS: 'llamacppService:onMmprojDownloadProgress',
} as const

export interface LlamaCppSetupRequest extends EngineSetupRequest {
  /** Taken in place of `modelToPull`. */
  modelFile?: string
  variant?: LlamaCppVariant
  /** The file that lets the model see pictures, by its path in the repository. */
  projector?: string
}

/** Names a running download: the address that it was asked for with, else the model's id. */
interface DownloadKey { modelId: string }

export interface LlamaCppRequests {
  [LLAMACPP_IPC_CHANNELS.CHECK_COMPATIBILITY]: () => IpcStatusResult<EngineCompatibility>
  [LLAMACPP_IPC_CHANNELS.GET_LLAMACPP_INFO]: () => IpcStatusResult<LlamaCppServiceInfo>
  /**
   * Unlike its neighbours, this answer is not wrapped in `IpcStatusResult`: `status` and
   * `modelsPath` are both declared as present, whatever the status is.
   */
  [LLAMACPP_IPC_CHANNELS.UPDATE_MODELS_PATH]: (request: { path: string }) => { status: number, modelsPath: string }
  [LLAMACPP_IPC_CHANNELS.PERFORM_SERVICE_ACTION]: (request: EngineServiceAction) => IpcStatusResult<LlamaCppServiceInfo>
  [LLAMACPP_IPC_CHANNELS.UPDATE_SERVICE_CONFIGS]: (configs: LlamaCppServiceConfig) => IpcStatusResult<LlamaCppServiceInfo>
  [LLAMACPP_IPC_CHANNELS.UPDATE_MODEL_CONFIGS]: (configs: LlamaCppModelConfigs) => IpcStatusResult<LlamaCppServiceInfo>
  [LLAMACPP_IPC_CHANNELS.REMOVE_SERVICE]: () => IpcStatusResult
  /** Answers when the download has ended, which may take hours. */
  [LLAMACPP_IPC_CHANNELS.DOWNLOAD_MODEL]: (request: { modelId: string, downloadUrl?: string, projector?: string }) => IpcStatusResult<{ modelPath: string }>
  /**
   * The key must be the one the download was started with. After a request with a `downloadUrl`,
   * that address goes into `modelId` here, and the same holds for pausing and resuming.
   */
  [LLAMACPP_IPC_CHANNELS.CANCEL_MODEL_DOWNLOAD]: (request: DownloadKey) => IpcStatusResult
  [LLAMACPP_IPC_CHANNELS.PAUSE_MODEL_DOWNLOAD]: (request: DownloadKey) => IpcStatusResult
  [LLAMACPP_IPC_CHANNELS.RESUME_MODEL_DOWNLOAD]: (request: DownloadKey) => IpcStatusResult
  /**
   * Takes the model's id, not the key of a running download, which may be an address.
   */
  [LLAMACPP_IPC_CHANNELS.REMOVE_MODEL]: (request: { modelId: string }) => IpcStatusResult
  /**
   * While the models' folder is missing, such as on a disk that is away, nobody knows which models there
   * are. `awayIds` are imported models whose own disk is away.
   */
  [LLAMACPP_IPC_CHANNELS.LIST_INSTALLED_MODELS]: () => IpcStatusResult<
    { models: InstalledLocalModel[], modelIds: string[], awayIds: string[], isFolderThere: boolean }
  >
  [LLAMACPP_IPC_CHANNELS.IMPORT_LOCAL_FILE]: (
    request: { filePath: string },
  ) => IpcStatusResult<{ fileName: string, path: string, outcome: 'imported' | 'unchanged' | 'completed' }>
  /**
   * Asks for many models at once and gets the facts keyed by string. The type promises a value for
   * any key, so a caller has to test for itself whether an id is there.
   */
  [LLAMACPP_IPC_CHANNELS.READ_GGUF_METADATA]: (request: { modelIds: string[] }) => IpcStatusResult<Record<string, GGUFModelFacts>>
  [LLAMACPP_IPC_CHANNELS.GET_MODEL_INFO]: (
    request: { modelId: string },
  ) => IpcStatusResult<{ id: string, name: string, path: string, size: number, modifiedAt: string }>
  [LLAMACPP_IPC_CHANNELS.GET_MODEL_CHAT_TEMPLATE]: (request: { modelPath: string }) => IpcStatusResult<{ chatTemplate: string | null }>
  /**
   * Addresses the model by path, as the reading request does, not by id. Both sides allow null for
   * the template, so an answer that was read can be handed back unchanged.
   */
  [LLAMACPP_IPC_CHANNELS.UPDATE_MODEL_CHAT_TEMPLATE]: (request: { modelPath: string, chatTemplate: string | null }) => IpcStatusResult
  [LLAMACPP_IPC_CHANNELS.CHECK_MMPROJ_AVAILABILITY]: (
    request: { modelId: string },
  ) => IpcStatusResult<{ mmprojAvailableInRepo: boolean, mmprojFiles: string[] }>
  [LLAMACPP_IPC_CHANNELS.DOWNLOAD_MMPROJ]: (request: { modelId: string }) => IpcStatusResult<{ mmprojPath: string }>
}

/**
 * These return nothing, so a sender learns the outcome only from events such as
 * `ON_SETUP_COMPLETE` and `ON_FORCE_UPDATE_COMPLETE`.
 */
export interface LlamaCppMessages {
  [LLAMACPP_IPC_CHANNELS.START_SETUP]: (request: LlamaCppSetupRequest) => void
  [LLAMACPP_IPC_CHANNELS.FORCE_UPDATE]: (request?: { variant?: LlamaCppVariant, localArchivePaths?: LocalArchivePaths }) => void
}

/**
 * The values are the payloads themselves, not functions as in the two maps above.
 */
export interface LlamaCppEvents {
  [LLAMACPP_IPC_CHANNELS.ON_SETUP_COMPLETE]: EngineSetupResult
  [LLAMACPP_IPC_CHANNELS.ON_INSTALL_COMPLETE]: IpcStatusResult
  /** How much of the engine itself has been downloaded, from 0 to 100; the next event says the same. */
  [LLAMACPP_IPC_CHANNELS.ON_DOWNLOAD_PROGRESS]: number
  /**
   * Here the number is wrapped in an object: where the event before carries 42, this one carries
   * `{ progress: 42 }`, so the two cannot share a listener unchanged.
   */
  [LLAMACPP_IPC_CHANNELS.ON_INSTALLATION_PROGRESS]: { progress: number }
  [LLAMACPP_IPC_CHANNELS.ON_FORCE_UPDATE_COMPLETE]: IpcStatusResult
  /**
   * Carries both the id and the address, so a listener can match the progress to a download
   * whichever of the two served as its key.
   */
  [LLAMACPP_IPC_CHANNELS.ON_MODEL_DOWNLOAD_PROGRESS]: { modelId: string, downloadUrl: string, progress: HFDownloadProgress }
  [LLAMACPP_IPC_CHANNELS.ON_MMPROJ_DOWNLOAD_PROGRESS]: { modelId: string, progress: number }
}
