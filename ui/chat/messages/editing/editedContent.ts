import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { MessagePart } from '#ui/data/schema/messageParts.ts'
import { adaptStoredMessageContent } from '#ui/data/conversations/messageContent.ts'

/**
 * A message's content with a new text; what a model thought, called or attached stays.
 * Texts that are still the same stay in their places among it, and what is new stands where the first other one stood.
 */
export function editedContent(content: MessageNode['content'], draft: string): MessagePart[] {
  const parts = adaptStoredMessageContent(content)
  const changed = parts.filter(part => part.type === 'text')
  let text = draft.trim()
  while (changed.length > 1 && text.startsWith(changed[0]!.text.trim()))
    text = text.slice(changed.shift()!.text.trim().length).trimStart()
  while (changed.length > 1 && text.endsWith(changed.at(-1)!.text.trim()))
    text = text.slice(0, text.length - changed.pop()!.text.trim().length).trimEnd()
  const next = text ? [{ type: 'text' as const, text }] : []
  return changed.length > 0
    ? parts.flatMap((part): MessagePart[] => part === changed[0] ? next : changed.includes(part as never) ? [] : [part])
    : [...parts, ...next]
}
