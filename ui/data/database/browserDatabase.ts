/*
 * Gives browser storage the DatabaseBackend interface by passing each operation to a worker. A
 * call goes through send, which waits for the worker to start, and then through ask, which posts a
 * numbered message. The answer carries the same number and settles the promise kept under it.
 * Imported bytes have their header adjusted before they are sent.
 */
import type { DatabaseWorkerAnswer, DatabaseWorkerOperation, DatabaseWorkerOperations } from '#workers/databaseWorkerMessages.ts'
import type { DatabaseBackend } from './databaseBackend.ts'
import { once } from '#shared/once.ts'
import { hasSqliteHeader } from '#shared/sqliteFiles.ts'
import { t } from '#ui/core/i18n/i18n.ts'

type Answer<O extends DatabaseWorkerOperation> = Promise<Awaited<ReturnType<DatabaseWorkerOperations[O]>>>
type Ask = <O extends DatabaseWorkerOperation>(operation: O, ...args: Parameters<DatabaseWorkerOperations[O]>) => Answer<O>

/** One worker holds all databases; it runs as long as the page. */
function startWorker(): Promise<Ask> {
  const worker = new Worker(new URL('../../../workers/databaseWorker.ts', import.meta.url), { type: 'module' })
  // Requests by id until their answer comes, so answers may arrive in another order than the
  // questions.
  const waiting = new Map<number, { resolve: (value: never) => void, reject: (error: Error) => void }>()
  let lastId = 0

  const ask: Ask = (operation, ...args) => new Promise((resolve, reject) => {
    const id = ++lastId
    waiting.set(id, { resolve, reject })
    worker.postMessage({ id, operation, args })
  })

  return new Promise((resolve, reject) => {
    worker.onerror = ({ message }) => reject(new Error(`The database worker failed to start: ${message}`))
    // The first message only signals that the worker is ready, and its content is ignored. Because
    // ask is handed out after the handler is exchanged, no answer can be mistaken for that signal.
    worker.onmessage = () => {
      worker.onmessage = ({ data }: MessageEvent<DatabaseWorkerAnswer>) => {
        const request = waiting.get(data.id)
        waiting.delete(data.id)
        if ('error' in data)
          request?.reject(new Error(data.isFull ? t('manageData.browserStorageFull') : data.error))
        else
          request?.resolve(data.value as never)
      }
      resolve(ask)
    }
  })
}

const openDatabases = once(startWorker)
const send: Ask = (operation, ...args) => openDatabases().then(ask => ask(operation, ...args))

/** Databases of the desktop process name a log beside them, which SQLite cannot have here. The log itself is never passed on. */
export function withoutWriteAheadLog<T extends ArrayBuffer | Uint8Array<ArrayBuffer>>(data: T): ArrayBuffer {
  // A Uint8Array is copied here, but an ArrayBuffer is not: its bytes are changed in place.
  const bytes = new Uint8Array(data)
  // Bytes 18 and 19 of an SQLite header are the write and read versions: 2 means write-ahead log,
  // 1 the rollback journal.
  if (hasSqliteHeader(bytes))
    bytes.fill(1, 18, 20)
  return bytes.buffer
}

/** A database file of the browser's private storage. */
export function openBrowserDatabase(dbPath: string): DatabaseBackend {
  return {
    query: statement => send('query', dbPath, statement),
    batch: statements => send('batch', dbPath, statements),
    async info() {
      // An undefined size means there is no file. A file of 0 bytes still counts as persisted.
      const size = await send('sizeOf', dbPath)
      return { databasePath: dbPath, databaseSizeBytes: size ?? 0, persisted: size !== undefined, storageType: 'opfs' }
    },
    exportFile: async () => new File([await send('exportFile', dbPath)], dbPath.split('/').at(-1)!),
    importFile: data => send('importFile', dbPath, withoutWriteAheadLog(data)),
    deleteFile: () => send('deleteFile', dbPath),
    close: () => send('close', dbPath),
  }
}
