/** "values" is read as "all". */
export type StatementMethod = 'all' | 'get' | 'run' | 'values'

export type SqlValue = null | number | bigint | string | Uint8Array

export interface NativeStatement {
  sql: string
  /** By position. */
  params?: unknown[]
  method?: StatementMethod
  /** The statement belongs to the transaction that the page has begun, and fails when that is gone. */
  isInTransaction?: boolean
  /** The statement reads for long, and nothing that is written waits for it. */
  isSearch?: boolean
}

/** Rows are arrays of column values in select order. */
export interface NativeStatementResult {
  /** For "get" the one row, absent when nothing matched; in a batch a list of none or one. */
  rows?: unknown[]
  changes?: number
  lastInsertRowid?: number
}

export interface NativeDbInfo {
  databasePath: string
  databaseSizeBytes: number
  /** The file exists. */
  persisted: boolean
  storageType: 'native'
}

export interface WorkspaceLocationInfo {
  /** The folder exists, readable and writable. */
  available: boolean
  configured: boolean
  isCustom: boolean
  parentPath: string
  workspacePath: string
}

export interface NativeStorageEntry {
  name: string
  kind: 'directory' | 'file'
  size?: number
  lastModified?: number
}

/** Bytes, a list of bytes under `data`, or text that is written as UTF-8. */
export type BinaryPayload = ArrayBuffer | ArrayBufferView | { data: number[] } | string

export type TextFileEncoding = 'utf8' | 'utf-8' | 'utf16le' | 'latin1' | 'ascii' | 'base64' | 'hex'

interface Success { success: true }

/** A workspace's database, in the folder that its slug names. */
export const DATABASE_FILE_NAME = 'vorn.cloud.db'
/** The workspace that is always there. Its database also keeps what belongs to the whole device. */
export const DEFAULT_WORKSPACE_SLUG = 'default'

/** Stands beside a workspace's database from its first use on, and tells whose it is. */
export const WORKSPACE_MARKER_FILE_NAME = 'vorn.workspace.json'

/**
 * Files and databases of the workspaces, kept by the desktop process. Every path is logical:
 * relative, with "/" between its segments, such as `workspaces/<slug>/attachments/<fileId>`.
 */
export interface WorkspaceStorageRequests {
  'workspaceStorage:dbQuery': (request: { dbPath: string } & NativeStatement) => NativeStatementResult
  /** All statements in one transaction. */
  'workspaceStorage:dbBatch': (request: { dbPath: string, statements: NativeStatement[] }) => NativeStatementResult[]
  'workspaceStorage:dbImport': (request: { dbPath: string, data: BinaryPayload }) => Success & { path: string }
  'workspaceStorage:dbExport': (request: { dbPath: string }) => { name: string, data: Uint8Array }
  'workspaceStorage:dbDelete': (request: { dbPath: string }) => Success
  'workspaceStorage:dbInfo': (request: { dbPath: string }) => NativeDbInfo
  'workspaceStorage:exists': (request: { path: string }) => boolean
  'workspaceStorage:resolvePath': (request: { path: string }) => string
  /** Text when an encoding is named, else bytes; of a large file the address from which they can be fetched, once. */
  'workspaceStorage:fileRead': (
    request: { path: string, encoding?: TextFileEncoding },
  ) => { content: string } | { data: Uint8Array, name: string } | { address: string }
  /** Replaces the file. */
  'workspaceStorage:fileWrite': (request: { path: string, data: BinaryPayload }) => Success
  /** Replaces a large file: answers the address to which its bytes are to be sent by PUT. */
  'workspaceStorage:fileUpload': (request: { path: string }) => string
  /** `remains`: why something stays of what belonged to a deleted workspace, or to all. */
  'workspaceStorage:fileDelete': (request: { path: string, recursive?: boolean }) => Success & { remains: string[] }
  'workspaceStorage:fileCopy': (request: { sourcePath: string, destinationPath: string }) => Success
  'workspaceStorage:pathMove': (request: { sourcePath: string, destinationPath: string }) => Success
  'workspaceStorage:list': (request: { path: string }) => NativeStorageEntry[]
  'workspaceStorage:dirCreate': (request: { path: string }) => Success
  /** The folders of workspaces that cannot be reached: their disk is away, or they belong to the data of which these are a copy. */
  'workspaceStorage:unavailable': () => { slug: string, folder: string }[]
  /** The folders of workspaces that the user has put elsewhere. They go with all data. */
  'workspaceStorage:foldersElsewhere': () => { slug: string, folder: string }[]
  'workspaceStorage:locationGet': (request: { slug: string }) => WorkspaceLocationInfo
  'workspaceStorage:locationConfigure': (request: { slug: string, parentPath: string }) => WorkspaceLocationInfo
  'workspaceStorage:locationRemove': (request: { slug: string }) => Success
  'workspaceStorage:relocate': (request: { slug: string, parentPath: string }) => WorkspaceLocationInfo
}

export interface WorkspaceStorageEvents {
  /** Another program has taken away or replaced a database while it was in use. `copy` is where its last content lies. */
  'workspaceStorage:dbReplaced': { copy: string }
}
