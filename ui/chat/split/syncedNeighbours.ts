import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'
import { useSplitSync } from './useSplitSync.ts'

/**
 * Whether a split takes over what another one announces: both follow each other in the same conversation.
 * Forms announce under an id of their own and reach nobody. What is hidden must not change behind the user's back.
 */
export function takesOverFrom(splitId: string, originId: string): boolean {
  const { availableSplits } = useActiveTextConversationSession()
  const isFollowing = (id: string) => availableSplits.some(split => split.id === id && !split.extras?.isHidden) && useSplitSync(id).isCurrentlySyncing.value
  return originId !== splitId && isFollowing(splitId) && isFollowing(originId)
}

/** How many splits get a prompt that is sent in this one. */
export function countReached(splitId: string): number {
  return 1 + useActiveTextConversationSession().availableSplits.filter(({ id }) => takesOverFrom(id, splitId)).length
}
