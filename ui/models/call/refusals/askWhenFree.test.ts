/*
 * Checks on a fake clock whether a refused call is asked again, how long it waits, and when the
 * caller gets the refusal instead. A mock that rejects with the errors from `refuse` stands for
 * the model call. Each test starts the wait without awaiting it, moves the clock by hand and then
 * compares the outcome.
 */
import { APICallError } from '@ai-sdk/provider'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getWaitingMessage } from '#ui/core/conversations/waitingMessages.ts'
import { askWhenFree } from './askWhenFree.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

interface Refusal { status?: number, header?: string, said?: string, more?: object }

function refuse({ status: statusCode = 429, header, said: message = 'Rate limit reached', more }: Refusal) {
  return new APICallError({
    message,
    url: 'https://api.example.com/v1',
    requestBodyValues: {},
    statusCode,
    responseHeaders: header ? { 'retry-after': header } : {},
    responseBody: JSON.stringify({ error: { message, ...more } }),
  })
}
/**
 * Names 34 seconds, yet "PerDay" in the quota id rules out waiting, so the expected pause is 0.
 */
const perDay = { details: [{ quotaId: 'GenerateRequestsPerDayPerProjectPerModel-FreeTier' }, { retryDelay: '34s' }] }

// The number is the expected pause in seconds; 0 means that the error comes back at once. 11.2 is
// rounded up to 12, "7m12s" yields no time because "7" is not followed by a unit of seconds, and
// 3600 exceeds the patience of 90 seconds.
it.each<[string, Refusal, number]>([
  ['a time in the header', { header: '12' }, 12],
  ['a time in words', { said: 'Rate limit reached on tokens per min (TPM). Please try again in 11.2s.' }, 12],
  ['an hour', { header: '3600' }, 0],
  ['minutes in words', { said: 'Rate limit reached. Please try again in 7m12s.' }, 0],
  ['the requests of a day', { said: 'You exceeded your current quota.', more: perDay }, 0],
  ['a request that never fits', { header: '12', said: 'Request too large for this model on tokens per min (TPM)' }, 0],
  ['missing credit', { header: '12', more: { code: 'insufficient_quota' } }, 0],
  ['no time', {}, 0],
  ['a gateway that has lost an answer', { status: 504, header: '12' }, 0],
])('after a refusal with %s waits only where that helps', async (_, refusal, seconds) => {
  const error = refuse(refusal)
  const ask = vi.fn().mockRejectedValueOnce(error).mockResolvedValue('answer')
  const pauses = { ms: 0 }
  const start = performance.now()
  const outcome = askWhenFree(ask, undefined, 'reply', pauses).catch((thrown: unknown) => thrown)
  // Lets the first refusal be handled without moving the clock, so the message is seen while the
  // pause still runs.
  await vi.advanceTimersByTimeAsync(0)
  expect(getWaitingMessage('reply').key).toBe(seconds ? 'waitingMessage.busy' : undefined)
  await vi.runAllTimersAsync()
  expect(await outcome).toBe(seconds ? 'answer' : error)
  expect([performance.now() - start, pauses.ms]).toEqual([seconds * 1000, seconds * 1000])
  expect(getWaitingMessage('reply')).toEqual({})
})

it('asks ever more rarely where each time is too short, and gives up after 90 seconds', async () => {
  const error = refuse({ header: '1' })
  const ask = vi.fn().mockRejectedValue(error)
  const outcome = askWhenFree(ask).catch((thrown: unknown) => thrown)
  await vi.advanceTimersByTimeAsync(90_000)
  expect(await outcome).toBe(error)
  // The pauses are 1, 2, 4, 8, 16 and 32 seconds, 63 in all. The next, of 64, would end at 127, so
  // the seventh refusal is thrown.
  expect(ask).toHaveBeenCalledTimes(7)
})

it('ends with the signal at once, and asks no more', async () => {
  const ask = vi.fn().mockRejectedValue(refuse({ header: '30' }))
  const stopper = new AbortController()
  const outcome = askWhenFree(ask, stopper.signal, 'reply').catch((thrown: unknown) => thrown)
  await vi.advanceTimersByTimeAsync(5000)
  stopper.abort('stopped')
  expect(await outcome).toBe('stopped')
  expect(getWaitingMessage('reply')).toEqual({})
  // Runs whatever timers are left, so that a second call would show.
  await vi.runAllTimersAsync()
  expect(ask).toHaveBeenCalledOnce()
})
