/*
 * Saves, reads and changes the rows that hold web search results. Each function answers with a
 * Result, in which a missing row is null and not an error.
 */
import type { ConversationTextMessageRTDRow } from '../schema/schema.ts'
import { eq } from 'drizzle-orm'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { schemaConversationTextMessageRTD as rtd } from '../schema/schema.ts'

type NewRTD = typeof rtd.$inferInsert

/** What a web search found for a message; messages name the row by `rtdId`. */
export function saveConversationTextMessageRTD(rows: NewRTD[]): Promise<Result<ConversationTextMessageRTDRow[]>> {
  // Drizzle throws on an insert without values, so an empty list is answered without a query.
  return Result.from(async () => rows.length > 0 ? getWorkspaceDb().insert(rtd).values(rows).returning() : [])
}

export function getConversationTextMessageRTD(id: string): Promise<Result<ConversationTextMessageRTDRow | null>> {
  return Result.from(async () => await getWorkspaceDb().query.schemaConversationTextMessageRTD.findFirst({ where: eq(rtd.id, id) }) ?? null)
}

export function updateConversationTextMessageRTD(id: string, changes: Partial<NewRTD>): Promise<Result<ConversationTextMessageRTDRow | null>> {
  // The filter by id leaves at most one changed row; none means that the id is unknown.
  return Result.from(async () => (await getWorkspaceDb().update(rtd).set(changes).where(eq(rtd.id, id)).returning())[0] ?? null)
}
