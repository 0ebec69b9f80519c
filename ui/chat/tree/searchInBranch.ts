import type { MessageNode } from './messageNode.ts'
import { ASSISTANT_ROLE } from '#ui/core/conversations/messageRoles.ts'

/** The web search of a prompt in the branch of the given reply. A prompt names its latest search, which may be that of another of its replies. */
export function searchInBranch(
  { rtdId }: Pick<MessageNode, 'rtdId'>,
  reply: Pick<MessageNode, 'role' | 'rtdId'> | undefined,
  replies: readonly Pick<MessageNode, 'rtdId'>[],
): string | null {
  const isOfOther = reply?.role === ASSISTANT_ROLE && !reply.rtdId && replies.some(other => other.rtdId === rtdId)
  return isOfOther ? null : rtdId
}
