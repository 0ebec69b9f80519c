import type { placeOfSplit } from '../split/placeOfSplit.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { modelForTask } from '../split/modelForTask.ts'
import { isUserPrompt } from '../tree/messageNode.ts'
import { lineageOf } from '../tree/searchTree.ts'
import { useMessageTree } from '../tree/useMessageTree.ts'
import { nameUntitledConversation, promptsOf } from './conversationTitle.ts'

/** Has a conversation without a name named after a prompt and its reply. Nothing waits for the name: the next prompt may be sent. */
export function nameAfterReply(place: ReturnType<typeof placeOfSplit>, prompt: MessageNode, reply: MessageNode): void {
  const tree = useMessageTree(place.chatSplitId)
  const shown = tree.messageTree.value!
  // What the program asks the members of a crew says nothing of the conversation.
  const typed = lineageOf(prompt.id, shown).findLast(isUserPrompt)
  const messages = [typed ?? prompt, tree.findNodeInTree(reply.id) ?? reply].map(({ role, content }) => ({ role, text: getMessageContentText(content) }))
  void nameUntitledConversation({
    ...place,
    prompts: promptsOf(shown),
    messages,
    findModel: async () => (await modelForTask(place.chatSplitId, 'autoTitleGeneration', reply)).unwrap(undefined, () => undefined),
  })
}
