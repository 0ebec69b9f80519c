import type { DatabaseSync } from 'node:sqlite'
import { rmSync } from 'node:fs'
import { renameSyncPatiently } from '#main/shell/system/files.ts'

/**
 * For a copy that is given away: a database keeps what was deleted until it is written anew, and the index of a search its words even then.
 * Closes the database.
 */
export function forgetDeleted(db: DatabaseSync, path: string): void {
  db.exec('PRAGMA journal_mode = DELETE')
  try {
    for (const { name } of db.prepare(`SELECT format('"%w"', name) AS name FROM sqlite_schema WHERE sql LIKE 'CREATE VIRTUAL TABLE%USING fts5%'`).all())
      db.exec(`INSERT INTO ${name} (${name}) VALUES ('optimize')`)
  }
  finally {
    // The database is written anew even when an index is damaged.
    writeAnew(db, path)
  }
}

/** Writes a new file: to rewrite the database in place would take room for two more copies, one of them in the system's temporary folder, which may be small. */
function writeAnew(db: DatabaseSync, path: string): void {
  const copy = `${path}.new`
  try {
    rmSync(copy, { force: true })
    db.prepare('VACUUM INTO ?').run(copy)
    db.close()
    renameSyncPatiently(copy, path)
  }
  finally {
    rmSync(copy, { force: true })
  }
}
