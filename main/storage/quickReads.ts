import type { DatabaseSync } from 'node:sqlite'
import type { NativeStatement, NativeStatementResult } from '#shared/channels/workspaceStorage.ts'
import { createReaderPool, ReplacedError } from './connectionPool.ts'
import { runStatement } from './statements.ts'

/** A statement that once took longer is left to the thread. */
const QUICK_MS = 5
const KNOWN_TEXTS = 500

/**
 * Answers the many small questions of a page, those that find their rows by an index, on a connection of its own:
 * the way to a thread and back would take longer than they do. Everything else is left to the thread.
 */
export function createQuickReads(onReplaced: (path: string) => void) {
  const pool = createReaderPool()
  const known = new WeakMap<DatabaseSync, Map<string, boolean>>()

  function isQuick(db: DatabaseSync, sql: string): boolean {
    const texts = known.get(db) ?? new Map<string, boolean>()
    known.set(db, texts)
    const isKnown = texts.get(sql)
    if (isKnown !== undefined)
      return isKnown
    if (texts.size > KNOWN_TEXTS)
      texts.clear()
    const steps = db.prepare(`EXPLAIN QUERY PLAN ${sql}`).all()
    // Sorting reads all rows before the first one comes.
    const findsByIndex = steps.every(({ detail }) => !/^SCAN\b|TEMP B-TREE/.test(String(detail)))
    texts.set(sql, findsByIndex)
    return findsByIndex
  }

  function answer(path: string, statement: NativeStatement): NativeStatementResult | undefined {
    try {
      const db = pool.get(path)
      if (!isQuick(db, statement.sql))
        return undefined
      const deadline = performance.now() + QUICK_MS
      try {
        return runStatement(db, statement, deadline)
      }
      finally {
        if (performance.now() > deadline)
          known.get(db)?.set(statement.sql, false)
      }
    }
    catch (error) {
      if (error instanceof ReplacedError) {
        pool.close(path)
        onReplaced(path)
      }
      // The caller then asks the thread, which has more patience and says what is wrong.
      return undefined
    }
  }

  return { answer, close: pool.close, closeAll: pool.closeAll }
}
