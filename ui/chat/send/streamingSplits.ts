import { reactive } from 'vue'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { logError } from '#ui/core/log/log.ts'
import { useStreamingFlag } from '#ui/core/streamingFlag.ts'
import { updateConversationText } from '#ui/data/conversations/conversationTexts.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'

/** The messages that are being generated now. */
export const streamingMessageIds = reactive(new Set<string>())

const writes = new Map<string, Promise<void>>()

/**
 * The one place that says whether a split answers. Tells the sidebar and the stored conversation which of its splits answer.
 * The list in memory is the truth; the writes follow it one by one, so that splits that begin together do not lose each other.
 * Resolves when it is stored.
 */
export async function setSplitStreamingFlag({ chatSplitId, conversationId, isStreaming }: { chatSplitId: string, conversationId: string, isStreaming: boolean }): Promise<void> {
  useStreamingFlag(chatSplitId).value = isStreaming
  const projects = useConversationTextProjectsStore()
  const { activeConversation } = useActiveTextConversationSession()
  const others = (projects.streamingSplitIds[conversationId] ?? []).filter(id => id !== chatSplitId)
  const streamingChatSplitIds = isStreaming ? [...others, chatSplitId] : others
  projects.setConversationStreamingSplitIds(conversationId, streamingChatSplitIds)
  if (activeConversation.id === conversationId) {
    activeConversation.extras = { ...activeConversation.extras, streamingChatSplitIds }
    if (activeConversation.isTransient)
      return
  }
  const write = (writes.get(conversationId) ?? Promise.resolve()).then(async () => {
    const saved = await updateConversationText(conversationId, { extras: { streamingChatSplitIds: projects.streamingSplitIds[conversationId] ?? [] } })
    if (saved.isErr)
      logError('Failed to save which splits are streaming', saved.error)
  })
  writes.set(conversationId, write)
  await write
  if (writes.get(conversationId) === write)
    writes.delete(conversationId)
}
