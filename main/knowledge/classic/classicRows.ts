import { DatabaseSync } from 'node:sqlite'
import { isPlainName } from '../knowledgeFolders.ts'

/** A stack needs its classic store until it has been composed anew. */
const NEEDS_STORE = `(json_type(extras, '$.ks2') IS NOT 'object' OR json_extract(extras, '$.ks2.vectorStore') = 'pglite' OR json_extract(extras, '$.classicStoreId') = id)`

/** The stacks in a workspace's database whose contents lie in a classic store. */
export function listClassicStacks(databasePath: string): string[] {
  const db = new DatabaseSync(databasePath, { readOnly: true, timeout: 5000 })
  try {
    // A workspace that has only just begun has no tables.
    if (!db.prepare(`SELECT 1 FROM sqlite_schema WHERE name = 'knowledgeStacks'`).get())
      return []
    return db.prepare(`SELECT id FROM knowledgeStacks WHERE ${NEEDS_STORE}`).all().map(({ id }) => id).filter(isPlainName)
  }
  finally {
    db.close()
  }
}
