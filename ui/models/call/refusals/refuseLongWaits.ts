import type { LanguageModelMiddleware } from 'ai'
import type { RefusalReason } from './describeModelError.ts'
import { APICallError } from '@ai-sdk/provider'
import { reasonOfRefusal, waitOf } from './describeModelError.ts'

/** After a longer wait the error is shown: the client library would repeat the call, and nobody would know. */
const LONGEST_WAIT_SEC = 10

/** Errors that the same call would meet again. */
const LASTING: (RefusalReason | undefined)[] = ['noCredit', 'tooMuchAtOnce', 'tooLittleMemory', 'certificate', 'notEncrypted']

async function withoutLongWait<T>(call: PromiseLike<T>): Promise<T> {
  const start = performance.now()
  try {
    return await call
  }
  catch (error) {
    // A call that has run for long costs money: it is not repeated by itself.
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

async function withMark<T>(call: PromiseLike<T>): Promise<T> {
  const start = performance.now()
  try {
    return await call
  }
  catch (error) {
    if (APICallError.isInstance(error) && performance.now() - start > LONGEST_WAIT_SEC * 1000)
      Object.assign(error, { isLate: true })
    throw error
  }
}

/** Marks the errors that came only after a long wait for the server itself. Nothing else may stand behind it: a pause for a busy provider is no such wait. */
export const markLateErrorsMiddleware: LanguageModelMiddleware = {
  specificationVersion: 'v4',
  wrapGenerate: ({ doGenerate }) => withMark(doGenerate()),
  wrapStream: ({ doStream }) => withMark(doStream()),
}
