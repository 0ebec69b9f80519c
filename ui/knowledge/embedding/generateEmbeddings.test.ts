/*
 * Runs `generateEmbeddings` and `embedQuery` with a faked registry and engine lookup, so that
 * refusals, waits and restarts can be played through without a service. `doEmbed` answers for
 * ordinary providers, while the llama.cpp path goes through `fetch`, which the last test stubs.
 * Learned batch limits live in module state and outlast a test, hence a model id of its own in
 * each.
 */
import type { EmbeddingModelV4, EmbeddingModelV4CallOptions } from '@ai-sdk/provider'
import { APICallError } from '@ai-sdk/provider'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { embedQuery } from './embedQuery.ts'
import { generateEmbeddings } from './generateEmbeddings.ts'

const doEmbed = vi.hoisted(() => vi.fn())
vi.mock('#ui/models/registry/languageModelsRegistryStore.ts', () => ({
  useLanguageModelsRegistryStore: () => ({
    ensureInferenceProvidersReady: async () => {},
    // With room for 2048 texts a call, `embedMany` does not split a batch itself: each `doEmbed`
    // call is one batch of `embedInBatches`.
    findLanguageModelProvider: ({ providerId }: { providerId: string }) => ({ metadata: { providerId, extras: { inferenceEndpoint: 'http://engine.test' }, coreInferenceProvider: () => ({ embeddingModel: (modelId: string): EmbeddingModelV4 => ({ specificationVersion: 'v4', provider: 'p', modelId, maxEmbeddingsPerCall: 2048, supportsParallelCalls: true, doEmbed }) }) } }),
  }),
}))

const untilSettled = vi.hoisted(() => vi.fn(async (_failure?: unknown) => false))
vi.mock('#ui/models/discovery/localEngines.ts', () => ({ localEngines: () => ({ findModelServer: async () => ({ untilSettled }) }) }))

const refusal = (message: string, statusCode: number, responseBody?: string) => new APICallError({ message, statusCode, responseBody, url: '', requestBodyValues: {} })
/**
 * The vector is just the length of the text, prefix included, so a result shows which text it
 * belongs to: "cat" gives [3].
 */
const answer = async ({ values }: EmbeddingModelV4CallOptions) => ({ embeddings: values.map(value => [value.length]), warnings: [] })
beforeEach(() => {
  setActivePinia(createPinia())
  // The reset also discards one-time refusals that an earlier test left unused.
  doEmbed.mockReset().mockImplementation(answer)
})

/**
 * Lengths run from 1 to `count`, so that a lost or swapped vector shows.
 */
const textsOf = (count: number) => Array.from({ length: count }, (_, index) => 'x'.repeat(index + 1))

it('sends fewer texts at once to a service that refuses so many, and remembers it', async () => {
  doEmbed.mockImplementation(async (options: EmbeddingModelV4CallOptions) => {
    if (options.values.length > 10)
      throw refusal('batch size 64 > maximum allowed batch size 10', 413)
    return answer(options)
  })
  const embedAll = () => generateEmbeddings(textsOf(20), { id: 'small', providerId: 'p' })
  expect(await embedAll()).toEqual(textsOf(20).map(({ length }) => [length]))
  // The first round was refused with 20 texts and went on with ceil(20 / 2) = 10. Counted from
  // here, the second sends two batches of 10 and no refused one.
  doEmbed.mockClear()
  await embedAll()
  expect(doEmbed).toHaveBeenCalledTimes(2)
})

it('waits while documents are more than a service takes in a minute, but not for one that takes no more today', async () => {
  const model = { id: 'busy', providerId: 'p' }
  const refuse = (details: string) => doEmbed.mockRejectedValueOnce(refusal('You exceeded your current quota.', 429, details))
  // Five refusals are one more than there are patient retry delays: waiting for a busy service
  // must not use up the attempts.
  for (let tries = 0; tries < 5; tries++)
    refuse('{"error":{"code":"insufficient_quota","message":"See error-code#token-limit","details":[{"retryDelay":"0.1s"}]}}')
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const onBusy = vi.fn()
  const embedded = generateEmbeddings(['cat'], model, { onBusy })
  await vi.waitFor(async () => {
    await vi.advanceTimersByTimeAsync(1000)
    expect(doEmbed).toHaveBeenCalledTimes(6)
  })
  vi.useRealTimers()
  expect(await embedded).toEqual([[3]])
  expect(onBusy).toHaveBeenCalledTimes(5)
  refuse('{"quotaId":"EmbedContentRequestsPerDayPerProject"}')
  await expect(generateEmbeddings(['cat'], model)).rejects.toThrow('quota')
  // Six requests came before; the daily quota adds a single one, without a retry.
  expect(doEmbed).toHaveBeenCalledTimes(7)
})

it('asks again when the computer has slept while a service was answering', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  // The first limit has already run out when it is made, with the clock an hour further on, which
  // is far more than the limit plus `SLEPT_MS`. The repeated request gets a real limit.
  const limit = vi.spyOn(AbortSignal, 'timeout').mockImplementationOnce(() => {
    vi.setSystemTime(Date.now() + 60 * 60_000)
    return AbortSignal.abort()
  })
  onTestFinished(() => {
    limit.mockRestore()
    vi.useRealTimers()
  })
  expect(await generateEmbeddings(['cat'], { id: 'asleep', providerId: 'p' })).toEqual([[3]])
})

it('asks with less of a text that is too long for the model, and tells questions from documents', async () => {
  const model = { id: 'nomic-embed-text', providerId: 'p' }
  doEmbed.mockImplementation(async (options: EmbeddingModelV4CallOptions) => {
    const { length } = options.values[0]!
    // The question has 3626 characters, 3640 with its prefix, and meets "EOF". Two quarters of 906
    // make 1827 with prefix, still too long; two of 453 make 921, which is answered.
    if (length > 1000)
      throw refusal(length > 2000 ? 'do embedding request: Post "http://127.0.0.1:1/embedding": EOF' : 'the input length exceeds the context length', 400)
    return answer(options)
  })
  await embedQuery(`${'a long mail '.repeat(300)}When does the ferry leave?`, model, { hasMarkedTexts: true })
  expect(doEmbed.mock.lastCall![0].values).toEqual([expect.stringMatching(/^search_query: a long.*When does the ferry leave\?$/s)])
  await generateEmbeddings(['At nine.'], model, { hasMarkedTexts: true })
  expect(doEmbed.mock.lastCall![0].values).toEqual(['search_document: At nine.'])
})

it('asks the next server where the engine is restarted meanwhile, and names a model that it has no more', async () => {
  const model = { id: '/home/me/models/nomic-embed-text.gguf', providerId: 'llamacpp' }
  const ask = vi.fn().mockRejectedValueOnce(new TypeError('fetch failed')).mockResolvedValueOnce(Response.json({ data: [{ embedding: [3] }] }))
  vi.stubGlobal('fetch', ask)
  onTestFinished(() => void vi.unstubAllGlobals())
  untilSettled.mockResolvedValueOnce(false).mockResolvedValueOnce(true)
  expect(await generateEmbeddings(['cat'], model)).toEqual([[3]])
  // The answer must hold both the model's id and "not found" to count as a missing model;
  // otherwise it becomes a plain server error.
  ask.mockResolvedValueOnce(Response.json({ error: { message: `model '${model.id}' not found` } }, { status: 400 }))
  // No slash may stand around the name: the message shows the prettified model, not its path.
  await expect(generateEmbeddings(['cat'], model)).rejects.toThrow(/^LLaMA.cpp does not have [^/]*nomic[^/]* any more/i)
  // By the cause the engine knows, in any language, that it has to look for the model's file again.
  expect(untilSettled).toHaveBeenLastCalledWith(expect.objectContaining({ cause: expect.stringContaining('not found') }))
})
