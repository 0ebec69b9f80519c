import type { MessagePart } from '#ui/data/schema/messageParts.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import { adaptStoredMessageContent } from '#ui/data/conversations/messageContent.ts'

/** As markdown or as a document, in place or as a new branch beside the message. */
export const EDIT_MODES = ['markdown', 'branch-markdown', 'forge', 'branch-forge'] as const
export type MessageEditMode = typeof EDIT_MODES[number]

export const editDraftKey = (messageId: string, mode: MessageEditMode): string => `edit:${mode}:${messageId}`

export const withoutBlankEnd = (text: string): string => text.replace(/(?<![ \t\r\n])[ \t\r\n]+$/, '')

/** Without blank lines around it. The first line keeps its indentation: it may be code, or a paragraph in Japanese. */
export const withoutBlankEnds = (text: string): string => withoutBlankEnd(text.replace(/^(?:[ \t\r]*\n)+/, ''))

/**
 * A message's content with a new text; what a model thought, called or attached stays.
 * Texts that are still the same stay in their places among it, and what is new stands where the first other one stood.
 */
export function editedContent(content: MessageNode['content'], draft: string): MessagePart[] {
  const parts = adaptStoredMessageContent(content)
  const changed = parts.filter(part => part.type === 'text')
  let text = withoutBlankEnds(draft)
  while (changed.length > 1 && text.startsWith(withoutBlankEnds(changed[0]!.text)))
    text = withoutBlankEnds(text.slice(withoutBlankEnds(changed.shift()!.text).length))
  while (changed.length > 1 && text.endsWith(withoutBlankEnds(changed.at(-1)!.text)))
    text = withoutBlankEnds(text.slice(0, text.length - withoutBlankEnds(changed.pop()!.text).length))
  const next = text ? [{ type: 'text' as const, text }] : []
  return changed.length > 0
    ? parts.flatMap((part): MessagePart[] => part === changed[0] ? next : changed.includes(part as never) ? [] : [part])
    : [...parts, ...next]
}
