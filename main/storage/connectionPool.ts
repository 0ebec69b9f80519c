import type { DatabaseSync } from 'node:sqlite'

const IDLE_MS = 10_000

/** Opens a database at its first use and closes it when nobody has asked for a while: an open file keeps its disk from being ejected. */
export function createConnectionPool(open: (path: string) => DatabaseSync) {
  const connections = new Map<string, { db: DatabaseSync, usedAt: number }>()
  let timer: NodeJS.Timeout | undefined

  function get(path: string): DatabaseSync {
    const connection = connections.get(path) ?? { db: open(path), usedAt: 0 }
    connection.usedAt = Date.now()
    connections.set(path, connection)
    timer ??= setInterval(closeIdle, IDLE_MS / 2).unref()
    return connection.db
  }

  function close(path: string): void {
    const connection = connections.get(path)
    connections.delete(path)
    connection?.db.close()
  }

  function closeIdle(): void {
    for (const [path, { db, usedAt }] of connections) {
      if (!db.isTransaction && Date.now() - usedAt > IDLE_MS)
        close(path)
    }
    if (connections.size > 0)
      return
    clearInterval(timer)
    timer = undefined
  }

  return { get, close, closeAll: () => [...connections.keys()].forEach(close), all: () => [...connections.values()].map(({ db }) => db) }
}
