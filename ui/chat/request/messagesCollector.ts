/*
 * Settles how many messages of a branch may be sent, then lets `contextShieldScopedMessages`
 * choose and build them. Its messages and nodes replace those of the context, so later steps see
 * only the chosen part of the branch.
 */
import type { MessageNode } from '../tree/messageNode.ts'
import type { MiddlewareContext, ReplyContext } from './requestContext.ts'
import { logDebug } from '#ui/core/log/log.ts'
import { contextShieldScopedMessages } from './contextShieldScopedMessages.ts'
import { isAskedWithStickyPrompt } from './stickyPrompt.ts'

/**
 * Zero, negative numbers, NaN and infinity mean no limit; 2.7 becomes 2.
 */
const toCount = (count: number | undefined) => count !== undefined && Number.isFinite(count) && count >= 1 ? Math.floor(count) : undefined

/** How many messages may be sent: the smaller of what the send asks for and what the model's settings allow. */
export function effectiveMessageLimit(requested: number | undefined, model: number | undefined): number | undefined {
  // A missing count drops out instead of winning as the smallest: 0 and 4 give 4. With both
  // missing, `Math.min()` would return Infinity, hence the check on the length.
  const counts = [toCount(requested), toCount(model)].filter(count => count !== undefined)
  return counts.length > 0 ? Math.min(...counts) : undefined
}

/** How many messages of a branch the model gets. A pinned prompt counts more than the limit of a persona. */
export function findMessageLimit(context: ReplyContext, lineage: readonly MessageNode[]): number | undefined {
  const { modelContextMessageWindowCount: model } = context
  // No model's limit can undercut this 1, as a valid count is at least 1.
  const requested = isAskedWithStickyPrompt(lineage) ? 1 : context.contextMessageWindowCount
  const limit = effectiveMessageLimit(requested, model)
  if (limit === undefined)
    logDebug('middlewareStreamingMessagesCollector: context message limit inactive', { requested, model })
  else
    logDebug('middlewareStreamingMessagesCollector: resolved context message limit', { requested, model, effective: limit })
  return limit
}

export async function middlewareStreamingMessagesCollector(context: MiddlewareContext): Promise<MiddlewareContext> {
  const { extraContext, lineageMessageNodes, messages: collected } = context
  // A model that draws gets 'latest' even if it also sees pictures; 'wordless' is left for those
  // that only see.
  const { image, vision } = extraContext.splitLanguageModelInfoMetadata.languageModel?.metadata?.purpose ?? {}
  const { messages, scopedMessageNodes, inflectionNode } = await contextShieldScopedMessages({
    ...extraContext,
    lineageMessageNodes,
    messages: collected,
    contextMessageWindowCount: findMessageLimit(extraContext, lineageMessageNodes),
    shownDrawings: image ? 'latest' : vision ? 'wordless' : undefined,
    signal: context.signal,
  })
  return {
    ...context,
    messages,
    lineageMessageNodes: scopedMessageNodes,
    inflectionNode,
  }
}
