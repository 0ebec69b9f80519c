import { desc, eq, sql } from 'drizzle-orm'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaConversationTextChatSplits, schemaConversationTextMessages, schemaConversationTexts } from '#ui/data/schema/schema.ts'

/** Ranking reads every hit, and "the" has hundreds of thousands: only the newest are ranked. */
const RANKED_HITS = 1000

/** Every word that begins like one of the text, whatever signs stand between them. */
export const toMatchText = (text: string): string => (text.match(/[\p{L}\p{N}\p{M}]+/gu) ?? []).map(word => `"${word}"*`).join(' ')

/** Messages that hold all words of the text, the best first, each with the piece around its hits. */
export async function searchMessages(text: string, limit: number) {
  const match = toMatchText(text)
  return Result.from(async () => {
    if (!match)
      return []
    const db = getWorkspaceDb()
    const hits = db.select({
      messageId: sql<string>`entityId`.as('hitId'),
      snippet: sql<string>`snippet(search, 2, '', '', '…', 24)`.as('snippet'),
      rank: sql<number>`rank`.as('hitRank'),
    }).from(sql`search`).where(sql`search MATCH ${match} AND entity = 'conversationTextMessages'`).orderBy(sql`rowid DESC`).limit(RANKED_HITS).as('hits')
    return db.select({
      messageId: hits.messageId,
      chatSplitId: schemaConversationTextMessages.chatSplitId,
      conversationId: schemaConversationTexts.id,
      conversationTitle: schemaConversationTexts.title,
      conversationArchivedAt: schemaConversationTexts.archivedAt,
      role: schemaConversationTextMessages.role,
      snippet: hits.snippet,
    })
      .from(hits)
      .innerJoin(schemaConversationTextMessages, eq(schemaConversationTextMessages.id, hits.messageId))
      .innerJoin(schemaConversationTextChatSplits, eq(schemaConversationTextChatSplits.id, schemaConversationTextMessages.chatSplitId))
      .innerJoin(schemaConversationTexts, eq(schemaConversationTexts.id, schemaConversationTextChatSplits.conversationId))
      .orderBy(sql`${hits.rank}`, desc(schemaConversationTexts.lastActivityAt))
      .limit(limit)
  })
}
