import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { selectedAttachments } from '#ui/chat/split/splitChoices.ts'
import { readableMarkdown } from '../content/messageTexts.ts'

/** Another model gets the text of a message, with everything that was attached. */
export async function askInNewSplit(node: MessageNode, splitId: string): Promise<void> {
  const attachments = new Map([...node.attachments ?? [], ...selectedAttachments(splitId)].map(attachment => [attachment.id, attachment]))
  await useActiveTextConversationSession().addNewSplit({ initialPrompt: readableMarkdown(node), isSyncOn: false, initialAttrs: { attachments: [...attachments.values()] } })
}
