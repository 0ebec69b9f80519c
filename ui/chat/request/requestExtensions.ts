import type { ImagePart } from 'ai'
import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import type { RequestMiddleware } from './requestContext.ts'

export interface AttachmentPromptParts { filePart?: string, webpagePart?: string, youTubeLinkPart?: string, imageParts?: ImagePart[] }

interface RequestExtensions {
  /** Gather context before the model messages are built. They run in this order. */
  realTimeData?: RequestMiddleware
  knowledgeStacks?: RequestMiddleware
  liveContexts?: RequestMiddleware
  dynamicAttachments?: RequestMiddleware
  toolsets?: RequestMiddleware
  /** The selected attachments as texts and pictures. */
  buildAttachmentPromptParts?: (attachments: AttachmentReference[], attachmentsPath: string) => Promise<AttachmentPromptParts>
  /** Texts that go to the model together with a user message. */
  userMessageTexts: ((node: MessageNode) => Promise<string | undefined>)[]
}

/** What the rooms above add to every request. They fill it in when they register. */
export const requestExtensions: RequestExtensions = { userMessageTexts: [] }
