import { DatabaseSync } from 'node:sqlite'
import { isPlainName } from './knowledgeFolders.ts'

/** A stack needs its classic store until it has been composed anew. Old builds wrote extras that are no JSON. */
const NEEDS_CLASSIC_STORE = `CASE WHEN json_valid(extras)
  THEN json_type(extras, '$.ks2') IS NOT 'object' OR json_extract(extras, '$.ks2.vectorStore') = 'pglite' OR json_extract(extras, '$.classicStoreId') = id
  ELSE TRUE END`

function readIds(databasePath: string, condition: string): string[] {
  const db = new DatabaseSync(databasePath, { readOnly: true, timeout: 5000 })
  try {
    // A new workspace has no tables yet.
    const isThere = db.prepare(`SELECT 1 FROM sqlite_schema WHERE name = 'knowledgeStacks'`).get()
    return isThere ? db.prepare(`SELECT id FROM knowledgeStacks WHERE ${condition}`).all().map(({ id }) => id).filter(isPlainName) : []
  }
  finally {
    db.close()
  }
}

/** The stacks in a workspace's database. */
export const listStacks = (databasePath: string): string[] => readIds(databasePath, 'TRUE')

/** The stacks whose contents lie in a classic store. */
export const listClassicStacks = (databasePath: string): string[] => readIds(databasePath, NEEDS_CLASSIC_STORE)
