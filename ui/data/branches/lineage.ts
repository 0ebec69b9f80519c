import type { ConversationTextMessageRow } from '#ui/data/schema/schema.ts'
import { sql } from 'drizzle-orm'
import { fetchConversationTextMessagesByIds } from '#ui/data/conversations/messages.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'

const LINEAGE_DEPTH_LIMIT = 20_000

/**
 * The message and its ancestors with their distance from it. Corrupted parent links may form a circle: the walk
 * then meets ids again up to the limit, and the least distance of each counts.
 */
function lineageOf(messageId: string) {
  return sql`
  WITH RECURSIVE walk (id, parentId, depth) AS (
    SELECT id, branchParentId, 0 FROM conversationTextMessages WHERE id = ${messageId}
    UNION ALL
    SELECT parent.id, parent.branchParentId, walk.depth + 1
    FROM walk JOIN conversationTextMessages parent ON parent.id = walk.parentId
    WHERE walk.depth < ${LINEAGE_DEPTH_LIMIT}
  ), lineage AS (SELECT id, min(depth) AS depth FROM walk GROUP BY id)`
}

/** The rows in the order of their ids. */
async function loadInOrder(ids: string[]): Promise<ConversationTextMessageRow[]> {
  if (ids.length === 0)
    return []
  const rows = new Map((await fetchConversationTextMessagesByIds(ids)).map(row => [row.id, row]))
  return ids.flatMap(id => rows.get(id) ?? [])
}

/** From the farthest ancestor down to the message. */
export async function fetchMessageLineage(messageId: string): Promise<ConversationTextMessageRow[]> {
  const ids = await getWorkspaceDb().values<[string]>(sql`${lineageOf(messageId)} SELECT id FROM lineage ORDER BY depth DESC`)
  return loadInOrder(ids.map(([id]) => id))
}

export async function countMessageLineage(messageId: string): Promise<number> {
  const [row] = await getWorkspaceDb().values<[number]>(sql`${lineageOf(messageId)} SELECT count(*) FROM lineage`)
  return row?.[0] ?? 0
}

/** The messages nearest the leaf, the leaf last. */
export async function fetchMessageLineagePage({ leafId, limit, offsetFromLeaf = 0 }: { leafId: string, limit: number, offsetFromLeaf?: number }): Promise<ConversationTextMessageRow[]> {
  const ids = await getWorkspaceDb().values<[string]>(sql`${lineageOf(leafId)} SELECT id FROM lineage ORDER BY depth LIMIT ${limit} OFFSET ${offsetFromLeaf}`)
  return loadInOrder(ids.map(([id]) => id).reverse())
}

export async function findLatestLeafMessageOfSplit(splitId: string): Promise<string | null> {
  const [row] = await getWorkspaceDb().values<[string]>(sql`
    SELECT id FROM conversationTextMessages leaf WHERE chatSplitId = ${splitId}
    AND NOT EXISTS (SELECT 1 FROM conversationTextMessages child WHERE child.branchParentId = leaf.id AND child.chatSplitId = leaf.chatSplitId)
    ORDER BY createdAt DESC LIMIT 1`)
  return row?.[0] ?? null
}

/** The newest end of the branches below a message, or the message itself. */
export async function findLatestLeafMessageUnder(messageId: string): Promise<string | null> {
  const [row] = await getWorkspaceDb().values<[string]>(sql`
    WITH RECURSIVE below (id) AS (
      SELECT id FROM conversationTextMessages WHERE id = ${messageId}
      UNION
      SELECT child.id FROM below JOIN conversationTextMessages child ON child.branchParentId = below.id
    )
    SELECT leaf.id FROM below JOIN conversationTextMessages leaf ON leaf.id = below.id
    WHERE NOT EXISTS (SELECT 1 FROM conversationTextMessages child WHERE child.branchParentId = leaf.id)
    ORDER BY leaf.createdAt DESC LIMIT 1`)
  return row?.[0] ?? null
}
