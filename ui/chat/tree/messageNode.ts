import type { MessagePart } from '#ui/data/schema/messageParts.ts'
import type { ShortenedPrompt, StoredTextContent } from '#ui/data/schema/messageRecords.ts'
import type { ConversationTextMessageRow } from '#ui/data/schema/schema.ts'
import type { AttachmentReference, SystemPrompt, UserPersonaInfo } from '#ui/data/schema/selections.ts'

/** The persona that answers. */
export interface PersonaContext {
  id: string
  name: string
  runAsAutoResponder?: boolean
  contextMessagesCount?: number
  hideAndIsolateSystemPrompt?: boolean
  isolateResponse?: boolean
}

/** What a message remembers beside its content. Keys that are not listed belong to other rooms and stay untouched. */
export interface MessageExtras {
  isStreaming?: boolean
  status?: string | null
  errorMessage?: string | null
  /** Before it went on. */
  wasWhole?: boolean
  /** Why a reply is not whole, though nothing failed: it was too long, withheld, or nothing came. */
  endReason?: 'length' | 'content-filter' | 'empty' | 'steps' | 'refused' | null
  /** The model got only a part of the conversation. */
  shortened?: ShortenedPrompt | null
  /** The model cannot see and answered without the pictures. */
  withoutPictures?: boolean | null
  providerMetadata?: Record<string, unknown> | null
  sources?: unknown[] | null
  personaContext?: PersonaContext | null
  /** The user persona in effect when a user message was written. */
  userPersonaContext?: Partial<UserPersonaInfo> | null
  /** A prompt written on behalf of a crew persona. */
  hiddenFromCrewContext?: boolean
  sentAsAssistant?: boolean
  crewTargetPersonaIds?: string[]
  isFewShotPrompt?: boolean
  /** The persona whose example it is. */
  fewShotPersonaId?: string
  isManuallyEdited?: boolean
  isBookmarked?: boolean
  /** Shown for the branch instead of U1, A2 and the like. */
  branchLabel?: string | null
  [key: string]: unknown
}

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
