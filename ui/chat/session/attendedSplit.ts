import type { ChatSplit } from './chatSplit.ts'
import { lastAttended } from '#ui/core/page/attention.ts'
import { useActiveTextConversationSession } from './activeTextConversationSession.ts'

/** The visible split that had the user's attention last. Keys that are pressed outside of fields act on it. */
export function attendedSplit(): ChatSplit | undefined {
  return lastAttended(useActiveTextConversationSession().visibleSplits)
}
