import type { SQL } from 'drizzle-orm'
import { and, eq, inArray, not, sql } from 'drizzle-orm'
import { MAX_TYPED } from '#shared/searchWords.ts'
import { Result } from '#ui/core/result.ts'
import { UNSPACED } from '#ui/core/texts/unspacedScripts.ts'
import { getWorkspaceSearchDb } from '../database/workspaceDb.ts'
import { schemaConversationTextChatSplits, schemaConversationTextMessages, schemaConversationTexts } from '../schema/schema.ts'

/** Whether the program itself has written the message, to ask a member of a crew. */
const isOfProgram = sql`EXISTS (SELECT 1 FROM conversationTextMessages message WHERE message.id = entityId AND iif(json_valid(message.extras), json_extract(message.extras, '$.hiddenFromCrewContext'), 0))`

const conversationId = sql<string>`(SELECT split.conversationId FROM conversationTextMessages message JOIN conversationTextChatSplits split ON split.id = message.chatSplitId WHERE message.id = entityId)`

/**
 * Messages that hold all words of the text, each with the piece around them. Each way of searching finds its
 * newest messages first: ranking them would take twice as long. Of these, the newest of each conversation leads, up to half of the list.
 * The index is quick, but only knows how words begin. The other ways are tried as far as they are needed: reading
 * every text takes ten times as long.
 */
export async function searchMessages(text: string, limit: number) {
  const words = [...new Set(text.slice(0, MAX_TYPED).match(/[\p{L}\p{N}\p{M}]+/gu))]
  return Result.from(async () => {
    const db = getWorkspaceSearchDb()
    const rows = new Set<number>()
    const collect = async (condition: SQL | undefined) => {
      const findNewest = (count: number) => db.select({ row: sql<number>`rowid`, conversationId })
        .from(sql`search`)
        .where(and(sql`entity = 'conversationTextMessages'`, condition, not(isOfProgram)))
        .orderBy(sql`rowid DESC`)
        .limit(count)
      let found = await findNewest(limit)
      // Where a few long conversations have most of them, they would hide the others.
      if (found.length === limit && new Set(found.map(hit => hit.conversationId)).size < limit / 2)
        found = await findNewest(limit * 10)
      const leading = Map.groupBy(found, hit => hit.conversationId).values().map(([newest]) => newest!).take(Math.ceil(limit / 2))
      for (const { row } of [...leading, ...found])
        rows.add(row)
    }

    if (/[^\p{L}\p{N}\p{M}\s]/u.test(text))
      await collect(sql`holdsWords(content, ${text})`)
    if (rows.size === 0 && words.length > 0) {
      // In scripts without blanks, the index takes everything between two signs for one word. In others, it cuts words at their vowel signs.
      if (!UNSPACED.test(text) && !/\p{M}/u.test(text.normalize()))
        await collect(sql`search MATCH ${words.map(word => `"${word}"*`).join(' AND ')}`)
      if (rows.size < limit)
        await collect(sql`holdsWords(content, ${words.join(' ')})`)
    }

    const places = [...rows].slice(0, limit)
    const messages = await db.select({
      row: sql<number>`search.rowid`,
      messageId: schemaConversationTextMessages.id,
      chatSplitId: schemaConversationTextMessages.chatSplitId,
      conversationId: schemaConversationTexts.id,
      conversationTitle: schemaConversationTexts.title,
      conversationArchivedAt: schemaConversationTexts.archivedAt,
      role: schemaConversationTextMessages.role,
      snippet: sql<string>`excerptAround(search.content, ${text})`,
    })
      .from(sql`search`)
      .innerJoin(schemaConversationTextMessages, eq(schemaConversationTextMessages.id, sql`search.entityId`))
      .innerJoin(schemaConversationTextChatSplits, eq(schemaConversationTextChatSplits.id, schemaConversationTextMessages.chatSplitId))
      .innerJoin(schemaConversationTexts, eq(schemaConversationTexts.id, schemaConversationTextChatSplits.conversationId))
      .where(inArray(sql`search.rowid`, places))
    return messages.sort((a, b) => places.indexOf(a.row) - places.indexOf(b.row))
  })
}
