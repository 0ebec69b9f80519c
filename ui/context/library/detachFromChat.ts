/*
 * Takes an attachment off a chat split or a message, first in the stored data and then in the open
 * conversation's memory. If the stored removal throws, memory stays as it was.
 */
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'
import { removeAttachmentFromChatSplit, removeAttachmentFromMessage } from '#ui/data/conversations/attachmentReferences.ts'

/** An open conversation has to be changed in memory, too: else it would store the attachment anew. */
function findOpenSplit(splitId: string) {
  // Undefined when the session does not have this split; the stored change is then enough.
  return useActiveTextConversationSession().availableSplits.find(({ id }) => id === splitId)
}

export async function detachFromSplit(splitId: string, attachmentId: string): Promise<void> {
  await removeAttachmentFromChatSplit(splitId, attachmentId)
  const split = findOpenSplit(splitId)
  if (split)
    await useActiveTextConversationSession().setChatSplitAttributesByKey(splitId, 'attachments', split.attachments?.filter(({ id }) => id !== attachmentId))
}

export async function detachFromMessage(messageId: string, splitId: string, attachmentId: string): Promise<void> {
  await removeAttachmentFromMessage(messageId, attachmentId)
  // The tree is asked for only when the split is open, and the message may still be missing from
  // it.
  const node = findOpenSplit(splitId) && useMessageTree(splitId).findNodeInTree(messageId)
  if (node)
    node.attachments = node.attachments?.filter(({ id }) => id !== attachmentId) ?? null
}
