import type { NativeStatement, NativeStatementResult } from '#shared/channels/workspaceStorage.ts'

/** What the database worker does for the page; every path names a file of the browser's private storage. */
export interface DatabaseWorkerOperations {
  query: (dbPath: string, statement: NativeStatement) => NativeStatementResult
  /** All statements or none. */
  batch: (dbPath: string, statements: NativeStatement[]) => NativeStatementResult[]
  exportFile: (dbPath: string) => Promise<Uint8Array<ArrayBuffer>>
  importFile: (dbPath: string, data: ArrayBuffer) => Promise<void>
  deleteFile: (dbPath: string) => Promise<void>
  /** Answers nothing when the file does not exist. */
  sizeOf: (dbPath: string) => Promise<number | undefined>
  close: (dbPath: string) => void
}

export type DatabaseWorkerOperation = keyof DatabaseWorkerOperations

export interface DatabaseWorkerRequest {
  id: number
  operation: DatabaseWorkerOperation
  args: unknown[]
}

/** `isFull`: the browser gives the page no more room. */
export type DatabaseWorkerAnswer = { id: number, value: unknown } | { id: number, error: string, isFull?: boolean }
