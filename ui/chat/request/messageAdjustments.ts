import type { MiddlewareContext } from './requestContext.ts'
import { logDebug, logWarn } from '#ui/core/log/log.ts'
import { estimateTokens, truncateConversation } from './truncateConversation.ts'

const MODELS_WITHOUT_SYSTEM_MESSAGES = ['gemini-2.0-flash-exp', 'gemini-2.0-flash-preview-image-generation']

export function middlewareSystemMessagesEliminator(context: MiddlewareContext): MiddlewareContext {
  if (!MODELS_WITHOUT_SYSTEM_MESSAGES.includes(context.extraContext.streamingNode?.modelInfo?.id ?? ''))
    return context
  logDebug('middlewareSystemMessagesEliminator: Running')
  return { ...context, messages: context.messages.filter(({ role }) => role !== 'system') }
}

/** Keeps the system message and the latest others, unless the messages were already chosen by their number. */
export function middlewareStreamingContextWindowSplicer(context: MiddlewareContext): MiddlewareContext {
  logDebug('middlewareStreamingContextWindowSplicer: Running')
  const { _contextMessageWindowApplied, contextMessageWindowCount = 0, fewShotMessageCount = 0 } = context.extraContext
  if (_contextMessageWindowApplied) {
    logDebug('middlewareStreamingContextWindowSplicer: Node-level context window already applied, skipping')
    return context
  }
  if (!(contextMessageWindowCount > 0))
    return context
  const fewShots = Number.isFinite(fewShotMessageCount) ? Math.max(Math.floor(fewShotMessageCount), 0) : 0
  const system = context.messages.find(({ role }) => role === 'system')
  let latest = context.messages.filter(({ role }) => role !== 'system').slice(-(contextMessageWindowCount + fewShots))
  if (latest.at(-1)?.role === 'user' && latest.at(-2)?.role === 'user')
    latest = latest.toSpliced(-2, 1)
  const messages = [...system ? [system] : [], ...latest]
  logDebug('middlewareStreamingContextWindowSplicer: newMessages', messages.length, messages.map(({ role }) => role).join(', '))
  return { ...context, messages }
}

const DEFAULT_CONTEXT_SIZE = 8192

/** The longer the context, the larger the part of it that the conversation may fill. */
function keepRatio(contextSize: number): number {
  if (contextSize === 0 || contextSize > 16_384)
    return 0.6
  return contextSize <= 4096 ? 0.3 : contextSize <= 8192 ? 0.4 : 0.5
}

/** A llama.cpp server refuses what does not fit its context; other providers cut for themselves or have room. */
export function middlewareStreamingPromptTruncator(context: MiddlewareContext): MiddlewareContext {
  const log = (...args: [string, ...unknown[]]) => logDebug(`middlewareStreamingPromptTruncator: ${args[0]}`, ...args.slice(1))
  const { extraContext, messages } = context
  const { truncationStrategy: strategy = 'truncate-middle', modelMaxContextSize, parallelSequences = 1, truncationThreshold, preserveRecentMessages = 2 } = extraContext
  const providerId = extraContext.splitLanguageModelInfoMetadata?.descriptiveProviderId
  log('Running')
  if (providerId !== 'llamacpp') {
    log(`Not llama.cpp provider (${providerId}), skipping`)
    return context
  }
  let contextSize = extraContext.contextSize ?? modelMaxContextSize ?? DEFAULT_CONTEXT_SIZE
  if (contextSize === 0 && modelMaxContextSize) {
    contextSize = modelMaxContextSize
    log(`Using model's max context size: ${contextSize}`)
  }
  log(`parallelSequences=${parallelSequences}`)
  if (parallelSequences > 1) {
    const share = Math.floor(contextSize / parallelSequences)
    log(`Adjusting context for ${parallelSequences} parallel sequences: ${contextSize} → ${share}`)
    contextSize = share
  }
  else {
    log(`No parallel adjustment needed (parallelSequences=${parallelSequences})`)
  }
  if (strategy === 'none') {
    log('Truncation disabled, skipping')
    return context
  }
  if (contextSize === 0) {
    log('Context size is 0 (model max) and no maxContextSize available, skipping truncation')
    return context
  }
  const maxTokensToKeep = Math.floor(contextSize * (truncationThreshold ?? keepRatio(contextSize)))
  log(`Context size=${contextSize}, maxTokensToKeep=${maxTokensToKeep}, strategy=${strategy}`)
  log(`Estimated tokens=${estimateTokens(messages)}, maxTokensToKeep=${maxTokensToKeep}, messageCount=${messages.length}`)
  const result = truncateConversation(messages, { strategy, maxTokensToKeep, preserveRecentMessages })
  if (!result.wasTruncated) {
    log('No truncation needed')
    return context
  }
  const { originalTokenCount, truncatedTokenCount } = result
  log(`Truncated conversation from ${messages.length} to ${result.messages.length} messages`, `(${originalTokenCount} → ${truncatedTokenCount} estimated tokens)`)
  if (truncatedTokenCount > maxTokensToKeep)
    logWarn(`middlewareStreamingPromptTruncator: WARNING - Truncated content (${truncatedTokenCount} tokens) still exceeds budget (${maxTokensToKeep} tokens)`, `Difference: ${truncatedTokenCount - maxTokensToKeep} tokens over budget`)
  return {
    ...context,
    messages: result.messages,
    extraContext: {
      ...extraContext,
      _truncationApplied: true,
      _originalMessageCount: messages.length,
      _truncatedMessageCount: result.messages.length,
      _originalTokenCount: originalTokenCount,
      _truncatedTokenCount: truncatedTokenCount,
    },
  }
}
