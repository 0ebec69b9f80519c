import { and, eq, sql } from 'drizzle-orm'
import { Result } from '#ui/core/result.ts'
import { UNSPACED } from '#ui/core/unspacedScripts.ts'
import { getWorkspaceSearchDb } from '#ui/data/database/workspaceDb.ts'
import { schemaConversationTextChatSplits, schemaConversationTextMessages, schemaConversationTexts } from '#ui/data/schema/schema.ts'

/** Characters before a hit that the index did not find, and all that are shown. */
const [BEFORE_HIT, EXCERPT] = [20, 80]
/** In longer texts the index would compare each hit with all others: half a minute for a log of 50,000 lines. */
const MAX_INDEXED_EXCERPT_BYTES = 100_000

/** The index cuts Arabic and Hebrew words at their vowel signs. Most texts have only the one before a last alef, if any. */
function termOf(word: string): string {
  if (!/[\p{Script=Arabic}\p{Script=Hebrew}]/u.test(word))
    return `"${word}"*`
  const bare = word.replace(/\p{M}/gu, '')
  const forms = new Set([`"${word}"*`, `"${bare}"*`, ...bare.length > 1 && bare.endsWith('ا') ? [`"${bare.slice(0, -1)} ا"`] : []])
  return `(${[...forms].join(' OR ')})`
}

/**
 * Messages that hold all words of the text, or others that begin like them, each with the piece around its hits.
 * The newest come first: to rank them would double the time, as it counts every hit, and "the" has hundreds of thousands.
 */
export async function searchMessages(text: string, limit: number) {
  const words = text.match(/[\p{L}\p{N}\p{M}]+/gu) ?? []
  // Without blanks the index has one word between two signs, however long.
  const inside = words.filter(word => UNSPACED.test(word))
  const match = words.filter(word => !UNSPACED.test(word)).map(termOf).join(' AND ')
  return Result.from(async () => {
    if (words.length === 0)
      return []
    const db = getWorkspaceSearchDb()
    const conditions = [
      sql`entity = 'conversationTextMessages'`,
      ...match ? [sql`search MATCH ${match}`] : [],
      ...inside.map(word => sql`content LIKE ${`%${word}%`}`),
    ]
    const plainExcerpt = sql<string>`substr(content, max(1, instr(lower(content), lower(${inside[0] ?? words[0]})) - ${BEFORE_HIT}), ${EXCERPT})`
    const excerpt = inside.length > 0
      ? plainExcerpt
      : sql<string>`CASE WHEN octet_length(content) > ${MAX_INDEXED_EXCERPT_BYTES} THEN ${plainExcerpt} ELSE snippet(search, 2, '', '', '…', 24) END`
    const hits = db.select({
      messageId: sql<string>`entityId`.as('hitId'),
      snippet: excerpt.as('snippet'),
      row: sql<number>`rowid`.as('hitRow'),
    }).from(sql`search`).where(and(...conditions)).orderBy(sql`rowid DESC`).limit(limit).as('hits')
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
      .orderBy(sql`${hits.row} DESC`)
  })
}
