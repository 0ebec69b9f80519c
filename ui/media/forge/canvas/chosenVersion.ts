import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { useSplitDraft } from '#ui/chat/split/useSplitDraft.ts'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'
import { copyRecord } from '#ui/core/json.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'

/** The version that the user has opened in place of the latest, and finds open again later: its id, and that of the last message, since a new one ends the choice. */
export const useChosenVersion = (splitId: string) => useSplitDraft(splitId, 'forge-version')

/** Models change the document that they find last. So a version that was chosen is repeated at the end before the next prompt goes out. */
export async function repeatChosenVersion(splitId: string): Promise<void> {
  const [id, lastId] = useChosenVersion(splitId).value?.split(' ') ?? []
  const { appendAndSaveMessageNode, findNodeInTree, recursivelyFindLeafNode } = useMessageTree(splitId)
  const last = recursivelyFindLeafNode()
  const version = id && id !== lastId && last?.id === lastId ? findNodeInTree(id) : null
  // What is isolated stays out of requests. The canvas may have become a plain chat since.
  if (!version || version.visibility || !last || !useActiveTextConversationSession().activeConversation.isForgeCanvas)
    return
  const { role, content, forgeContent, modelInfo, attachments, extras } = version
  const repeated = await appendAndSaveMessageNode({
    role,
    content: [{ type: 'text', text: getMessageContentText(content) }],
    ...copyRecord({ forgeContent, modelInfo, attachments, extras: { sources: extras?.sources } }),
  }, last)
  repeated.unwrap()
}
