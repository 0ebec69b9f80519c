import type { Answer, StandIn } from '#test/world/standIn.ts'
import type { ModelPurposes } from '#ui/data/schema/modelInfo.ts'
import type { StreamingMessageUpdate } from '../call/reply/streamingMessageUpdate.ts'
import type { LanguageModelProvider } from '../providers/languageModelProvider.ts'
import type { ImageGenerationOptions } from './useImageGeneration.ts'
import { once } from 'node:events'
import { setTimeout as wait } from 'node:timers/promises'
import { createGoogle } from '@ai-sdk/google'
import { createOpenAI } from '@ai-sdk/openai'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { createTestModelProvider } from '#test/testModelProvider.ts'
import { sendJson, startStandIn } from '#test/world/standIn.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { buildImageRequestPrompt, shouldRouteToImageGeneration } from './imageRouting.ts'
import { useImageGeneration } from './useImageGeneration.ts'

/**
 * The mocked registry reads this variable at each lookup, not when the mock is set up, so a test
 * can assign its provider just before it calls `start`.
 */
let provider: LanguageModelProvider | undefined
vi.mock('../registry/languageModelsRegistryStore.ts', () => ({ useLanguageModelsRegistryStore: () => ({ untilProviderMoved: async () => {}, findLanguageModelProvider: () => provider }) }))

describe('where a prompt goes', () => {
  const both = { text: true, image: true }
  // Many rows come in near pairs that differ in one thing. "Mal mir einen Fuchs" asks for a
  // picture while "Mal sehen" and "Male names" merely begin alike, and the two openRouter rows for
  // "Draw a cat" differ in the model id alone. A looser pattern would pass the first of a pair and
  // fail the second.
  it.each<[string, string, ModelPurposes, string, boolean]>([
    ['openaiCompatible', 'any', both, 'Create a picture of a red fox', true],
    ['openaiCompatible', 'any', both, 'Draw a cat', true],
    ['openaiCompatible', 'any', both, 'Why is the sky blue?', false],
    ['openaiCompatible', 'any', both, 'Make a list of image formats', false],
    ['openaiCompatible', 'any', both, 'Write a checklist and make notes for logo design', false],
    ['openaiCompatible', 'any', both, 'I need for us a simple, flat logo', true],
    ...['Zeichne einen Fuchs', 'Mal mir einen Fuchs', 'Dessine-moi un mouton', 'Dibuja un zorro', 'Disegnami una volpe', 'Desenhe uma raposa', 'Нарисуй лису', '画一只狐狸', '請畫一隻狐狸', '雪の中のキツネを描いてください。'].map((prompt): [string, string, ModelPurposes, string, boolean] => ['openaiCompatible', 'any', both, prompt, true]),
    ...['Mal sehen, ob es regnet', 'Male names with A', 'Pintar una casa: ¿cuánto cuesta?', '画家是谁？', '描いてある絵は何ですか'].map((prompt): [string, string, ModelPurposes, string, boolean] => ['openaiCompatible', 'any', both, prompt, false]),
    ['openRouter', 'any', both, 'Draw a cat', false],
    ['openRouter', '@route/any', both, 'Draw a cat', true],
    ['openRouter', 'any', { image: true, vision: true }, 'Hello', true],
    ['azure', 'gpt-image-1', both, 'Hello', true],
    ['xai', 'grok-2-image-1212', both, 'Hello', true],
    ['xai', 'grok-4', { image: true, video: true }, 'Draw a cat', false],
    ['openai', 'gpt-5', { text: true }, 'Draw a cat', false],
  ])('%s %s %o "%s"', (descriptiveProviderId, id, purpose, prompt, isImage) => {
    expect(shouldRouteToImageGeneration({ model: { id, metadata: { purpose } }, descriptiveProviderId, prompt })).toBe(isImage)
  })

  it('takes the latest conversation along when the prompt refers to it', () => {
    // Ten messages, users at even places, with spaces around each text. The expected prompt holds
    // m4 to m9 without those spaces: the last six messages, trimmed.
    const messages = Array.from({ length: 10 }, (_, index) => ({ role: index % 2 ? 'assistant' as const : 'user' as const, text: ` m${index} ` }))
    expect(buildImageRequestPrompt('Make it red', messages)).toBe('Use this conversation context to resolve the image request:\nUser: m4\nAssistant: m5\nUser: m6\nAssistant: m7\nUser: m8\nAssistant: m9\n\nImage request: Make it red')
    for (const prompt of ['Jetzt mit grünem Hut', 'もっと明るく'])
      expect(buildImageRequestPrompt(prompt, messages)).toContain(`Assistant: m9\n\nImage request: ${prompt}`)
    // These prompts stand on their own, so they must come back unchanged even though there is a
    // conversation to add.
    for (const prompt of ['Draw a cat', 'Foxes of Japan', 'red sports car, mountain road, sunset', 'Zeichne einen Fuchs'])
      expect(buildImageRequestPrompt(prompt, messages)).toBe(prompt)
    // The line break directly before the 6000 letters shows which end is cut: the context keeps
    // its last 6000 characters, so the "User: " label at its start is lost along with the first
    // 3000 letters.
    expect(buildImageRequestPrompt('Make it red', [{ role: 'user', text: 'x'.repeat(9000) }])).toContain(`\n${'x'.repeat(6000)}\n\n`)
  })
})

describe('making pictures', () => {
  let server: StandIn
  afterEach(() => server.stop())

  // Options are spread after the default `modelInfo`, so a test that passes its own replaces the
  // default whole, with its `n` and `maxRetries`. `onGenerate` comes last, so that the updates are
  // collected whatever a test passes.
  async function make(answer: Answer, { model = 'gpt-image-1', count = 2, inferenceEndpoint, ...options }: Partial<ImageGenerationOptions> & { model?: string, count?: number, inferenceEndpoint?: string } = {}) {
    server = await startStandIn(answer)
    provider = createTestModelProvider({ vendorId: 'openai', vendor: createOpenAI({ baseURL: server.address, apiKey: 'key' }), models: { [model]: { image: true } }, extras: { inferenceEndpoint } })
    const updates: StreamingMessageUpdate[] = []
    await useImageGeneration().start('a cat', {
      modelInfo: { id: model, providerId: 'record', modelParams: { n: count }, advancedModelParams: { maxRetries: 0 } },
      ...options,
      onGenerate: update => updates.push(update),
    })
    // `start` reports failures instead of rejecting, so the last update tells the outcome in
    // either case.
    return updates.at(-1)!
  }
  const picture = { b64_json: 'iVBORw0KGgo=' }
  // Gives two pictures whatever number was asked for.
  const draw: Answer = ({ path }, response) => sendJson(response, { created: 1, data: [picture, picture], path })

  it('answers as many as asked for', async () => {
    expect(await make(draw)).toMatchObject({ status: 'finishedGenerating', files: [{ base64: picture.b64_json }, { mediaType: 'image/png' }] })
    expect(server.requests[0]!.body).toMatchObject({ n: 2, prompt: 'a cat' })
  })

  it('asks for the wanted quality, and for what the provider options hold', async () => {
    const modelInfo = { id: 'gpt-image-1', providerId: 'record', modelParams: { quality: 'low', temperature: 1 } }
    // Without `n` in this `modelInfo` one picture is wanted. The two that `draw` sends already
    // exceed that, so the loop ends after a single request.
    await make(draw, { modelInfo })
    expect(server.requests[0]!.body).toMatchObject({ quality: 'low' })
    expect(server.requests[0]!.body).not.toHaveProperty('temperature')
    // `make` overwrites `server`, and `afterEach` stops just the latest one; the first would
    // otherwise keep running.
    await server.stop()
    // These options are not nested under a provider key, so they are wrapped in one before the
    // call. The saved quality "high" then wins over the parameter "low", because saved options are
    // spread last.
    await make(draw, { modelInfo: { ...modelInfo, providerOptions: { quality: 'high', background: 'opaque' } } })
    expect(server.requests[0]!.body).toMatchObject({ quality: 'high', background: 'opaque' })
  })

  it('starts from the given pictures', async () => {
    await make(draw, { contextImageDataUrls: [`data:image/png;base64,${picture.b64_json}`] })
    expect(server.requests[0]!.path).toBe('/images/edits')
  })

  it('tells why a service made none, and asks no second time', async () => {
    server = await startStandIn((_, response) => sendJson(response, { candidates: [{ content: { parts: [{ text: 'No.' }] }, finishReason: 'IMAGE_SAFETY', finishMessage: 'Unable to show the generated image.' }] }))
    provider = createTestModelProvider({ vendorId: 'googleGenerative', vendor: createGoogle({ baseURL: server.address, apiKey: 'key' }), models: { 'gemini-3-pro-image': { image: true } } })
    const updates: StreamingMessageUpdate[] = []
    // Three wanted and three per call make one request. No `maxRetries` is given here, so this
    // also covers the fallback to no retries, which matters because a call without a picture is
    // paid for too.
    await useImageGeneration().start('a cat', { modelInfo: { id: 'gemini-3-pro-image', providerId: 'record', modelParams: { n: 3 } }, maxImagesPerCall: 3, onGenerate: update => updates.push(update) })
    expect(updates.at(-1)!.error?.message).toContain('Unable to show the generated image.')
    expect(server.requests).toHaveLength(1)
  })

  it('draws from the text alone where no pictures are taken, and says so', async () => {
    const add = vi.spyOn(useAppToast(), 'add')
    // The 404 makes the call drop its pictures and ask again with the text alone. The notice is
    // added only after that second call has succeeded.
    const update = await make((request, response) => request.path === '/images/edits' ? sendJson(response, { detail: 'Not Found' }, 404) : draw(request, response), { contextImageDataUrls: [`data:image/png;base64,${picture.b64_json}`] })
    expect(update).toMatchObject({ status: 'finishedGenerating', files: [{ base64: picture.b64_json }, {}] })
    expect(server.requests.map(({ path }) => path)).toEqual(['/images/edits', '/images/generations'])
    expect(add).toHaveBeenCalledOnce()
  })

  const single: Answer = (_, response) => sendJson(response, { created: 1, data: [picture] })
  const refuse: Answer = (_, response) => sendJson(response, { error: { message: 'Too much' } }, 400)

  it('keeps what has come when a later call fails', async () => {
    // The list of requests already holds the current one when the handler runs. Requests one and
    // two therefore bring a picture each, the third is refused, and the fourth is not made.
    const last = await make((request, response) => server.requests.length < 3 ? single(request, response) : refuse(request, response), { model: 'one-a-call', count: 4 })
    expect(last).toMatchObject({ status: 'error', error: { message: 'Too much' }, files: [{}, {}] })
    expect(server.requests.map(({ body }) => body.n)).toEqual([1, 1, 1])
  })

  it.each([
    ['lets the call under way end at a service, and asks for no further one', single, undefined, 1],
    ['is silent about a call that fails afterwards', refuse, undefined, 0],
    ['cuts the call on this machine off', single, 'http://127.0.0.1:9', 0],
  ])('when it is stopped %s', async (_, answerLate, inferenceEndpoint, lateCount) => {
    setActivePinia(createPinia())
    const stopper = new AbortController()
    const late: Promise<unknown[]>[] = []
    const last = await make(async (request, response) => {
      if (server.requests.length === 2) {
        stopper.abort()
        // For a service, the 100 ms let the stop take effect before the answer goes out. For this
        // machine, the closed connection should end the race; the ten seconds are just an upper
        // bound.
        await Promise.race([once(response, 'close'), wait(inferenceEndpoint ? 10_000 : 100)])
        return answerLate(request, response)
      }
      single(request, response)
    }, { model: 'one-a-call', count: 4, abortSignal: stopper.signal, inferenceEndpoint, takeLate: pictures => late.push(pictures) })
    expect(last).toMatchObject({ finishReason: 'aborted', files: [{}] })
    // Zero has two causes: a late call that fails resolves to an empty list, and a call on this
    // machine is not handed to `takeLate` at all.
    expect((await Promise.all(late)).flat()).toHaveLength(lateCount)
    // The server may notice a closed connection a little later than the client, hence the repeated
    // check. Two requests out of four wanted pictures show that none followed the stop.
    await vi.waitFor(() => expect([server.requests.length, server.requests[1]!.wasCutOff === true]).toEqual([2, inferenceEndpoint !== undefined]))
  })

  it('waits when its service is busy, but begins no new call once it is stopped', async () => {
    const makeOften = (onBusy?: () => void, options = {}) => make((request, response) => {
      if (server.requests.length !== 2)
        return single(request, response)
      // The stop comes 100 ms after the busy answer, well within the one second that `Retry-After`
      // asks for, so it meets a call that is waiting and not one that is running.
      setTimeout(() => onBusy?.(), 100)
      sendJson(response.setHeader('Retry-After', '1'), { error: { message: 'Rate limit reached' } }, 429)
    }, { model: 'one-a-call', count: 3, ...options })
    expect(await makeOften()).toMatchObject({ status: 'finishedGenerating', files: [{}, {}, {}] })
    await server.stop()
    const stopper = new AbortController()
    // With `takeLate` given, the stopped call is allowed to run to its end. What prevents the
    // repeated request is that `askWhenFree` gets the user's signal and not the call's own.
    expect(await makeOften(() => stopper.abort(), { abortSignal: stopper.signal, takeLate: () => {} })).toMatchObject({ finishReason: 'aborted', files: [{}] })
    // Waits past the one second of `Retry-After`; a repeat that had wrongly been kept would have
    // reached the server by then.
    await wait(1100)
    expect(server.requests).toHaveLength(2)
  })

  it('reports a refusal and an abort', async () => {
    expect(await make((_, response) => sendJson(response, { error: { message: 'Not that' } }, 400))).toMatchObject({ status: 'error', error: { message: 'Not that' } })
    await server.stop()
    // The handler does not answer, so only the signal can end this call.
    expect(await make(() => {}, { abortSignal: AbortSignal.timeout(50) })).toMatchObject({ finishReason: 'aborted' })
  })
})
