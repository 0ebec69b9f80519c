import type { SessionState } from './sessionState.ts'
import { until } from '@vueuse/core'
import { and, eq, notInArray } from 'drizzle-orm'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { schemaConversationTextChatSplits, schemaConversationTextMessages, schemaConversationTexts } from '#ui/data/schema/schema.ts'
import { isSplitBusy } from './splitState.ts'

/** Other rooms are not told that the splits are gone: they live on in memory. */
async function deleteUnwritten(conversationId: string): Promise<boolean> {
  const db = getWorkspaceDb()
  const { id, conversationId: home } = schemaConversationTextChatSplits
  const written = db.select({ home })
    .from(schemaConversationTextChatSplits)
    .innerJoin(schemaConversationTextMessages, eq(schemaConversationTextMessages.chatSplitId, id))
    .where(eq(home, conversationId))
  return (await db.delete(schemaConversationTexts)
    .where(and(eq(schemaConversationTexts.id, conversationId), notInArray(schemaConversationTexts.id, written)))
    .returning())
    .length > 0
}

/** Makes a conversation unsaved again whose first prompt was not sent. One that the user has left meanwhile stays, with the text in its composer. */
export function createTakingBack({ activeConversation, availableSplits }: SessionState) {
  const isAnyBusy = (exceptId?: string) => availableSplits.value.some(({ id }) => id !== exceptId && isSplitBusy(id))

  return async function takeBack({ chatSplitId, conversationId: id }: { chatSplitId: string, conversationId: string }): Promise<void> {
    const conversation = activeConversation.value
    if (conversation.id !== id || conversation.isTransient)
      return
    if (isAnyBusy(chatSplitId)) {
      // Neighbours that got the same prompt may still write messages: tries again when they are done.
      void until(() => isAnyBusy()).toBe(false).then(() => takeBack({ chatSplitId, conversationId: id }))
      return
    }
    const deleted = await Result.from(() => deleteUnwritten(id))
    if (deleted.isErr)
      return logError('Failed to take back an unwritten conversation', deleted.error)
    if (!deleted.value)
      return
    useConversationTextProjectsStore().removeConversationNodes([id])
    Object.assign(conversation, { isTransient: true, title: '' })
    availableSplits.value.filter(({ conversationId }) => conversationId === id).forEach(({ renderingProps }) => renderingProps.isTransient = true)
  }
}
