import type { ModelMessage } from 'ai'
import type { InjectionKey } from 'vue'
import type { Result } from '#ui/core/result.ts'
import type { MessagePart } from '#ui/data/schema/messageParts.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { AttachmentReference, DynamicAttachmentSelection, KnowledgeStacksInfo, LiveContextsInfo, RtdInfo, ToolsetsInfo } from '#ui/data/schema/selections.ts'
import type { ModelSquadTask } from '#ui/models/squad/modelSquadStore.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import { SYMBOLS } from '#ui/core/symbols.ts'

/** Tells the caller that runs a step about its reply. */
export interface TurnstileLifecycle {
  /** As soon as the reply's message exists. */
  onStreamingNodeCreated?: (messageId: string) => void
  /** The user has ended the reply, so the next step waits for them. */
  onStopped?: () => void
}

/** The settings of a send, taken now and used later. */
export interface MessageArgsSnapshot {
  prompt: string
  partialModelInfo?: ModelInfo | null
  partialSelectableAttachments?: AttachmentReference[] | null
  partialAttachmentsStudioDynamicSelection?: DynamicAttachmentSelection | null
  partialRTDInfo?: RtdInfo | null
  partialToolsetsInfo?: ToolsetsInfo | null
  partialKnowledgeStacksInfo?: KnowledgeStacksInfo | null
  partialLiveContextsInfo?: LiveContextsInfo | null
  /** "assistant" writes the prompt as a reply and asks no model. */
  sendAsRole?: string
}

export interface SplitOneOffRequest {
  /** The task whose assigned model answers instead of the split's. */
  modelSquadTaskType?: ModelSquadTask
  /** The message whose lineage is sent as context. */
  refId?: string
  /** The present text of that message, while it is being edited. */
  refText?: string
  newMessage: ModelMessage
  onChunk?: (delta: string, text: string) => void
  abortSignal?: AbortSignal
}

type Services = typeof SYMBOLS.TEXT_CHAT_SPLIT

interface ServiceTypes extends Record<keyof Services, unknown> {
  /** A new reply to a user message, as a new branch under it. */
  RESEND_MESSAGE: (userMessage: MessageNode) => Promise<boolean>
  CONTINUE_GENERATION: (request: { messageInAction?: MessageNode, turnstileLifecycle?: TurnstileLifecycle }) => Promise<boolean>
  UPDATE_MESSAGE_ATTACHMENTS: (change: { messageId: string, attachments: AttachmentReference[] | null }) => Promise<void>
  STREAM_ONE_OFF_MESSAGE: (request: SplitOneOffRequest) => Promise<Result<{ message: string }>>
  UPDATE_MESSAGE_NODE: (
    messageId: string,
    changes: { content?: MessagePart[], forgeContent?: MessageNode['forgeContent'] },
  ) => Promise<Result<unknown> | undefined>
  /** Sets the split's system prompt; with the flag also that of the splits in sync with it. */
  APPLY_SYSTEM_PROMPT_INFO: (info: { prompt: string, syncWithSplits?: boolean }) => Promise<void> | void
  TAKE_SNAPSHOT_OF_ASSISTANT_MESSAGE_ARGS: () => Result<MessageArgsSnapshot>
  /** Runs one entry of a turnstile; throws when the step failed. */
  BACKFILL_AND_SEND_MESSAGE_TO_ASSISTANT: (entry: unknown, lifecycle?: TurnstileLifecycle) => Promise<string | undefined>
  SAVE_USER_MESSAGE_AS_BRANCH: (
    edit: { originalMessageId: string, editedContent: MessagePart[], onStreamingNodeCreated?: (messageId: string) => void },
  ) => Promise<Result<{ userMessageId: string, assistantMessageId: string }>>
  SAVE_ASSISTANT_MESSAGE_AS_BRANCH: (edit: { originalMessageId: string, editedContent: MessagePart[] }) => Promise<Result<{ messageId: string }>>
}

/** The services that a split provides to everything inside it: `inject(SPLIT_SERVICES.RESEND_MESSAGE)`. */
export const SPLIT_SERVICES = SYMBOLS.TEXT_CHAT_SPLIT as unknown as { [K in keyof Services]: InjectionKey<ServiceTypes[K]> }
