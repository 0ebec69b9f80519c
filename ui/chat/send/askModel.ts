import type { ModelMessage } from 'ai'
import type { ModelCallError } from '#ui/models/call/refusals/describeModelError.ts'
import type { MessageStreamingOptions, useMessageStreaming } from '#ui/models/call/useMessageStreaming.ts'
import type { ReplyContext } from '../request/requestContext.ts'
import { USER_PERSONA_MEMORY_TOOL } from '#ui/models/call/internalToolNames.ts'
import { withMemoryDetails } from '../request/projectContext.ts'

interface ModelRequest extends MessageStreamingOptions<ReplyContext> {
  extras: ReplyContext
  /** Called when the first attempt ends, so that nothing else takes the model's turn. Answers a function that releases the turn. */
  keepTurn?: () => () => unknown
}

const refusesTools = (error: ModelCallError | undefined) => error?.statusCode !== undefined && /\btools?\b/i.test(error.message)

/** Many local models refuse every request that names a tool. If only the user's memories need one, the model is asked again with the memories in the text. */
export async function askModel(
  { start }: ReturnType<typeof useMessageStreaming<ReplyContext>>,
  messages: ModelMessage[],
  { keepTurn, ...request }: ModelRequest,
): Promise<void> {
  const { extras: { toolsContext, userPersonaDetailsById = {} }, onGenerate } = request
  const canDoWithout = Object.keys(toolsContext?.tools ?? {}).join() === USER_PERSONA_MEMORY_TOOL
  let release: (() => unknown) | undefined
  let isRefused = false
  await start(messages, {
    ...request,
    onGenerate(update) {
      isRefused = canDoWithout && refusesTools(update.error)
      if (isRefused)
        release = keepTurn?.()
      else
        onGenerate?.(update)
    },
  })
  if (isRefused)
    await start(withMemoryDetails(messages, userPersonaDetailsById), { ...request, tools: {} }).finally(release)
}
