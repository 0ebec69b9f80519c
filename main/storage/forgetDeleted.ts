import type { DatabaseSync } from 'node:sqlite'

/** For a copy that is given away: a database keeps what was deleted until it is written anew, and the index of a search its words even then. */
export function forgetDeleted(db: DatabaseSync): void {
  db.exec('PRAGMA journal_mode = DELETE')
  try {
    for (const { name } of db.prepare(`SELECT format('"%w"', name) AS name FROM sqlite_schema WHERE sql LIKE 'CREATE VIRTUAL TABLE%USING fts5%'`).all())
      db.exec(`INSERT INTO ${name} (${name}) VALUES ('optimize')`)
  }
  finally {
    // Also when an index is damaged.
    db.exec('VACUUM')
  }
}
