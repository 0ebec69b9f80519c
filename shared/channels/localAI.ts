/*
 * Ties the channel names of the local AI service and of the GGUF import to the types of what
 * travels over them. The constants supply the names, and the interfaces below use those same
 * constants as keys, so a name and its contract change together. Requests declare an answer and
 * messages return void, while events map a channel straight to its payload. Setup and forced
 * update are messages, so their outcome arrives separately through the completion events.
 */
import type { EngineServiceAction, LocalArchivePaths } from '../engines/engineSetup.ts'
import type { LocalAIModelConfigs, LocalAIServiceConfig, LocalAIServiceInfo, LocalAIServiceVariant, ModelsLocation } from '../engines/localAI.ts'
import type { IpcStatusResult, SuccessRecord } from './statusResult.ts'

/**
 * `as const` keeps each value a literal type. Without it the values would widen to `string`, and
 * the interfaces below could not use them as computed keys.
 */
export const LOCAL_AI_IPC_CHANNELS = {
  START_SETUP: 'localAIService:startSetup',
  FORCE_UPDATE: 'localAIService:forceUpdate',
  GET_POSSIBLE_MODELS_PATHS: 'localAIService:getPossibleModelsPaths',
  GET_LOCAL_AI_INFO: 'localAIService:getLocalAIInfo',
  UPDATE_MODELS_PATH: 'localAIService:updateModelsPath',
  PERFORM_SERVICE_ACTION: 'localAIService:performServiceAction',
  UPDATE_SERVICE_CONFIGS: 'localAIService:updateServiceConfigs',
  UPDATE_MODEL_CONFIGS: 'localAIService:updateModelConfigs',
  REMOVE_SERVICE: 'localAIService:removeService',
  GET_MODEL_CHAT_TEMPLATE: 'localAIService:getModelChatTemplate',
  UPDATE_MODEL_CHAT_TEMPLATE: 'localAIService:updateModelChatTemplate',
  ON_INSTALLATION_PROGRESS: 'localAIService:onInstallationProgress',
  ON_INSTALL_COMPLETE: 'localAIService:onInstallComplete',
  ON_FORCE_UPDATE_COMPLETE: 'localAIService:onForceUpdateComplete',
  ON_SETUP_COMPLETE: 'localAIService:onSetupComplete',
} as const

/** Files that the user has, on their way into an Ollama server. */
export const GGUF_IMPORT_IPC_CHANNELS = {
  CREATE_BLOB_SYMLINK: 'ggufImport:createBlobSymlink',
  GET_FILE_STATS: 'getFileStats',
  CALCULATE_FILE_DIGEST: 'calculateFileDigest',
  UPLOAD_GGUF_BLOB: 'uploadGgufBlob',
  STOP_UPLOAD: 'ggufImport:stopUpload',
  LIST_DIRECTORY_FILES: 'listDirectoryFiles',
  FIND_PROJECTOR: 'ggufImport:findProjector',
} as const

/**
 * Both fields are optional, and so is the whole request in the messages that take it: a receiver
 * has to cope with undefined as well as with an empty object.
 */
export interface LocalAIInstallRequest { archType?: LocalAIServiceVariant, localArchivePaths?: LocalArchivePaths }

export interface GGUFImportRequests {
  /** Puts a file into the local store. `digest` is "sha256:" and hexadecimal text, as CALCULATE_FILE_DIGEST answers it. */
  [GGUF_IMPORT_IPC_CHANNELS.CREATE_BLOB_SYMLINK]: (request: { sourcePath: string, digest: string }) => SuccessRecord
  /**
   * Unlike the upload and the listing, this answer has no field for a failure.
   */
  [GGUF_IMPORT_IPC_CHANNELS.GET_FILE_STATS]: (path: string) => { size: number }
  [GGUF_IMPORT_IPC_CHANNELS.CALCULATE_FILE_DIGEST]: (path: string) => string
  /**
   * STOP_UPLOAD names an upload by `requestId`, so one sent without it cannot be ended that way.
   */
  [GGUF_IMPORT_IPC_CHANNELS.UPLOAD_GGUF_BLOB]: (
    request: { filePath: string, digest: string, baseURL: string, token?: string, requestId?: string },
  ) => SuccessRecord
  /**
   * `files` is optional even when `success` is true, so check both before walking the list.
   */
  [GGUF_IMPORT_IPC_CHANNELS.LIST_DIRECTORY_FILES]: (
    path: string,
  ) => SuccessRecord & { files?: { name: string, path: string, size: number, isDirectory: boolean }[] }
  /** The file beside a model that lets it see pictures. */
  [GGUF_IMPORT_IPC_CHANNELS.FIND_PROJECTOR]: (modelPath: string) => { name: string, path: string } | undefined
}

/**
 * Extending merges both groups into one map, so a channel key used in both with incompatible types
 * fails to compile.
 */
export interface LocalAIRequests extends GGUFImportRequests {
  [LOCAL_AI_IPC_CHANNELS.GET_POSSIBLE_MODELS_PATHS]: () => IpcStatusResult<
    Record<'vornAppModelsPath' | 'ollamaModelsPath' | 'vornLegacyAppModelsPath', ModelsLocation>
  >
  [LOCAL_AI_IPC_CHANNELS.GET_LOCAL_AI_INFO]: () => IpcStatusResult<LocalAIServiceInfo>
  /**
   * The path stands beside `status`, not inside `data` as in most other answers here.
   */
  [LOCAL_AI_IPC_CHANNELS.UPDATE_MODELS_PATH]: (request: { path: string }) => IpcStatusResult & { modelsPath?: string }
  /**
   * Like the two config updates below, it answers with the full service info, the same type as
   * GET_LOCAL_AI_INFO.
   */
  [LOCAL_AI_IPC_CHANNELS.PERFORM_SERVICE_ACTION]: (request: EngineServiceAction) => IpcStatusResult<LocalAIServiceInfo>
  [LOCAL_AI_IPC_CHANNELS.UPDATE_SERVICE_CONFIGS]: (configs: LocalAIServiceConfig) => IpcStatusResult<LocalAIServiceInfo>
  [LOCAL_AI_IPC_CHANNELS.UPDATE_MODEL_CONFIGS]: (configs: LocalAIModelConfigs) => IpcStatusResult<LocalAIServiceInfo>
  [LOCAL_AI_IPC_CHANNELS.REMOVE_SERVICE]: () => IpcStatusResult
  /**
   * A null template inside `data` differs from absent `data`. The update below accepts only a
   * string, so null cannot be sent back.
   */
  [LOCAL_AI_IPC_CHANNELS.GET_MODEL_CHAT_TEMPLATE]: (request: { modelId: string }) => IpcStatusResult<{ chatTemplate: string | null }>
  [LOCAL_AI_IPC_CHANNELS.UPDATE_MODEL_CHAT_TEMPLATE]: (request: { modelId: string, chatTemplate: string }) => IpcStatusResult
}

export interface LocalAIMessages {
  /** Ends an upload by its `requestId`. */
  [GGUF_IMPORT_IPC_CHANNELS.STOP_UPLOAD]: (requestId: string) => void
  [LOCAL_AI_IPC_CHANNELS.START_SETUP]: (request?: LocalAIInstallRequest) => void
  [LOCAL_AI_IPC_CHANNELS.FORCE_UPDATE]: (request?: LocalAIInstallRequest) => void
}

export interface LocalAIEvents {
  /** How much of each of the engine's archives has been downloaded, from 0 to 100. */
  [LOCAL_AI_IPC_CHANNELS.ON_INSTALLATION_PROGRESS]: number
  /**
   * `data` is optional in IpcStatusResult, so check that it is there before reading the host or
   * port.
   */
  [LOCAL_AI_IPC_CHANNELS.ON_INSTALL_COMPLETE]: IpcStatusResult<{ host: string, port: number, modelsPath: string }>
  [LOCAL_AI_IPC_CHANNELS.ON_FORCE_UPDATE_COMPLETE]: IpcStatusResult<{ host: string }>
  [LOCAL_AI_IPC_CHANNELS.ON_SETUP_COMPLETE]: IpcStatusResult
}
