import type { AssistantModelMessage, ModelMessage, UserModelMessage } from 'ai'
import { ASSISTANT_ROLE, USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { OPENING } from '#ui/models/call/request/ownPrompts.ts'

const partsOf = ({ content }: UserModelMessage) => typeof content === 'string' ? [{ type: 'text' as const, text: content }] : content

function join(first: UserModelMessage, second: UserModelMessage): UserModelMessage {
  const isText = typeof first.content === 'string' && typeof second.content === 'string'
  return { ...second, content: isText ? `${first.content as string}\n\n${second.content as string}` : [...partsOf(first), ...partsOf(second)] }
}

/** Stands before a reply that has no prompt: the first message, as after a context shield, or a reply right after another, as in a crew. */
const UNASKED: UserModelMessage = { role: USER_ROLE, content: OPENING }

/** Stands behind a reply that was stopped at a tool: some servers take no prompt before the model has spoken about the tool's answer. */
const CLOSING: AssistantModelMessage = { role: ASSISTANT_ROLE, content: '[This reply ended here.]' }

/** Many servers refuse anything else: the user speaks first, and nobody twice in a row, as after a reply that failed. */
export function inTurns(messages: readonly ModelMessage[]): ModelMessage[] {
  const ordered: ModelMessage[] = []
  for (const message of messages) {
    const previous = ordered.at(-1)
    if (message.role === USER_ROLE && previous?.role === USER_ROLE) {
      ordered.splice(-1, 1, join(previous, message))
      continue
    }
    if (message.role === ASSISTANT_ROLE && previous?.role !== USER_ROLE && previous?.role !== 'tool')
      ordered.push(UNASKED)
    if (message.role === USER_ROLE && previous?.role === 'tool')
      ordered.push(CLOSING)
    ordered.push(message)
  }
  return ordered
}
