import type { LanguageModelMiddleware } from 'ai'
import type { RefusalReason } from './describeModelError.ts'
import { APICallError } from '@ai-sdk/provider'
import { reasonOfRefusal, waitOf } from './describeModelError.ts'

/** After a longer wait the error is shown: the client library would repeat the call, and nobody would know. */
const LONGEST_WAIT_SEC = 10

/** Errors that the same call would meet again. */
const LASTING: (RefusalReason | undefined)[] = ['noCredit', 'tooMuchAtOnce', 'tooLittleMemory', 'certificate', 'notEncrypted']

/** Adds to the error of a failed call what `judge` says of it and of the seconds that the call has taken. */
function judgeErrors(judge: (error: APICallError, waited: number) => object | false): LanguageModelMiddleware {
  async function watch<T>(call: PromiseLike<T>): Promise<T> {
    const start = performance.now()
    try {
      return await call
    }
    catch (error) {
      if (APICallError.isInstance(error))
        Object.assign(error, judge(error, (performance.now() - start) / 1000))
      throw error
    }
  }
  return {
    specificationVersion: 'v4',
    wrapGenerate: ({ doGenerate }) => watch(doGenerate()),
    wrapStream: ({ doStream }) => watch(doStream()),
  }
}

/**
 * Tells the user at once when a provider wants to be left alone for long, has let them wait for nothing, or would refuse again.
 * A call that has run for long costs money: it is not repeated by itself.
 */
export const refuseLongWaitsMiddleware = judgeErrors((error, waited) =>
  (Math.max(waited, waitOf(error) ?? 0) > LONGEST_WAIT_SEC || LASTING.includes(reasonOfRefusal(error))) && { isRetryable: false })

/** Marks the errors that came only after a long wait for the server itself. Nothing else may stand behind it: a pause for a busy provider is no such wait. */
export const markLateErrorsMiddleware = judgeErrors((_, waited) => waited > LONGEST_WAIT_SEC && { isLate: true })
