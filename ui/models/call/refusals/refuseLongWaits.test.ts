/*
 * Checks which failed calls may be repeated, by how long they took and what the server answered.
 * `fail` builds a model that lets time pass on a simulated clock and then throws, wraps it in the
 * given middleware and returns the expectation on its error. No test really waits.
 */
import type { LanguageModelV4 } from '@ai-sdk/provider'
import type { LanguageModelMiddleware } from 'ai'
import { APICallError } from '@ai-sdk/provider'
import { wrapLanguageModel } from 'ai'
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { markLateErrorsMiddleware, refuseLongWaitsMiddleware } from './refuseLongWaits.ts'

beforeEach(() => {
  // Replaces only `performance`, so time moves just where `wait` advances it, while promises and
  // timers run as usual.
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
})

async function wait(seconds: number): Promise<void> {
  // Lets the callers finish their synchronous part before the clock moves.
  await Promise.resolve()
  vi.advanceTimersByTime(seconds * 1000)
}

/** What comes of a call that fails after these seconds. */
function fail(seconds: number, answer: object, ...middleware: LanguageModelMiddleware[]) {
  // `isRetryable: true` comes after `answer`, so each error starts as one that may be repeated,
  // and a `false` can only come from the middleware.
  const model = { specificationVersion: 'v4', provider: 'x', modelId: 'x', supportedUrls: {}, async doStream() {
    await wait(seconds)
    throw new APICallError({ message: 'Cannot connect', url: '', requestBodyValues: {}, ...answer, isRetryable: true })
  } } as unknown as LanguageModelV4
  return expect(wrapLanguageModel({ model, middleware }).doStream({ prompt: [] })).rejects
}

it.each([
  ['is repeated after a moment', 1, {}, true],
  ['is not repeated after a long wait, which may have to be paid for', 60, {}, false],
  ['is not repeated where the provider asks for a long one', 1, { responseHeaders: { 'retry-after': '40' } }, false],
  ['is not repeated where the answer itself asks for a long one', 1, { responseBody: '{"error":{"details":[{"retryDelay": "34s"}]}}' }, false],
  ['is repeated where a server guesses how long it loads its model', 1, { statusCode: 503, responseBody: '{"error":"The model is loading. Try again in 20 seconds."}' }, true],
  ['is not repeated where nothing will have changed', 1, { statusCode: 402 }, false],
])('a call that was cut off %s', (_, seconds, answer, isRetryable) => fail(seconds, answer, refuseLongWaitsMiddleware).toMatchObject({ isRetryable }))

it('knows a long wait for the server from one before the request', async () => {
  const pause: LanguageModelMiddleware = { specificationVersion: 'v4', wrapStream: async ({ doStream }) => {
    await wait(60)
    return doStream()
  } }
  // The first middleware is the outermost. `markLateErrorsMiddleware` stands inside the pause and
  // measures the server alone: 60 seconds are late, 1 second is not, although the pause adds 60 to
  // both.
  await fail(60, {}, refuseLongWaitsMiddleware, pause, markLateErrorsMiddleware).toMatchObject({ isLate: true })
  await fail(1, {}, refuseLongWaitsMiddleware, pause, markLateErrorsMiddleware).not.toHaveProperty('isLate')
})
