import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'

/** A split and its conversation. The split may move to another one, also while it answers. Once the user has left the split, the last one is known. */
export function placeOfSplit(chatSplitId: string): { readonly chatSplitId: string, readonly conversationId: string } {
  const session = useActiveTextConversationSession()
  const findNow = () => session.availableSplits.find(({ id }) => id === chatSplitId)?.conversationId
  let conversationId = findNow() ?? session.activeConversation.id
  return {
    chatSplitId,
    get conversationId() {
      return conversationId = findNow() ?? conversationId
    },
  }
}
