import type { Result as Outcome } from '#ui/core/result.ts'
import { sql } from 'drizzle-orm'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaAttachments as attachments, schemaConversationTextMessages as messages, schemaConversationTextChatSplits as splits } from '#ui/data/schema/schema.ts'

/** Whether files came with a conversation. They belong to the Context Studio and stay there when it goes. */
export function hasFiles(conversationId: string): Promise<Outcome<boolean>> {
  const ofConversation = sql`SELECT ${splits.id} FROM ${splits} WHERE ${splits.conversationId} = ${conversationId}`
  const named = (holder: typeof splits | typeof messages, condition: ReturnType<typeof sql>) => sql`SELECT json_extract(value, '$.id') FROM ${holder}, json_each(${holder.attachments}) WHERE ${condition}`
  return Result.from(async () => {
    const [found] = await getWorkspaceDb().values<[number]>(sql`SELECT EXISTS (SELECT 1 FROM ${attachments} WHERE ${attachments.id} IN (
      ${named(splits, sql`${splits.conversationId} = ${conversationId}`)} UNION ALL ${named(messages, sql`${messages.chatSplitId} IN (${ofConversation})`)}
    ))`)
    return found?.[0] === 1
  })
}
