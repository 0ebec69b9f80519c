import { reactive } from 'vue'
import { useStreamingFlag } from '#ui/core/conversations/streamingFlag.ts'
import { logError } from '#ui/core/log/log.ts'
import { updateConversationText } from '#ui/data/conversations/conversationTexts.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'

/** The messages that are being generated now. */
export const streamingMessageIds = reactive(new Set<string>())

interface SplitStreaming { chatSplitId: string, conversationId: string, isStreaming: boolean }

const writes = new Map<string, Promise<void>>()

/** Tells the sidebar and the stored conversation whether one of its splits answers. */
async function mark({ chatSplitId, conversationId, isStreaming }: SplitStreaming): Promise<void> {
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

function findMarked(chatSplitId: string) {
  return Object.entries(useConversationTextProjectsStore().streamingSplitIds).find(([, ids]) => ids.includes(chatSplitId))?.[0]
}

/**
 * The one place that says whether a split answers.
 * The list in memory is the truth; the writes follow it one by one, so that splits that begin together do not lose each other.
 * Resolves when it is stored.
 */
export function setSplitStreamingFlag(change: SplitStreaming): Promise<void> {
  useStreamingFlag(change.chatSplitId).value = change.isStreaming
  // The split may have moved to another conversation.
  return mark({ ...change, conversationId: (!change.isStreaming && findMarked(change.chatSplitId)) || change.conversationId })
}

/** For a split that moves to another conversation while it answers. */
export async function moveStreamingMark(chatSplitId: string, conversationId: string): Promise<void> {
  const before = findMarked(chatSplitId)
  if (before)
    await Promise.all([mark({ chatSplitId, conversationId: before, isStreaming: false }), mark({ chatSplitId, conversationId, isStreaming: true })])
}
