import { and, eq, ne } from 'drizzle-orm'
import { CONVERSATION_TEXT_TYPE_VAPOR } from '#ui/core/conversations/conversationTypes.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { deleteConversations } from '#ui/data/conversations/deleteConversations.ts'
import { schemaConversationTexts } from '#ui/data/schema/schema.ts'

/** A vapor conversation goes when it is left. One that was open when the program ended goes at the next start. */
export async function forgetLeftVaporConversations(openId = ''): Promise<void> {
  const { id, type } = schemaConversationTexts
  const deleted = await Result.from(() => deleteConversations(and(eq(type, CONVERSATION_TEXT_TYPE_VAPOR), ne(id, openId))))
  if (deleted.isErr)
    logError('Failed to delete left vapor conversations', deleted.error)
}
