/*
 * Checks that scrubbing gives whole texts, stores each one that is done, fails as a whole when one
 * fails or is stopped, and limits how many model calls run at once. The model call, the store and
 * the time limit are mocks, while cutting, queueing and joining run for real, so the expected
 * counts depend on the lengths of the texts.
 */
import type { FoundChunk } from './foundChunk.ts'
import { beforeEach, expect, it, vi } from 'vitest'
import { scrubChunksPii } from './scrubChunks.ts'

/**
 * Calls of vi.mock are moved above the imports, so their factories need mocks that exist by then.
 */
const [generateTextOnce, askStore, timeFor] = vi.hoisted(() => [vi.fn(), vi.fn(), vi.fn()])
vi.mock('#ui/models/oneShot/generateTextOnce.ts', () => ({ generateTextOnce }))
vi.mock('#ui/models/call/timeFor.ts', () => ({ timeFor }))
vi.mock('./askStore.ts', () => ({ askStore }))

interface Question { userMessage: string, abortSignal: AbortSignal }

const scrubbed = (text: string) => text.replaceAll('Ann', '[NAME]')
/**
 * 18,000 characters, cut after spaces into three pieces of 7996, 8000 and 2004.
 */
const long = 'Ann steers. '.repeat(1500)
const chunksOf = (...texts: string[]) => texts.map((chunkText, index) => ({ chunkId: `${index}`, knowledgeStackId: 's', chunkText, metadata: { itemId: 'i' } }) as FoundChunk)
const chunks = chunksOf('Ann cooks.', long, 'Ann sleeps.')
const model = { id: 'm', providerId: 'p' }
const stored = () => askStore.mock.calls.map(([, { chunkId, scrubbedChunk }]) => [chunkId, scrubbedChunk])

beforeEach(() => {
  generateTextOnce.mockReset().mockImplementation(async ({ userMessage }: Question) => scrubbed(userMessage))
  askStore.mockReset().mockRejectedValue(new Error('The stack is gone'))
  timeFor.mockReset().mockImplementation((_, ms: number) => ms)
})

it('gives whole texts, also where they cannot be stored', async () => {
  expect((await scrubChunksPii(chunks, model)).map(({ chunkText }) => chunkText)).toEqual(chunks.map(({ chunkText }) => scrubbed(chunkText)))
  // Sorted, since the long text is done later than its neighbours.
  expect(stored().sort()).toEqual(chunks.map(({ chunkId, chunkText }) => [chunkId, scrubbed(chunkText)]))
})

it.each([
  ['fails', new Error('no answer'), 'PII scrubbing failed: no answer'],
  ['is stopped', undefined, 'Stopped'],
])('keeps the texts that are done when another one %s, and gives none', async (_, failure, message) => {
  const stopper = new AbortController()
  const last = Promise.withResolvers<string>()
  generateTextOnce.mockImplementation(({ userMessage, abortSignal }: Question) => {
    // Rejects as an aborted call would; otherwise the stopped case would wait for ever.
    abortSignal.addEventListener('abort', () => last.reject(abortSignal.reason))
    return userMessage === 'Ann cooks.' || userMessage.length > 4000 ? Promise.resolve(scrubbed(userMessage)) : last.promise
  })
  const answer = scrubChunksPii(chunks, model, stopper.signal)
  // One call for each short text and three for the long one. Its last piece and 'Ann sleeps.' both
  // hang on the same promise.
  await vi.waitFor(() => expect(generateTextOnce).toHaveBeenCalledTimes(5))
  failure ? last.reject(failure) : stopper.abort(new Error('Stopped'))
  await expect(answer).rejects.toThrow(message)
  // Of the long text a piece is missing.
  expect(stored()).toEqual([['0', '[NAME] cooks.']])
})

it.each([
  ['a provider, also long ones', 120_000, long, 4],
  ['a server of the user\'s own', 1_200_000, 'Ann cooks.', 4],
  ['such a server, which gets long ones in pairs', 1_200_000, long, 2],
])('asks for several texts at once of %s', async (_, time, text, expected) => {
  timeFor.mockReturnValue(time)
  let [now, most] = [0, 0]
  generateTextOnce.mockImplementation(async ({ userMessage }: Question) => {
    most = Math.max(most, ++now)
    // Without a pause each call would end before the next began, and most would stay 1.
    await new Promise(resolve => setTimeout(resolve, 1))
    now--
    return userMessage
  })
  await scrubChunksPii(chunksOf(text, text, text, text, text), model)
  expect(most).toBe(expected)
})
