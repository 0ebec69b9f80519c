/*
 * Answers with one query whether the given conversations, through their splits or messages, name
 * an attachment that still exists. A failed query is logged and answers false.
 */
import type { SQL } from 'drizzle-orm'
import { sql } from 'drizzle-orm'
import { logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { schemaAttachments as attachments, schemaConversationTextMessages as messages, schemaConversationTextChatSplits as splits } from '../schema/schema.ts'

/** Whether files came with any of these conversations. They belong to the Context Studio and stay there. */
export async function hasFiles(conversationIds: readonly string[]): Promise<boolean> {
  // All ids travel as one JSON parameter, so their number doesn't meet SQLite's limit on
  // parameters. An empty list matches nothing.
  const isOfThese = sql`${splits.conversationId} IN (SELECT value FROM json_each(${JSON.stringify(conversationIds)}))`
  const named = (holder: typeof splits | typeof messages, condition: SQL) =>
    sql`SELECT json_extract(value, '$.id') FROM ${holder}, json_each(${holder.attachments}) WHERE ${condition}`
  // Starts from the stored attachments, so an id whose attachment was deleted doesn't count.
  const found = await Result.from(() => getWorkspaceDb().values<[number]>(sql`SELECT EXISTS (SELECT 1 FROM ${attachments} WHERE ${attachments.id} IN (
    ${named(splits, isOfThese)} UNION ALL ${named(messages, sql`${messages.chatSplitId} IN (SELECT ${splits.id} FROM ${splits} WHERE ${isOfThese})`)}
  ))`))
  if (found.isErr)
    logWarn('Whether conversations have files is not known', found.error)
  return found.isOk && found.value[0]?.[0] === 1
}
