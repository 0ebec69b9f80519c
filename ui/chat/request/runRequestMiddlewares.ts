import type { MiddlewareContext, RequestMiddleware } from './requestContext.ts'
import { middlewareStreamingContextWindowSplicer, middlewareStreamingPromptTruncator, middlewareSystemMessagesEliminator } from './messageAdjustments.ts'
import { middlewareStreamingMessagesCollector } from './messagesCollector.ts'
import { middlewareStreamingMetaCollector, middlewareStreamingProjectAttachmentsCollector } from './projectContext.ts'
import { requestExtensions } from './requestExtensions.ts'

const unchanged: RequestMiddleware = context => context

/** Turns the messages that are answered into a request: first everything gathers context, then the messages are built, then they are made to fit. */
export async function runRequestMiddlewares(context: MiddlewareContext): Promise<MiddlewareContext> {
  const { realTimeData, knowledgeStacks, liveContexts, dynamicAttachments, toolsets } = requestExtensions
  const chain = [
    middlewareStreamingMetaCollector,
    middlewareStreamingProjectAttachmentsCollector,
    realTimeData,
    knowledgeStacks,
    liveContexts,
    dynamicAttachments,
    toolsets,
    middlewareStreamingMessagesCollector,
    middlewareSystemMessagesEliminator,
    middlewareStreamingContextWindowSplicer,
    middlewareStreamingPromptTruncator,
  ]
  let current = context
  for (const middleware of chain)
    current = await (middleware ?? unchanged)(current)
  return current
}
