import type { ImagePart, Tool } from 'ai'
import type { AttachmentReference, KnowledgeStacksInfo } from '#ui/data/schema/selections.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import type { MiddlewareContext, RequestMiddleware } from './requestContext.ts'

export interface AttachmentPromptParts {
  filePart?: string
  webpagePart?: string
  youTubeLinkPart?: string
  imageParts?: ImagePart[]
  /** Also names pictures that could not be read, and are missing among the parts. */
  pictureNames?: string[]
}

/** Gathers something for a request before its messages are built: texts for the model, or tools that it may call. */
export interface RequestStep {
  id: string
  /** The steps of all rooms run one after the other; small numbers come first. */
  order: number
  /** Ends soon after `signal` of the context is aborted; nothing waits for it any more then. */
  collect: RequestMiddleware
}

declare module '#ui/core/room.ts' {
  interface Room {
    requestSteps?: RequestStep[]
    /** Texts that go to the model together with a user message; what was found for it is noted at its reply. */
    userMessageTexts?: ((node: MessageNode, signal?: AbortSignal, reply?: Pick<MessageNode, 'liveContextResultsIds'>) => Promise<string | undefined>)[]
  }
  interface Answers {
    /** The selected attachments as texts and pictures. */
    buildAttachmentPromptParts: (
      attachments: AttachmentReference[],
      attachmentsPath: string,
      signal?: AbortSignal,
      options?: { onlyPictures: boolean, /** All attachments of the request. */ together?: AttachmentReference[] },
    ) => Promise<AttachmentPromptParts>
    /** How chosen knowledge stacks are searched in the end. */
    findStackSettings: (chosen: KnowledgeStacksInfo) => Promise<KnowledgeStacksInfo>
  }
}

/** The context with more that the model may call; the tools of earlier steps stay. */
export function withTools(context: MiddlewareContext, tools: Record<string, Tool>): MiddlewareContext {
  const { toolsContext } = context.extraContext
  return { ...context, extraContext: { ...context.extraContext, toolsContext: { ...toolsContext, tools: { ...toolsContext?.tools, ...tools } } } }
}

/** The context with another text for the model's instructions. */
export function withSystemText(context: MiddlewareContext, content: string): MiddlewareContext {
  return { ...context, messages: [...context.messages, { role: 'system', content }] }
}
