import type { DatabaseSync } from 'node:sqlite'

const kept = new WeakMap<DatabaseSync, Map<string, unknown>>()

/** What is prepared for a connection, by its text. */
export function statementsOf<T>(db: DatabaseSync): Map<string, T> {
  const statements = kept.get(db) ?? new Map<string, unknown>()
  kept.set(db, statements)
  return statements as Map<string, T>
}

/** Call this when the connection is closed: its prepared statements would keep it in memory. */
export const forgetStatements = (db: DatabaseSync): unknown => kept.delete(db)
