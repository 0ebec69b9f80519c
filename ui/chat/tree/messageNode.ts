import type { MessageExtras } from '#ui/data/schema/messageExtras.ts'
import type { MessagePart } from '#ui/data/schema/messageParts.ts'
import type { StoredTextContent } from '#ui/data/schema/messageRecords.ts'
import type { ConversationTextMessageRow } from '#ui/data/schema/schema.ts'
import type { AttachmentReference, SystemPrompt } from '#ui/data/schema/selections.ts'
import { USER_ROLE } from '#ui/core/conversations/messageRoles.ts'

/** One message of a split's tree. The root stands for the split's system prompt and is never stored. */
export interface MessageNode extends Omit<ConversationTextMessageRow, 'content' | 'extras' | 'attachments' | 'updatedAt'> {
  content: MessagePart[] | StoredTextContent | SystemPrompt | null
  attachments: AttachmentReference[] | null
  extras: MessageExtras | null
  /** In the order of their creation. */
  children: MessageNode[]
  /** How many children the parent had when this node was placed. */
  siblingCount: number
  isLeaf: boolean
  foldingMarkerMessageId: null
}

/** What the user has asked, and not the program in the user's name. */
export function isUserPrompt({ role, extras }: Pick<ConversationTextMessageRow, 'role' | 'extras'>): boolean {
  return role === USER_ROLE && !extras?.hiddenFromCrewContext
}

/** Whether a persona comments by itself. A crew's members do not: they answer prompts that the program has written. */
export function isPersonaComment({ extras }: MessageNode, prompt: MessageNode | undefined): boolean {
  return extras?.personaContext?.runAsAutoResponder === true && !prompt?.extras?.hiddenFromCrewContext
}

/** Which child the user follows at each fork: node id to child index; without an entry the first. */
export type ActiveLineagePath = Record<string, number>

/** The child that is followed: an index out of range gives the last. */
export function followedChild({ id, children }: MessageNode, path: ActiveLineagePath | null): MessageNode | undefined {
  const index = path?.[id] ?? 0
  return children[index] ?? children.at(-1)
}

/** The nodes that are followed from a node down to the end of its branch, without the node itself. */
export function activeDescendants(node: MessageNode, path: ActiveLineagePath | null): MessageNode[] {
  const descendants: MessageNode[] = []
  for (let next = followedChild(node, path); next; next = followedChild(next, path))
    descendants.push(next)
  return descendants
}
