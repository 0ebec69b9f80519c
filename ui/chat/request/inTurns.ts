import type { ModelMessage, UserModelMessage } from 'ai'
import { USER_ROLE } from '#ui/core/constants/messages.ts'

const partsOf = ({ content }: UserModelMessage) => typeof content === 'string' ? [{ type: 'text' as const, text: content }] : content

function join(first: UserModelMessage, second: UserModelMessage): UserModelMessage {
  const isText = typeof first.content === 'string' && typeof second.content === 'string'
  return { ...second, content: isText ? `${first.content as string}\n\n${second.content as string}` : [...partsOf(first), ...partsOf(second)] }
}

/** Many servers refuse anything else: the user speaks first, and never twice in a row, as after a reply that failed. */
export function inTurns(messages: readonly ModelMessage[]): ModelMessage[] {
  const firstQuestion = messages.findIndex(({ role }) => role === USER_ROLE)
  const ordered: ModelMessage[] = []
  for (const [index, message] of messages.entries()) {
    const previous = ordered.at(-1)
    if (message.role === USER_ROLE && previous?.role === USER_ROLE)
      ordered.splice(-1, 1, join(previous, message))
    else if (message.role === 'system' || index >= firstQuestion)
      ordered.push(message)
  }
  return ordered
}
