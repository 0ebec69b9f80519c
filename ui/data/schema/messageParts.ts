export interface TextPart {
  type: 'text'
  text: string
  providerOptions?: Record<string, unknown>
}

export interface ReasoningPart {
  type: 'reasoning'
  text: string
  /** From the start of the reasoning to its last piece. */
  reasoningTimeInMs?: number
  providerOptions?: Record<string, unknown>
}

export interface ToolCallPart {
  type: 'tool-call'
  toolCallId: string
  toolName: string
  input?: unknown
  output?: unknown
  providerOptions?: Record<string, unknown>
  /** The provider ran the tool itself. */
  providerExecuted?: boolean
}

export interface FilePart {
  type: 'file'
  name?: string
  mimeType?: string
}

/** One element of a message's content. */
export type MessagePart = TextPart | ReasoningPart | ToolCallPart | FilePart

/** How a message takes part in the view and in the context that other answers draw on. */
export type MessageVisibility = 'hidden' | 'isolatedContext' | 'isolatedContextHidden' | null
