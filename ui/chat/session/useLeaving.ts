import { useRoute } from 'vue-router'
import { conversationIdOfPath } from '#ui/core/conversations/conversationRoute.ts'
import { isSwitchingWorkspace } from '#ui/data/workspaces/isSwitchingWorkspace.ts'
import { placeOfSplit } from '../split/placeOfSplit.ts'
import { useActiveTextConversationSession } from './activeTextConversationSession.ts'

/**
 * Tells whether the user has left a split's conversation for another one, or for another workspace, that is still being opened.
 * The split shows until then, but what is typed and sent there was meant for the other one.
 */
export function useLeaving(splitId: string): () => boolean {
  const route = useRoute()
  const session = useActiveTextConversationSession()
  const place = placeOfSplit(splitId)
  return () => {
    if (isSwitchingWorkspace.value)
      return true
    const wanted = conversationIdOfPath(route.path)
    // Where the other one cannot be opened, this one takes prompts again.
    return session.arrival !== undefined && wanted !== undefined && wanted !== place.conversationId
  }
}
