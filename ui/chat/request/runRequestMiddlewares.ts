import type { MiddlewareContext } from './requestContext.ts'
import { untilAborted } from '#shared/untilAborted.ts'
import { additions } from '#ui/core/room.ts'
import { inTurns } from './inTurns.ts'
import { middlewareStreamingMessagesCollector } from './messagesCollector.ts'
import { middlewareStreamingMetaCollector, middlewareStreamingProjectAttachmentsCollector } from './projectContext.ts'
import { middlewareSystemMessagesEliminator } from './systemMessagesEliminator.ts'

/**
 * Turns the messages that are answered into a request: first everything gathers context, then the messages are built.
 * Fails as soon as the signal is aborted, whatever a step still waits for.
 */
export async function runRequestMiddlewares(context: MiddlewareContext): Promise<MiddlewareContext> {
  const chain = [
    middlewareStreamingMetaCollector,
    middlewareStreamingProjectAttachmentsCollector,
    ...additions('requestSteps').sort((a, b) => a.order - b.order).map(({ collect }) => collect),
    middlewareStreamingMessagesCollector,
    middlewareSystemMessagesEliminator,
  ]
  let current = context
  for (const middleware of chain)
    current = await untilAborted(Promise.resolve(middleware(current)), context.signal)
  return { ...current, messages: inTurns(current.messages) }
}
