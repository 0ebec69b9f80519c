import type { DatabaseSync } from 'node:sqlite'
import { statSync } from 'node:fs'
import { forgetStatements } from './keptStatements.ts'

const IDLE_MS = 10_000
const FILE_CHECK_MS = 1000

const fileIdOf = (path: string) => statSync(path, { throwIfNoEntry: false })?.ino

/**
 * Opens a database at its first use and closes it when nobody has asked for a while: an open file keeps its disk from being ejected.
 * SQLite itself would go on with a file that was deleted or replaced, and make a new one after a pause.
 */
export function createConnectionPool(open: (path: string) => DatabaseSync, beforeClose = (_db: DatabaseSync, _path: string, _hasGone: boolean): void => {}, onReplaced = (_path: string): void => {}) {
  const connections = new Map<string, { db: DatabaseSync, usedAt: number }>()
  const files = new Map<string, { id: number | undefined, checkedAt: number }>()
  let timer: NodeJS.Timeout | undefined

  function get(path: string): DatabaseSync {
    const known = files.get(path)
    if (known && performance.now() - known.checkedAt < FILE_CHECK_MS)
      return connect(path)
    const id = known && fileIdOf(path)
    if (known?.id !== undefined && id === undefined)
      throw new Error(`The database is no longer there: ${path}`)
    if (id !== known?.id) {
      disconnect(path)
      onReplaced(path)
    }
    const db = connect(path)
    files.set(path, { id: id ?? fileIdOf(path), checkedAt: performance.now() })
    return db
  }

  function connect(path: string): DatabaseSync {
    const connection = connections.get(path) ?? { db: open(path), usedAt: 0 }
    connection.usedAt = performance.now()
    connections.set(path, connection)
    timer ??= setInterval(closeIdle, IDLE_MS / 2).unref()
    return connection.db
  }

  /** Whether another file lies there by now, or none. */
  function hasGone(path: string): boolean {
    try {
      return fileIdOf(path) !== files.get(path)?.id
    }
    catch {
      // Its disk does not tell.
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

  /** Whatever lies there the next time is right. */
  function close(path: string): void {
    disconnect(path)
    files.delete(path)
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

  return { get, close, closeAll: () => [...connections.keys()].forEach(close), all: () => [...connections.values()].map(({ db }) => db) }
}
