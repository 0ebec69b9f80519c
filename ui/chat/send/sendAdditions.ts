import type { GeneratedFile } from 'ai'
import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import type { UserPersonaContext } from '../request/requestContext.ts'

export interface SentPrompt {
  conversationId: string
  chatSplitId: string
  /** The user's message. */
  messageId: string
  attachments: AttachmentReference[]
}

/** What a reply has brought or used besides its text. */
export interface ReplyMedia {
  conversationId: string
  chatSplitId: string
  messageId: string
  /** Made by the model. */
  files: GeneratedFile[]
  /** Attachments that a tool has read for the reply. */
  readIds: string[]
  /** Ids that the reply names as its sources; not all need to be attachments. */
  citedIds: string[]
}

declare module '#ui/core/room.ts' {
  interface Room {
    /** What a prompt waits for before it is sent, such as files that are still being read. Aborted by Stop. */
    beforeSend?: ((splitId: string, signal: AbortSignal) => Promise<unknown>)[]
    /** Runs when nothing holds a prompt for a model back any more, right before its message is written. */
    beforePrompt?: ((splitId: string) => Promise<unknown>)[]
    /** Runs once the user's message is written and has taken along what was chosen for it. */
    afterSend?: ((sent: SentPrompt) => unknown)[]
    /** Runs as soon as the empty reply exists. */
    onReplyBegun?: ((reply: { conversationId: string, chatSplitId: string, messageId: string }) => unknown)[]
  }
  interface Answers {
    /** Stores the files that a model made, and answers all attachments that belong under the reply. */
    attachmentsOfReply: (media: ReplyMedia) => Promise<AttachmentReference[]>
    /** The user persona of a split, with the texts of its memories. */
    findUserPersona: (splitId: string) => Promise<{ context: UserPersonaContext, detailsById: Record<string, string> } | undefined>
    findSearchApiKey: () => Promise<string | undefined>
  }
}
