import { existsSync, statSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'
import { forgetStatements } from './keptStatements.ts'
import { addSearchFunctions } from './searchFunctions.ts'

const IDLE_MS = 10_000
const FILE_CHECK_MS = 1000

const fileIdOf = (path: string) => statSync(path, { throwIfNoEntry: false })?.ino

export class ReplacedError extends Error {}

/** Readers would read the old file's log with a new file. So they open that only when the writer has folded in the log, and `closeReplaced` was called. */
export function createReaderPool(timeout = 0) {
  return createConnectionPool(path => new DatabaseSync(path, { readOnly: true, timeout }), undefined, () => {
    throw new ReplacedError('Another program has replaced the file')
  })
}

/**
 * Opens a database at its first use and closes it when nobody has asked for a while: an open file keeps its disk from being ejected.
 * SQLite itself would go on with a file that was deleted or replaced, and make a new one after a pause.
 */
export function createConnectionPool(
  open: (path: string) => DatabaseSync,
  beforeClose = (_db: DatabaseSync, _path: string, _hasGone: boolean): void => {},
  onReplaced = (): void => {},
) {
  const connections = new Map<string, { db: DatabaseSync, usedAt: number }>()
  const files = new Map<string, { id: number | undefined, checkedAt: number }>()
  let timer: NodeJS.Timeout | undefined

  function get(path: string): DatabaseSync {
    const known = files.get(path) ?? openFirst(path)
    if (performance.now() - known.checkedAt < FILE_CHECK_MS)
      return connect(path)
    const id = fileIdOf(path)
    if (known.id !== undefined && id === undefined)
      throw new Error(`The database is no longer there: ${path}`)
    if (id !== known.id) {
      disconnect(path)
      onReplaced()
    }
    const db = connect(path)
    files.set(path, { id: id ?? fileIdOf(path), checkedAt: performance.now() })
    return db
  }

  /** Opening takes a while, and another file may come meanwhile: so the file is checked again at once. Where there was no file to read, a later one counts as another, too. */
  function openFirst(path: string) {
    const file = { id: fileIdOf(path), checkedAt: -Infinity }
    files.set(path, file)
    connect(path)
    file.id ??= fileIdOf(path)
    return file
  }

  function connect(path: string): DatabaseSync {
    const connection = connections.get(path) ?? { db: addSearchFunctions(open(path)), usedAt: 0 }
    connection.usedAt = performance.now()
    connections.set(path, connection)
    timer ??= setInterval(closeIdle, IDLE_MS / 2).unref()
    return connection.db
  }

  /** Whether the opened file was replaced or deleted meanwhile. */
  function hasGone(path: string): boolean {
    try {
      return fileIdOf(path) !== files.get(path)?.id
    }
    catch {
      // The disk does not tell whether the file is there.
      return false
    }
  }

  function disconnect(path: string): void {
    const connection = connections.get(path)
    connections.delete(path)
    if (!connection)
      return
    beforeClose(connection.db, path, hasGone(path))
    connection.db.close()
    forgetStatements(connection.db)
  }

  /** Closes the database and forgets its file: the next use takes whatever lies there. */
  function close(path: string): void {
    disconnect(path)
    files.delete(path)
  }

  /** Closes a file that was replaced. One that is only gone may come back, and is not forgotten. */
  function closeReplaced(path: string): void {
    if (existsSync(path) && hasGone(path))
      close(path)
  }

  function closeIdle(): void {
    for (const [path, { db, usedAt }] of connections) {
      if (!db.isTransaction && performance.now() - usedAt > IDLE_MS)
        disconnect(path)
    }
    if (connections.size > 0)
      return
    clearInterval(timer)
    timer = undefined
  }

  return { get, close, closeReplaced, closeAll: () => [...connections.keys()].forEach(close), all: () => [...connections.values()].map(({ db }) => db) }
}
