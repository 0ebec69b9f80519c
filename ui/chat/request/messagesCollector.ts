import type { MiddlewareContext } from './requestContext.ts'
import { logDebug } from '#ui/core/log/log.ts'
import { contextShieldScopedMessages } from './contextShieldScopedMessages.ts'

const toCount = (count: number | undefined) => count !== undefined && Number.isFinite(count) && count >= 1 ? Math.floor(count) : undefined

/** How many messages may go along: the smaller of what the send asks for and what the model's settings allow. */
export function effectiveMessageLimit(requested: number | undefined, model: number | undefined): number | undefined {
  const counts = [toCount(requested), toCount(model)].filter(count => count !== undefined)
  return counts.length > 0 ? Math.min(...counts) : undefined
}

export async function middlewareStreamingMessagesCollector(context: MiddlewareContext): Promise<MiddlewareContext> {
  const { extraContext, lineageMessageNodes, messages: collected } = context
  const { contextMessageWindowCount: requested, modelContextMessageWindowCount: model } = extraContext
  const limit = effectiveMessageLimit(requested, model)
  if (limit === undefined)
    logDebug('middlewareStreamingMessagesCollector: context message limit inactive', { requested, model })
  else
    logDebug('middlewareStreamingMessagesCollector: resolved context message limit', { requested, model, effective: limit })
  const { messages, scopedMessageNodes, inflectionNode } = await contextShieldScopedMessages({ ...extraContext, lineageMessageNodes, messages: collected, contextMessageWindowCount: limit, signal: context.signal })
  return {
    ...context,
    messages,
    lineageMessageNodes: scopedMessageNodes,
    inflectionNode,
    extraContext: limit === undefined ? extraContext : { ...extraContext, _contextMessageWindowApplied: true },
  }
}
