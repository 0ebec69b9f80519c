import type { LanguageModelV4 } from '@ai-sdk/provider'
import { APICallError } from '@ai-sdk/provider'
import { wrapLanguageModel } from 'ai'
import { expect, it, onTestFinished, vi } from 'vitest'
import { refuseLongWaitsMiddleware } from './refuseLongWaits.ts'

it.each([
  ['is repeated after a moment', 1, {}, true],
  ['is not repeated after a long wait, which may have to be paid for', 60, {}, false],
  ['is not repeated where the provider asks for a long one', 1, { responseHeaders: { 'retry-after': '40' } }, false],
  ['is not repeated where the answer itself asks for a long one', 1, { responseBody: '{"error":{"details":[{"retryDelay": "34s"}]}}' }, false],
  ['is repeated where a server guesses how long it loads its model', 1, { statusCode: 503, responseBody: '{"error":"The model is loading. Try again in 20 seconds."}' }, true],
  ['is not repeated where nothing will have changed', 1, { statusCode: 402 }, false],
])('a call that was cut off %s', async (_, seconds, answer, isRetryable) => {
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const model = { specificationVersion: 'v4', provider: 'x', modelId: 'x', supportedUrls: {}, async doStream() {
    await Promise.resolve()
    vi.advanceTimersByTime(seconds * 1000)
    throw new APICallError({ message: 'Cannot connect', url: '', requestBodyValues: {}, ...answer, isRetryable: true })
  } } as unknown as LanguageModelV4
  await expect(wrapLanguageModel({ model, middleware: refuseLongWaitsMiddleware }).doStream({ prompt: [] })).rejects.toMatchObject({ isRetryable })
})
