import type { GeneratedFile } from 'ai'
import type { UserPersonaContext } from '#ui/chat/request/requestContext.ts'
import type { AttachmentReference } from '#ui/data/schema/selections.ts'

interface SendExtensions {
  /** Runs as soon as the empty reply exists. */
  onMessageSent: ((message: { conversationId: string, chatSplitId: string, messageId: string }) => void)[]
  /** Keeps the pictures that a model made; without it no prompt is sent to a model's image side. */
  saveGeneratedFiles?: (files: GeneratedFile[]) => Promise<AttachmentReference[]>
  /** Who the user is in a split, with the texts of what is remembered of them. */
  findUserPersona?: (splitId: string, given?: UserPersonaContext) => Promise<{ context: UserPersonaContext, detailsById: Record<string, string> } | undefined>
  /** What is chosen in the split's attachments panel. */
  selectedAttachments?: (splitId: string) => AttachmentReference[]
  findSearchApiKey?: () => Promise<string | undefined>
}

/** What the rooms above do when a prompt is sent. They fill it in when they register. */
export const sendExtensions: SendExtensions = { onMessageSent: [] }
