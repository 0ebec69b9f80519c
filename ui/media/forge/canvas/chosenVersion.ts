import { useSplitDraft } from '#ui/chat/split/useSplitDraft.ts'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'
import { CONVERSATION_TEXT_TYPE_FORGE_CANVAS } from '#ui/core/conversations/conversationTypes.ts'
import { copyRecord } from '#ui/core/json.ts'
import { fetchConversationTextChatSplitById } from '#ui/data/conversations/chatSplits.ts'
import { fetchConversationTextById } from '#ui/data/conversations/conversationTexts.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { commitOpenDocuments } from '../document/openDocuments.ts'

/** The version that the user has opened in place of the latest, and finds open again later: its id, and that of the last message, since a new one ends the choice. */
export const useChosenVersion = (splitId: string) => useSplitDraft(splitId, 'forge-version')

/** A canvas may have become a plain chat since a version was chosen. By now, the user may look at another conversation. */
async function isOnCanvas(splitId: string): Promise<boolean> {
  const split = (await fetchConversationTextChatSplitById(splitId)).unwrap()
  const conversation = split && (await fetchConversationTextById(split.conversationId)).unwrap()
  return conversation?.type === CONVERSATION_TEXT_TYPE_FORGE_CANVAS
}

/** Models change the document that they find last. So a version that was chosen is repeated at the end before the next prompt goes out. */
export async function repeatChosenVersion(splitId: string): Promise<void> {
  const chosen = useChosenVersion(splitId)
  if (!chosen.value || !await isOnCanvas(splitId))
    return
  await commitOpenDocuments(splitId)
  const [id, lastId] = chosen.value?.split(' ') ?? []
  const { appendAndSaveMessageNode, findNodeInTree, recursivelyFindLeafNode } = useMessageTree(splitId)
  const last = recursivelyFindLeafNode()
  const version = id && id !== lastId && last?.id === lastId ? findNodeInTree(id) : null
  // What is isolated stays out of requests.
  if (!version || version.visibility || !last)
    return
  const { role, content, forgeContent, modelInfo, attachments, extras } = version
  const repeated = await appendAndSaveMessageNode({
    role,
    content: [{ type: 'text', text: getMessageContentText(content) }],
    ...copyRecord({ forgeContent, modelInfo, attachments, extras: { sources: extras?.sources } }),
  }, last)
  repeated.unwrap()
}
