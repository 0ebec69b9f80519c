/*
 * Two steps of a request that take messages away: one drops the system messages for the listed
 * models, the other trims the rest to a number. Both give back the same context when there is
 * nothing to do, and otherwise a copy with a new list.
 */
import type { MiddlewareContext } from './requestContext.ts'
import { logDebug } from '#ui/core/log/log.ts'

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
  // Written as a negation so that NaN, too, means no limit.
  if (!(contextMessageWindowCount > 0))
    return context
  const fewShots = Number.isFinite(fewShotMessageCount) ? Math.max(Math.floor(fewShotMessageCount), 0) : 0
  const system = context.messages.find(({ role }) => role === 'system')
  // The system message is not counted: a window of 3 with 2 few-shot messages keeps the last 5
  // others.
  let latest = context.messages.filter(({ role }) => role !== 'system').slice(-(contextMessageWindowCount + fewShots))
  // Of two prompts at the end only the later stays.
  if (latest.at(-1)?.role === 'user' && latest.at(-2)?.role === 'user')
    latest = latest.toSpliced(-2, 1)
  const messages = [...system ? [system] : [], ...latest]
  logDebug('middlewareStreamingContextWindowSplicer: newMessages', messages.length, messages.map(({ role }) => role).join(', '))
  return { ...context, messages }
}
