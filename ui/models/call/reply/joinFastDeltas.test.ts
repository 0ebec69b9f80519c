/*
 * Feeds hand-made stream parts through the middleware, wrapped around a stub model that has
 * nothing but `doStream`, and compares what a reader gets. The timers are fake, so a held piece
 * goes out by its timer only when a test advances the clock.
 */
import type { LanguageModelV4, LanguageModelV4StreamPart } from '@ai-sdk/provider'
import { ReadableStream } from 'node:stream/web'
import { wrapLanguageModel } from 'ai'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { joinFastDeltasMiddleware } from './joinFastDeltas.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const piece = (delta: string, type: 'text-delta' | 'reasoning-delta' = 'text-delta'): LanguageModelV4StreamPart => ({ type, id: '1', delta })

async function stream(parts: AsyncIterable<LanguageModelV4StreamPart> | LanguageModelV4StreamPart[]) {
  const model = { specificationVersion: 'v4', doStream: async () => ({ stream: ReadableStream.from(parts) }) } as unknown as LanguageModelV4
  return (await wrapLanguageModel({ model, middleware: joinFastDeltasMiddleware }).doStream({ prompt: [] })).stream
}

it('joins what comes within one frame and keeps its order', async () => {
  const signed = { ...piece('', 'reasoning-delta'), providerMetadata: { anthropic: { signature: 's' } } }
  // "a" passes at once, "b" and "c" are held until the signed part pushes them out, "d" and "e"
  // until `text-end` does. No timer fires for "f": the end of the stream releases it.
  const parts = [piece('a', 'reasoning-delta'), piece('b', 'reasoning-delta'), piece('c', 'reasoning-delta'), signed, piece('d'), piece('e'), { type: 'text-end' as const, id: '1' }, piece('f')]
  expect(await Array.fromAsync(await stream(parts))).toEqual([
    piece('a', 'reasoning-delta'),
    piece('bc', 'reasoning-delta'),
    signed,
    piece('de'),
    { type: 'text-end', id: '1' },
    piece('f'),
  ])
})

it('passes a piece on while the model pauses, and nothing after the reader has gone', async () => {
  const reader = (await stream((async function* () {
    yield* [piece('a'), piece('b'), piece('c')]
    // Keeps the source open, so that only the timer can release "bc", not the end of the stream.
    await new Promise(() => {})
  })())).getReader()
  expect((await reader.read()).value).toEqual(piece('a'))
  const next = reader.read()
  await vi.advanceTimersByTimeAsync(20)
  expect((await next).value).toEqual(piece('bc'))

  const left = (await stream([piece('a'), piece('b')])).getReader()
  await left.read()
  await left.cancel()
  // A timer left running would now put "b" into a cancelled stream and throw.
  await vi.advanceTimersByTimeAsync(40)
})
