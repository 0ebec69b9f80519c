import type { LanguageModelMiddleware } from 'ai'
import type { RefusalReason } from './describeModelError.ts'
import { APICallError } from '@ai-sdk/provider'
import { reasonOfRefusal, waitOf } from './describeModelError.ts'

/** The client library waits as long as a busy provider asks for, or asks once more, and nobody is told. */
const LONGEST_WAIT_SEC = 10

/** The same call would meet them again. */
const LASTING: (RefusalReason | undefined)[] = ['noCredit', 'tooMuchAtOnce', 'tooLittleMemory', 'certificate', 'notEncrypted']

async function withoutLongWait<T>(call: PromiseLike<T>): Promise<T> {
  const start = performance.now()
  try {
    return await call
  }
  catch (error) {
    // A model that was at work for so long is paid for each time.
    const waited = (performance.now() - start) / 1000
    if (APICallError.isInstance(error) && (Math.max(waited, waitOf(error) ?? 0) > LONGEST_WAIT_SEC || LASTING.includes(reasonOfRefusal(error))))
      Object.assign(error, { isRetryable: false })
    throw error
  }
}

/** Tells the user at once when a provider wants to be left alone for long, has let them wait for nothing, or would refuse again. */
export const refuseLongWaitsMiddleware: LanguageModelMiddleware = {
  specificationVersion: 'v4',
  wrapGenerate: ({ doGenerate }) => withoutLongWait(doGenerate()),
  wrapStream: ({ doStream }) => withoutLongWait(doStream()),
}
