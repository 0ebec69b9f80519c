import type { SystemPrompt } from '#ui/data/schema/selections.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { tellError } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { findConversationTextChatSplitWithMessagesById, updateConversationTextChatSplit } from '#ui/data/conversations/chatSplits.ts'
import { deleteConversationTextMessages, updateConversationTextMessagesByIds } from '#ui/data/conversations/messages.ts'
import { streamingMessageIds } from '../send/streamingSplits.ts'
import { stopReplies } from '../session/splits.ts'
import { planDeletion } from '../tree/planDeletion.ts'
import { useMessageTree } from '../tree/useMessageTree.ts'
import { findDeletedShields } from './deletedShields.ts'

/** What hangs below a deleted message moves up to the nearest one that stays. */
export async function deleteMessagesOfSplit(splitId: string, nodes: MessageNode[]): Promise<void> {
  const { messageTree, activeLineagePath, loadMessageTree, updateTreeOnMessageDeletion, updateContextShieldPayload } = useMessageTree(splitId)
  const root = messageTree.value
  if (!root || nodes.length === 0)
    return
  const deletedIds = new Set(nodes.map(({ id }) => id))
  if (nodes.some(({ id }) => streamingMessageIds.has(id)))
    stopReplies([splitId])
  const { orphans, path } = planDeletion(root, activeLineagePath.value, deletedIds)
  const shields = findDeletedShields(root, orphans, deletedIds).filter(({ isShared }) => !isShared)
  const deleted = await Result.from(async () => {
    // Keeps context shields, or the model would get back what the user has shut out.
    for (const { heir, shield } of shields) {
      const inherited = { contextSummary: '', shortened: null, ...shield, isSummarizing: false }
      await Result.orThrow(updateContextShieldPayload(heir.id, inherited))
      heir.contextShieldInfo = inherited
    }
    // Stores the new parents first: if the program ends in between, no message has lost its parent.
    for (const [{ id }, children] of orphans)
      await updateConversationTextMessagesByIds(children.map(child => child.id), { branchParentId: id === root.id ? null : id })
    await Result.orThrow(deleteConversationTextMessages([...deletedIds]))
    await Result.orThrow(updateConversationTextChatSplit(splitId, { extras: { activeLineagePath: path } }))
  })
  // Keeps what was written into the tree meanwhile, such as the end of a reply.
  if (deleted.isOk)
    return updateTreeOnMessageDeletion(deletedIds)
  logError('Failed to delete messages', deleted.error)
  tellError(t('message.deleteErrorMessage'))
  const found = await findConversationTextChatSplitWithMessagesById(splitId)
  const current = messageTree.value
  // The split may have been closed meanwhile.
  if (found.isOk && found.value && current)
    loadMessageTree({ modelInfo: current.modelInfo, systemPrompt: current.content as SystemPrompt | null, conversationTextChatSplit: found.value })
}
