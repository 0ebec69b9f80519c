import type { NativeStatement, NativeStatementResult } from '#shared/channels/workspaceStorage.ts'

/** Where one database lives: with the desktop process, or in the browser's private files. */
export type WorkspaceStorageMode = 'native' | 'opfs'

export interface DatabaseInfo {
  databasePath: string
  databaseSizeBytes: number
  /** The file exists. */
  persisted: boolean
  storageType: WorkspaceStorageMode
}

/** What both places can do with a database file. */
export interface DatabaseBackend {
  query: (statement: NativeStatement) => Promise<NativeStatementResult>
  /** All statements or none; one result for each. */
  batch: (statements: NativeStatement[]) => Promise<NativeStatementResult[]>
  info: () => Promise<DatabaseInfo>
  exportFile: () => Promise<File>
  importFile: (data: ArrayBuffer) => Promise<void>
  deleteFile: () => Promise<void>
  close: () => Promise<void>
}
