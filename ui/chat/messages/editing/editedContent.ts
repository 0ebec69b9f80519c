import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { MessagePart } from '#ui/data/schema/messageParts.ts'
import { adaptStoredMessageContent } from '#ui/data/branches/messageContent.ts'

/** A message's content with a new text; what a model thought, called or attached stays. */
export function editedContent(content: MessageNode['content'], draft: string): MessagePart[] {
  const text = draft.trim()
  return [
    ...adaptStoredMessageContent(content).filter(({ type }) => type !== 'text'),
    ...text ? [{ type: 'text' as const, text }] : [],
  ]
}
