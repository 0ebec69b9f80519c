import type { SplitSending } from '#ui/chat/send/splitSending.ts'
import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import { streamingMessageIds } from '#ui/chat/send/streamingSplits.ts'
import { planDeletion } from '#ui/chat/tree/planDeletion.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { useAppToast } from '#ui/core/toast.ts'
import { updateConversationTextChatSplit } from '#ui/data/conversations/chatSplits.ts'
import { deleteConversationTextMessages, updateConversationTextMessagesByIds } from '#ui/data/conversations/messages.ts'

/** What hangs below a deleted message moves up to the nearest one that stays. */
export async function deleteMessagesOfSplit(split: SplitSending, nodes: MessageNode[]): Promise<void> {
  const { messageTree: root, activeLineagePath } = split.tree
  if (!root || nodes.length === 0)
    return
  const deletedIds = new Set(nodes.map(({ id }) => id))
  if (nodes.some(({ id }) => streamingMessageIds.has(id)))
    split.stopStreaming()
  const { orphans, path } = planDeletion(root, activeLineagePath, deletedIds)
  const deleted = await Result.from(async () => {
    // First the new parents: were the program to end in between, nothing would hang in the air.
    for (const [{ id }, children] of orphans)
      await updateConversationTextMessagesByIds(children.map(child => child.id), { branchParentId: id === root.id ? null : id })
    ;(await deleteConversationTextMessages([...deletedIds])).unwrap()
    ;(await updateConversationTextChatSplit(split.chatSplitId, { extras: { activeLineagePath: path } })).unwrap()
  })
  if (deleted.isErr) {
    logError('Failed to delete messages', deleted.error)
    useAppToast().add({ severity: 'error', summary: t('error'), detail: t('message.deleteErrorMessage'), life: 5000 })
  }
  await split.initializeChatSplit('handleDeleteMessages', true)
}
