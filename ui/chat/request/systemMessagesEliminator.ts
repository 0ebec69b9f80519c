/*
 * Leaves system messages out of a request when the reply's model is on a fixed list of ids; for
 * other models, or none, the context passes through unchanged.
 */
import type { MiddlewareContext } from './requestContext.ts'
import { logDebug } from '#ui/core/log/log.ts'

const MODELS_WITHOUT_SYSTEM_MESSAGES = ['gemini-2.0-flash-exp', 'gemini-2.0-flash-preview-image-generation']

export function middlewareSystemMessagesEliminator(context: MiddlewareContext): MiddlewareContext {
  if (!MODELS_WITHOUT_SYSTEM_MESSAGES.includes(context.extraContext.streamingNode.modelInfo?.id ?? ''))
    return context
  logDebug('middlewareSystemMessagesEliminator: Running')
  return { ...context, messages: context.messages.filter(({ role }) => role !== 'system') }
}
