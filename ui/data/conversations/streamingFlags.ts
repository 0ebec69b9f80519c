/*
 * Clears what an interrupted reply leaves in the JSON extras: first the conversation's list of
 * streaming splits, then the flag on messages in its splits. Each update matches only rows that
 * still carry its mark, so a repeated call changes nothing.
 */
import { eq, sql } from 'drizzle-orm'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { schemaConversationTexts } from '../schema/schema.ts'

/** Puts a conversation to rest whose replies were cut off, for instance by a crash. */
export function clearConversationStreamingFlags(conversationId: string): Promise<Result<void>> {
  return Result.from(async () => {
    const db = getWorkspaceDb()
    const conversation = await db.query.schemaConversationTexts.findFirst({ where: eq(schemaConversationTexts.id, conversationId), columns: { id: true } })
    // Without this check an unknown id would match no rows and pass for success.
    if (!conversation)
      throw new Error('Failed to find conversation text')
    await db.run(sql`UPDATE conversationTexts SET extras = json_remove(extras, '$.streamingChatSplitIds')
    WHERE id = ${conversationId} AND json_extract(extras, '$.streamingChatSplitIds') IS NOT NULL`)
    await db.run(sql`UPDATE conversationTextMessages SET extras = json_set(json_remove(extras, '$.isStreaming'), '$.status', 'aborted')
    WHERE chatSplitId IN (SELECT id FROM conversationTextChatSplits WHERE conversationId = ${conversationId})
    AND json_extract(extras, '$.isStreaming')`)
  })
}
