import type { GeneratedFile, ProviderMetadata, Tool } from 'ai'
import type { MessagePart } from '#ui/data/schema/messageParts.ts'
import type { ShortenedPrompt, TokenUsage, ToolCallTokensUsage } from '#ui/data/schema/messageRecords.ts'

export type StreamStatus
  /** A call that answers in one piece is about to begin. */
  = | 'started'
    | 'streaming'
    | 'streamingReasoning'
    /** One step of a run with several tool steps has ended; more may follow. */
    | 'finishedStep'
    | 'finishedStreaming'
    | 'finishedGenerating'
    | 'error'

/** The statuses with which a run ends. */
export const isFinalStreamStatus = (status: StreamStatus): boolean => ['finishedStreaming', 'finishedGenerating', 'error'].includes(status)

export interface ResponseSource {
  sourceType: string
  id: string
  /** Without it, the place in the list counts. */
  number?: number
  url?: string
  title?: string
  siteName?: string
  providerMetadata?: unknown
}

export interface ResponseTiming {
  timeToFirstResponseInSec: number
  totalTimeInSec: number
  tokensPerSec: number
}

/** What a model call needs of the record that travels with a send; the sender's own record has more. */
export interface MessageStreamingExtras {
  /** The reply that is being filled. */
  streamingNode?: { id: string, content?: unknown }
  toolsContext?: { tools?: Record<string, Tool> }
}

/** One report of a running model call to its caller. */
export interface StreamingMessageUpdate<Extras extends MessageStreamingExtras = MessageStreamingExtras> {
  refId: string
  status: StreamStatus
  /** A list of its own for each report; the parts in it are shared and grow. */
  parts: MessagePart[]
  /** What was just added to a text or to the reasoning. */
  partDelta?: string
  /** The part that was just made or added to. */
  newPart?: MessagePart
  /** The model got only a part of the conversation. */
  shortened?: ShortenedPrompt
  /** The model cannot see and was asked without the pictures. */
  withoutPictures?: boolean
  /** What one step cost, with "finishedStep". */
  stepUsage?: ToolCallTokensUsage
  /** The usage of the whole run. Like the five below, it comes with the last report. */
  usage?: TokenUsage
  timing?: ResponseTiming
  providerMetadata?: ProviderMetadata
  sources?: ResponseSource[]
  files?: GeneratedFile[]
  finishReason?: string
  error?: Error
  /** The caller's own record, the same object in every report. */
  extras?: Extras
}
