import type { DatabaseSync } from 'node:sqlite'

/** What a schema runs by itself, at each change or at each look. In a file from elsewhere it may never end. */
export function listRunnable(db: DatabaseSync) {
  return db.prepare(`SELECT type, format('"%w"', name) AS name FROM sqlite_schema WHERE type IN ('trigger', 'view')`).all()
}

/** The program makes its own triggers anew when it opens a workspace. */
export function dropRunnable(db: DatabaseSync): void {
  for (const { type, name } of listRunnable(db))
    db.exec(`DROP ${type} IF EXISTS ${name}`)
}
