/** The files, folders and cached copies that stacks are composed from. No ordinary failure rejects: it is a record. */
export type SourceErrorCode
  = | 'PATH_INVALID' | 'FILE_NOT_FOUND' | 'ACCESS_DENIED' | 'ACCESS_ERROR' | 'FILE_LOCKED' | 'UNKNOWN_ERROR'
    | 'CACHE_READ_FAILED' | 'CACHE_WRITE_FAILED' | 'CACHE_FAILED' | 'CONTENT_INVALID'
    | 'READ_FAILED' | 'WRITE_FAILED' | 'COPY_FAILED' | 'DELETE_FAILED'

export interface SourceFailure { success?: undefined, error: SourceErrorCode, message: string }

export interface SourceFileInfo {
  mimeType: string
  /** Judged by the file's name; the bytes may say otherwise. */
  isBinary: boolean
  size: number
  /** Null when the system does not say. */
  mtimeMs: number | null
}

/** Texts over 4 MiB come as bytes, too. */
export interface SourceFile { data: string | Uint8Array, mimeType: string, isBinary: boolean }

export interface SourceStream { streamId: string, mimeType: string, isBinary: boolean, size: number }

export interface FolderNode { name: string, path: string, ignored: boolean, children: FolderContentsNode[] }

/** The type of a folder that the user may not open. It is listed like a file that cannot be read. */
export const CLOSED_FOLDER = 'inode/directory'

export interface FolderFileNode { name: string, path: string, ignored: boolean, mimeType: string, size?: number, mtimeMs?: number }

export type FolderContentsNode = FolderNode | FolderFileNode

interface CachedFile { knowledgeStackId: string, workspaceSlug: string, fileId: string, fileName: string }
interface FolderManifest { knowledgeStackId: string, workspaceSlug: string, folderId: string }

type Outcome<Value = unknown> = { success: true, error?: undefined } & Value | SourceFailure
export type CachedFileOutcome = Outcome<{ storagePath: string }>
export type WatchOutcome = { success: true } | { success: false, error: string }

export interface KnowledgeSourceRequests {
  'knowledgeStackV2:fetchFile': (path: string) => SourceFile & { error?: undefined } | SourceFailure
  'knowledgeStackV2:fetchFileInfo': (path: string) => SourceFileInfo & { error?: undefined } | SourceFailure
  /** The bytes follow as events for the page that asked: chunks in order, then one end or one error. */
  'knowledgeStackV2:fetchFileStream': (request: { filePath: string, chunkSize?: number }) => SourceStream & { error?: undefined } | SourceFailure
  'knowledgeStackV2:fetchFileStreamAbort': (streamId: string) => { success: boolean }

  /** Copies a source into the stack's own files, with progress for the page that asked. */
  'knowledgeStackV2:cacheFile': (request: CachedFile & { sourcePath: string, requestId: string }) => CachedFileOutcome
  'knowledgeStackV2:writeCachedFile': (request: CachedFile & { content: string }) => CachedFileOutcome
  'knowledgeStackV2:copyCachedFile': (request: CachedFile & { sourcePath: string }) => CachedFileOutcome
  'knowledgeStackV2:deleteCachedFile': (request: { storagePath: string }) => Outcome

  /** `content` is null when the folder has none. */
  'knowledgeStackV2:readFolderManifest': (request: FolderManifest) => Outcome<{ content: string | null }>
  'knowledgeStackV2:writeFolderManifest': (request: FolderManifest & { content: string }) => Outcome
  'knowledgeStackV2:deleteFolderManifest': (request: FolderManifest) => Outcome
  /** Deletes all copies and manifests of a stack that is gone, also those that nothing names any more. */
  'knowledgeStackV2:forgetStack': (request: { workspaceSlug: string, knowledgeStackId: string }) => Outcome

  /** All that lies below the folder, in the file system's order; what the rules exclude is marked. */
  'knowledgeStackV2:getFolderContents': (folderPath: string, ignoreRules?: string) => FolderContentsNode[]

  /** Watches end with the page that started them. */
  'knowledgeStackV2:startFileWatch': (request: { knowledgeStackId: string, fileId: string, filePath: string }) => WatchOutcome
  'knowledgeStackV2:stopFileWatch': (request: { knowledgeStackId: string, fileId: string }) => WatchOutcome
  'knowledgeStackV2:stopAllFileWatches': (knowledgeStackId: string) => WatchOutcome
  'knowledgeStackV2:startFolderWatch': (request: { knowledgeStackId: string, folderId: string, folderPath: string, ignoreRules?: string }) => WatchOutcome
  'knowledgeStackV2:stopFolderWatch': (request: { knowledgeStackId: string, folderId: string }) => WatchOutcome
  'knowledgeStackV2:stopAllFolderWatches': (knowledgeStackId: string) => WatchOutcome
}

export interface KnowledgeSourceEvents {
  'knowledgeStackV2:fileStreamChunk': { streamId: string, chunk: Uint8Array<ArrayBuffer> }
  'knowledgeStackV2:fileStreamEnd': { streamId: string, aborted?: true }
  'knowledgeStackV2:fileStreamError': { streamId: string, message: string }
  'knowledgeStackV2:cacheFileProgress': {
    requestId: string
    knowledgeStackId: string
    fileId: string
    progress: number
    bytesCopied: number
    totalBytes: number
  }
  'knowledgeStackV2:fileChanged': { knowledgeStackId: string, fileId: string, changeType: 'changed' | 'deleted' | 'returned' }
  'knowledgeStackV2:fileWatchError': { knowledgeStackId: string, fileId: string, error: string }
  'knowledgeStackV2:folderChanged': { knowledgeStackId: string, folderId: string, filePath: string, changeType: 'added' | 'changed' | 'deleted' }
  'knowledgeStackV2:folderWatchError': { knowledgeStackId: string, folderId: string, error: string }
}
