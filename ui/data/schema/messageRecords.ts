/** The older form of a message's content, before it became a list of parts. */
export interface StoredTextContent { text?: string, reasoningDetails?: unknown, [field: string]: unknown }

export interface TokenUsage {
  /** Includes the tokens of the cache. */
  promptTokens: number
  completionTokens: number
  totalTokens: number
  cacheReadInputTokens?: number
  cacheCreationInputTokens?: number
  /** The part of `cacheCreationInputTokens` that is kept for an hour and costs more. */
  keptForHourTokens?: number
  /** The part of `completionTokens` that pictures took. */
  pictureTokens?: number
}

export interface ToolCallTokensUsage extends Pick<TokenUsage, 'promptTokens' | 'completionTokens' | 'totalTokens'> {
  timeToFirstResponseInSec?: number
}

export interface ResponseMetrics {
  promptTokens?: number
  completionTokens?: number
  timeToFirstResponseInSec?: number
  tokensPerSec?: number
  modelParams?: Record<string, unknown>
}

/** The metrics of a reply, and those of the reply that it replaced. */
export interface ResponseMetricsInfo { current?: ResponseMetrics | null, previous?: ResponseMetrics | null }

/** A prompt that was too long for its model, in tokens where the server told them. */
export interface ShortenedPrompt {
  promptTokens?: number
  contextSize?: number
  /** Whether the model's parameters can give the prompt more room. */
  canGrow?: boolean
}
