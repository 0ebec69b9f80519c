import type { LanguageModelMiddleware } from 'ai'
import { APICallError } from '@ai-sdk/provider'
import { promiseTimeout } from '@vueuse/core'
import { untilAborted } from '#shared/untilAborted.ts'
import { clearWaitingMessage, setWaitingMessage } from '#ui/core/conversations/waitingMessages.ts'
import { formatWait, reasonOfRefusal, waitOf } from './describeModelError.ts'

/** Counted from the first try. After this long, the user hears what the provider has said. */
const PATIENCE_MS = 90_000

/** One service names seconds although the requests of a whole day are used up. */
const SPEAKS_OF_DAY = /per.?day|daily/i

/** The seconds after which the provider takes the same request; nothing where no waiting helps. Other failures may name a time, too, but after work that is paid for. */
function secondsUntilFree(error: unknown): number | undefined {
  const isBusy = APICallError.isInstance(error) && error.statusCode === 429 && reasonOfRefusal(error) === 'busy'
  return isBusy && !SPEAKS_OF_DAY.test(`${error.message} ${error.responseBody}`) ? waitOf(error) : undefined
}

/** How long a call has waited for its provider, which is not the model's time. */
export interface Pauses { ms: number }

/** Asks again when a provider that takes only so many requests a minute has room for this one. Meanwhile the reply says what it waits for. */
export async function askWhenFree<T>(
  ask: () => PromiseLike<T>,
  signal = new AbortController().signal,
  replyId?: string,
  pauses: Pauses = { ms: 0 },
): Promise<T> {
  const firstTry = performance.now()
  // Some services always say "1 second".
  for (let leastSeconds = 0; ; leastSeconds = leastSeconds * 2 || 2) {
    try {
      return await ask()
    }
    catch (error) {
      const wished = secondsUntilFree(error)
      const seconds = Math.max(wished ?? 0, leastSeconds)
      const begin = performance.now()
      if (!wished || begin + seconds * 1000 > firstTry + PATIENCE_MS)
        throw error
      if (replyId)
        setWaitingMessage(replyId, 'waitingMessage.busy', { time: formatWait(seconds) })
      try {
        await untilAborted(promiseTimeout(seconds * 1000), signal)
      }
      finally {
        pauses.ms += performance.now() - begin
        if (replyId)
          clearWaitingMessage(replyId)
      }
    }
  }
}

/** For calls for which somebody waits. The others would take the places that the user's own prompts wait for. */
export function askWhenFreeMiddleware(replyId: string | undefined, pauses: Pauses): LanguageModelMiddleware {
  return {
    specificationVersion: 'v4',
    wrapGenerate: ({ doGenerate, params }) => askWhenFree(doGenerate, params.abortSignal, replyId, pauses),
    wrapStream: ({ doStream, params }) => askWhenFree(doStream, params.abortSignal, replyId, pauses),
  }
}
