import type { MessageNode } from '../tree/messageNode.ts'
import type { MiddlewareContext, ReplyContext } from './requestContext.ts'
import { logDebug } from '#ui/core/log/log.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { isUserPrompt } from '../tree/messageNode.ts'
import { contextShieldScopedMessages } from './contextShieldScopedMessages.ts'

export const withStickyPrompt = (sticky: string, prompt: string): string => `<StickyPrompt>${sticky}</StickyPrompt>\n\n${prompt}`

/** What the user has asked. A pinned prompt says how to answer, and counts only where nothing else is said. */
export const withoutStickyPrompt = (prompt: string): string => prompt.replace(/^<StickyPrompt>[\s\S]*<\/StickyPrompt>\s*(?=\S)/, '')

/** A prompt that was sent with a pinned one is answered without what was said before. */
function isAskedWithStickyPrompt(lineage: readonly MessageNode[]): boolean {
  const asked = lineage.findLast(isUserPrompt)
  return getMessageContentText(asked?.content).startsWith('<StickyPrompt>')
}

const toCount = (count: number | undefined) => count !== undefined && Number.isFinite(count) && count >= 1 ? Math.floor(count) : undefined

/** How many messages may be sent: the smaller of what the send asks for and what the model's settings allow. */
export function effectiveMessageLimit(requested: number | undefined, model: number | undefined): number | undefined {
  const counts = [toCount(requested), toCount(model)].filter(count => count !== undefined)
  return counts.length > 0 ? Math.min(...counts) : undefined
}

/** How many messages of a branch the model gets. A pinned prompt counts more than the limit of a persona. */
export function findMessageLimit(context: ReplyContext, lineage: readonly MessageNode[]): number | undefined {
  const { modelContextMessageWindowCount: model } = context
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
