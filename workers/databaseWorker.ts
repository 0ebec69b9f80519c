/*
 * Runs SQLite on the browser's private files and answers the page's requests. `start` must finish
 * before the first request, because it sets the `sqlite` that the operations use. Each request
 * passes through `answer`, which calls the operation and turns a failure into an answer as well.
 * Operations share one connection for each path, kept in `databases`, and those that replace or
 * delete a file close it first.
 */
import type { BindingSpec, Database, Sqlite3Static } from '@sqlite.org/sqlite-wasm'
import type { NativeStatement, NativeStatementResult } from '#shared/channels/workspaceStorage.ts'
import type { DatabaseWorkerAnswer, DatabaseWorkerOperations, DatabaseWorkerRequest } from './databaseWorkerMessages.ts'
import initSqlite from '@sqlite.org/sqlite-wasm'
import { SEARCH_FUNCTIONS } from '#shared/searchWords.ts'
import { findOpfsFileHandle } from '#ui/data/database/browserFiles.ts'

type MovableFile = FileSystemFileHandle & { move: (name: string) => Promise<void> }

let sqlite: Sqlite3Static
const databases = new Map<string, Database>()

function open(dbPath: string): Database {
  const opened = databases.get(dbPath)
  if (opened)
    return opened
  if (!sqlite.oo1.OpfsDb)
    throw new Error('This browser gives the page no private files: it must be opened from a server that isolates it')
  // 'c' creates a missing file, so even a query on a new path leaves a database there.
  const db = new sqlite.oo1.OpfsDb(`/${dbPath}`, 'c')
  // `busy_timeout`: another tab may be writing.
  db.exec('PRAGMA busy_timeout = 5000; PRAGMA journal_mode = WAL; PRAGMA foreign_keys = ON; PRAGMA secure_delete = ON;')
  // Without `arity`, no statement would find these functions.
  for (const [name, answer] of Object.entries(SEARCH_FUNCTIONS))
    db.createFunction(name, (_context, text, typed) => answer(text, typed), { arity: 2 })
  databases.set(dbPath, db)
  return db
}

function close(dbPath: string): void {
  databases.get(dbPath)?.close()
  databases.delete(dbPath)
}

/**
 * With 'get' the answer is the first row alone, or undefined if there is none; otherwise it is a
 * list of rows, each an array of its columns.
 */
function run(db: Database, { sql, params = [], method = 'all' }: NativeStatement): NativeStatementResult {
  // This is the connection's total since it was opened, so the difference belongs to this
  // statement and includes its triggers: 12 before and 15 after make 3 changes.
  const changesBefore = db.changes(true)
  const rows: unknown[] = []
  db.exec({ sql, bind: params.length > 0 ? params as BindingSpec : undefined, rowMode: 'array', resultRows: rows as never })
  if (method === 'get')
    return { rows: rows[0] as unknown[] | undefined }
  return { rows, changes: db.changes(true) - changesBefore, lastInsertRowid: Number(sqlite.capi.sqlite3_last_insert_rowid(db)) }
}

/**
 * Failing to open counts as damage too. A successful check leaves the connection open, so the
 * caller has to close it before touching the file.
 */
function isSound(dbPath: string): boolean {
  try {
    return open(dbPath).selectValue('PRAGMA quick_check(1)') === 'ok'
  }
  catch {
    return false
  }
}

/**
 * 'a/b/c.db' gives the folder b and the name 'c.db'. Folders that are missing on the way are
 * created.
 */
async function folderOf(dbPath: string): Promise<[FileSystemDirectoryHandle, name: string]> {
  const segments = dbPath.split('/').filter(Boolean)
  const name = segments.pop()!
  let folder = await navigator.storage.getDirectory()
  for (const segment of segments)
    folder = await folder.getDirectoryHandle(segment, { create: true })
  return [folder, name]
}

/**
 * A file that is already gone is no failure; any other error stops the loop.
 */
async function removeFiles(folder: FileSystemDirectoryHandle, names: string[]): Promise<void> {
  for (const name of names) {
    await folder.removeEntry(name).catch((error: DOMException) => {
      if (error.name !== 'NotFoundError')
        throw error
    })
  }
}

const companionsOf = (name: string) => ['-journal', '-wal', '-shm'].map(ending => name + ending)

const operations: DatabaseWorkerOperations = {
  query: (dbPath, statement) => run(open(dbPath), statement),
  batch: (dbPath, statements) => {
    const db = open(dbPath)
    // An error in one statement leaves the callback and rolls back those before it.
    return db.transaction(() => statements.map((statement) => {
      const result = run(db, statement)
      // In a batch `rows` is a list for every method: the single row [7, 'x'] becomes [[7, 'x']],
      // and no row becomes [].
      return statement.method === 'get' ? { rows: result.rows ? [result.rows] : [] } : result
    }))
  },
  async exportFile(dbPath) {
    const db = databases.get(dbPath)
    // An open database is exported through its connection, so the copy holds what that connection
    // sees. Otherwise the file is read as it is.
    if (db)
      return new Uint8Array(sqlite.capi.sqlite3_js_db_export(db))
    const handle = await findOpfsFileHandle(dbPath)
    if (!handle)
      throw new DOMException(`No such database: ${dbPath}`, 'NotFoundError')
    return new Uint8Array(await (await handle.getFile()).arrayBuffer())
  },
  async importFile(dbPath, data) {
    const [folder, name] = await folderOf(dbPath)
    // Written beside the file that is in use, and put in its place only when it is complete.
    const imported = await folder.getFileHandle(`${name}.importing`, { create: true }) as MovableFile
    const writer = await imported.createWritable()
    await writer.write(data)
    await writer.close()

    const existing = await findOpfsFileHandle(dbPath) as MovableFile | null
    // This has to come before `close`, because the check opens the database. A missing or empty
    // file is not checked and is simply replaced.
    const isDamaged = existing !== null && (await existing.getFile()).size > 0 && !isSound(dbPath)
    close(dbPath)
    if (isDamaged)
      await existing.move(`${name}.damaged-${Date.now()}`)
    // Side files of the old database must not remain beside the new one, where SQLite could take
    // them for its own.
    await removeFiles(folder, companionsOf(name))
    await imported.move(name)
  },
  async deleteFile(dbPath) {
    close(dbPath)
    // Asked first because `folderOf` would create the folders of a path that does not exist.
    if (!await findOpfsFileHandle(dbPath))
      return
    const [folder, name] = await folderOf(dbPath)
    // The database goes last: if removing a side file fails, it still exists, and a second call
    // gets past the check above.
    await removeFiles(folder, [...companionsOf(name), name])
  },
  async sizeOf(dbPath) {
    return (await (await findOpfsFileHandle(dbPath))?.getFile())?.size
  },
  close,
}

/** Larger than any small write, to test for free space. */
const PROBE = new Uint8Array(65_536)
const PROBE_NAME = 'room-probe'

/**
 * Only a quota error means that there is no room; after any other failure the answer is true.
 * `close` belongs to the test, as the data reaches the file only then.
 */
async function hasRoom(): Promise<boolean> {
  const folder = await navigator.storage.getDirectory()
  try {
    const writer = await (await folder.getFileHandle(PROBE_NAME, { create: true })).createWritable()
    await writer.write(PROBE)
    await writer.close()
    return true
  }
  catch (error) {
    return (error as Error).name !== 'QuotaExceededError'
  }
  finally {
    await folder.removeEntry(PROBE_NAME).catch(() => {})
  }
}

/** SQLite often knows only that something went wrong with its files. */
async function isFull(error: unknown): Promise<boolean> {
  const { resultCode = 0, name } = error as { resultCode?: number, name?: string }
  const { SQLITE_FULL, SQLITE_IOERR, SQLITE_IOERR_WRITE } = sqlite.capi
  // The general I/O error does not tell its cause, so only that one costs a trial write.
  return name === 'QuotaExceededError' || resultCode === SQLITE_FULL || resultCode === SQLITE_IOERR_WRITE || (resultCode === SQLITE_IOERR && !await hasRoom())
}

/**
 * Requests do not wait for each other: while one awaits, the next may start. Answers can therefore
 * come in another order, and `id` tells which request they belong to.
 */
async function answer({ id, operation, args }: DatabaseWorkerRequest): Promise<DatabaseWorkerAnswer> {
  try {
    return { id, value: await (operations[operation] as (...args: unknown[]) => unknown)(...args) }
  }
  catch (error) {
    return { id, error: error instanceof Error ? error.message : String(error), isFull: await isFull(error) }
  }
}

globalThis.onmessage = async ({ data }: MessageEvent<DatabaseWorkerRequest>) => globalThis.postMessage(await answer(data))

async function start(): Promise<void> {
  // Private windows of Firefox refuse private files; SQLite would go on trying for many seconds.
  if (crossOriginIsolated && !await navigator.storage.getDirectory().catch(() => undefined))
    throw new Error('This window stores nothing')
  sqlite = await initSqlite()
  // The page sends requests only after this message.
  globalThis.postMessage('ready')
}
// Raises the failure as an uncaught error of the worker, which the page can hear as an `error`
// event in place of 'ready'.
start().catch(reportError)
