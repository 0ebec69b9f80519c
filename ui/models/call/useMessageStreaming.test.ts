/*
 * Drives useMessageStreaming from the request to its last report against local HTTP servers, while
 * the model registry and the usage store are replaced by mocks. connect starts a server and puts a
 * provider for it into a shared variable, which the mocked registry reads at the time of a lookup;
 * run then sends one message and collects the updates in order. A provider must therefore be set
 * before run is called. Many tests write the raw answer of the server themselves and then look at
 * the last update: its status, its parts and its error.
 */
import type { Answer, StandIn } from '#test/world/standIn.ts'
import type { LocalEngines, ModelServer } from '../discovery/localEngines.ts'
import type { LanguageModelProvider } from '../providers/languageModelProvider.ts'
import type { StreamingMessageUpdate } from './reply/streamingMessageUpdate.ts'
import type { MessageStreamingOptions } from './useMessageStreaming.ts'
import { setTimeout as wait } from 'node:timers/promises'
import { createGoogle } from '@ai-sdk/google'
import { createOpenAI } from '@ai-sdk/openai'
import { createOpenAICompatible } from '@ai-sdk/openai-compatible'
import { createOpenRouter } from '@openrouter/ai-sdk-provider'
import { tool } from 'ai'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { z } from 'zod'
import { createTestModelProvider } from '#test/testModelProvider.ts'
import { startOpenAICompatible } from '#test/world/openaiCompatible.ts'
import { sendJson, startStandIn } from '#test/world/standIn.ts'
import { getWaitingMessage, setWaitingMessage } from '#ui/core/conversations/waitingMessages.ts'
import { finishOpenWork } from '#ui/core/page/onBeforeQuit.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { createVendorFetch } from '../providers/vendorFetch.ts'
import { useMessageStreaming } from './useMessageStreaming.ts'
import { useOneOffMessageStreaming } from './useOneOffMessageStreaming.ts'

/**
 * Shared between the tests and the mocked registry. Vitest moves vi.mock above the imports, so the
 * factory may not read this variable while it runs; it is read inside findCoreLanguageModel, when
 * a test has already set it. Undefined stands for a provider that is gone.
 */
let provider: LanguageModelProvider | undefined
vi.mock('../registry/languageModelsRegistryStore.ts', () => ({
  useLanguageModelsRegistryStore: () => ({
    untilProviderMoved: async () => {},
    findCoreLanguageModel: ({ id }: { id: string }) => () => ({ coreLanguageModel: provider?.metadata.coreLanguageModel(id), languageModelProvider: provider }),
  }),
}))
/**
 * Created with vi.hoisted so that it exists before the moved vi.mock calls. Tests that read its
 * calls clear it first, because other runs book their usage here too.
 */
const saveInsightsLanguageModelUsage = vi.hoisted(() => vi.fn())
vi.mock('../usage/insightsLanguageModelUsageStore.ts', () => ({
  useInsightsLanguageModelUsageStore: () => ({ saveInsightsLanguageModelUsage }),
}))

/**
 * Models with this setting take the way through a reply in one piece, whose last status is
 * 'finishedGenerating' and not 'finishedStreaming'.
 */
const WHOLE = { streaming: false }
let server: StandIn

beforeEach(() => {
  setActivePinia(createPinia())
})
afterEach(() => server?.stop())

/**
 * The server has to listen before the vendor is made, as its address becomes part of the base URL.
 * The vendor gets the program's own createVendorFetch, so that answers pass through the same code
 * as outside of tests. An apiKey of undefined falls back to 'key'.
 */
async function connect(starting: Promise<StandIn>, apiKey = 'key', createVendor: (settings: { name: string, baseURL: string, apiKey: string, fetch: typeof fetch }) => { languageModel: (modelId: string) => unknown } = createOpenAICompatible) {
  server = await starting
  const vendor = createVendor({ name: 'openai', baseURL: `${server.address}/v1`, apiKey, fetch: createVendorFetch() })
  provider = createTestModelProvider({ vendor, models: { 'm-ok': {}, 'm-tool': {}, 'm-slow': {}, 'm-ok-whole': WHOLE, 'm-error': WHOLE } })
}

/**
 * Sends 'Hello' and returns the updates that were reported. Retries are off unless a test asks for
 * them, so a failing answer is not requested again. The caller's onGenerate is taken out of the
 * options and called behind the recorder; left among them, it would replace the recorder and the
 * list would stay empty.
 */
async function run(modelId: string, { onGenerate, maxRetries = 0, ...options }: Partial<MessageStreamingOptions> & { maxRetries?: number } = {}) {
  const updates: StreamingMessageUpdate[] = []
  const { start, isStreamingMessage } = useMessageStreaming('run')
  const running = start([{ role: 'user', content: 'Hello' }], {
    modelInfo: { id: modelId, providerId: 'record', advancedModelParams: { maxRetries } },
    onGenerate(update) {
      updates.push(update)
      onGenerate?.(update)
    },
    ...options,
  })
  // The state must be set as soon as start returns, before anything is awaited. Afterwards a
  // second useMessageStreaming with the same key is asked, which shows that the state belongs to
  // the key and is cleared after errors and aborts too.
  expect(isStreamingMessage.value).toBe(true)
  await running
  expect(useMessageStreaming('run').isStreamingMessage.value).toBe(false)
  return updates
}

describe('answers that are none', () => {
  const stream = (text: string): Answer => (_, response) => response.writeHead(200, { 'Content-Type': 'text/event-stream' }).end(text)
  // One event with the word 'Half' and without a finish reason. Alone it is a reply that broke
  // off; the tests add to it what makes it whole.
  const begun = `data: ${JSON.stringify({ id: '1', choices: [{ index: 0, delta: { content: 'Half' } }] })}\n\n`

  it.each<[string, Answer, RegExp]>([
    ['a web page with an error', (_, response) => response.writeHead(404, { 'Content-Type': 'text/html' }).end('<!doctype html><p>Nothing here'), /web page/],
    ['the page of a network that blocks the provider', (_, response) => response.writeHead(403, { 'Content-Type': 'text/html' }).end('<html>Blocked'), /your network blocks/],
    ['a web page instead of a stream', (_, response) => response.writeHead(200, { 'Content-Type': 'text/html' }).end('<!doctype html><p>Welcome'), /web page/],
    ['an error with the status of a success', (_, response) => sendJson(response, { error: 'Unexpected endpoint (POST /chat)' }), /Unexpected endpoint/],
    ['a reason in an unusual form', (_, response) => sendJson(response, { detail: 'No such model' }, 400), /No such model/],
    ['a refusal as an event of a stream', (_, response) => response.writeHead(400, { 'Content-Type': 'text/event-stream' }).end('data: {"error": {"message": "Content blocked"}}\n\ndata: [DONE]\n\n'), /^Content blocked$/],
    ['a busy provider, without waiting for it', (_, response) => sendJson(response.setHeader('Retry-After', '40'), { error: { message: 'Slow down' } }, 429), /Slow down.*40 s/],
    ['a refused key in a list', (_, response) => sendJson(response, [{ error: { code: 400, message: 'API key not valid' } }], 400), /API key not valid.*settings/],
    ['errors in a list', (_, response) => sendJson(response, { errors: [{ message: 'No such model' }] }, 400), /No such model/],
    ['reasons in a list', (_, response) => sendJson(response, { detail: [{ loc: ['body', 'messages'], msg: 'Field required' }, { msg: 'No key' }] }, 422), /messages: Field required; No key/],
    ['a model that was retired', (_, response) => sendJson(response, { error: { type: 'not_found_error', message: 'model: m-old' } }, 404), /model: m-old. The provider does not offer this model any more/],
    ['a web page of a gateway', (_, response) => response.writeHead(503, { 'Content-Type': 'text/html' }).end('<html>Sorry'), /not available.*503/],
    ['an error in the middle of the stream', stream(`${begun}data: {"error":"CUDA out of memory"}\n\n`), /CUDA out of memory/],
    ['a provider that is overloaded in the middle of the stream', stream(`${begun}data: {"error":{"message":"Overloaded","code":502}}\n\n`), /Overloaded.*Try again/],
    ['an error among the pieces of a reply', stream(`${begun}data: {"object":"error","message":"The GPU has hung","code":500}\n\ndata: [DONE]\n\n`), /The GPU has hung/],
    ['half a line of JSON', stream(`${begun}data: {"id":"1","cho\n\n`), /cannot be read/],
    ['a stream without its end mark', stream(begun), /broke off/],
    ['a server that gives up', stream(`${begun}data: {"id":"1","choices":[{"index":0,"delta":{},"finish_reason":"abort"}]}\n\ndata: [DONE]\n\n`), /broke off/],
  ])('reports %s as an error', async (_, answer, message) => {
    await connect(startStandIn(answer))
    // One retry is allowed, so the row with a Retry-After of 40 also checks that such a long pause
    // is reported and not waited out.
    const updates = await run('m-ok', { maxRetries: 1 })
    expect(updates.at(-1)).toMatchObject({ status: 'error', finishReason: 'error', error: { message: expect.stringMatching(message) } })
    // Both 'finishedGenerating' and 'finishedStreaming' begin with this word. Neither may come
    // before the error, or half a reply would have been announced as a whole one.
    expect(updates.filter(({ status }) => status.startsWith('finished'))).toEqual([])
  })

  it('passes over a piece that it does not know', async () => {
    const finished = `data: ${JSON.stringify({ id: '1', choices: [{ index: 0, delta: {}, finish_reason: 'stop' }] })}\n\n`
    // The first event has no choices, and the one behind the finish has null in their place. Both
    // must pass without an error and without adding to the text.
    await connect(startStandIn(stream(`data: {"type":"status","message":"Searching"}\n\n${begun}${finished}data: {"id":"1","choices":null}\n\ndata: [DONE]\n\n`)))
    expect((await run('m-ok')).at(-1)).toMatchObject({ status: 'finishedStreaming', parts: [{ text: 'Half' }] })
  })

  it.each([
    ['', 'data: [DONE]\n\n'],
    ['and no blank line behind its last word', 'data: [DONE]'],
  ])('takes a reply for whole whose server never says why it ended %s', async (_, lastWord) => {
    // The mark [DONE] is enough to count as an end, and the missing reason becomes 'stop'. In the
    // second row the blank line that closes an event is missing too, so what is left at the end of
    // the stream has to be read as well.
    await connect(startStandIn(stream(begun + lastWord)))
    expect((await run('m-ok')).at(-1)).toMatchObject({ status: 'finishedStreaming', finishReason: 'stop', parts: [{ text: 'Half' }] })
  })

  it('waits for the next piece where the server names a reason with each', async () => {
    // The first '}]}' closes the choice, so the reason lands beside the delta:
    // {"index":0,"delta":{"content":"Half"},"finish_reason":"stop"}.
    const piece = begun.replace('}]}', ',"finish_reason":"stop"}]}')
    await connect(startStandIn(async (_, response) => {
      response.writeHead(200, { 'Content-Type': 'text/event-stream' }).write(`: wait\n\n${piece}`)
      // The pauses are there to catch a reader that ends the reply some time after the first
      // reason. It would report 'Half', while the three pieces make 'HalfHalfHalf'.
      await wait(2200)
      response.write(piece)
      await wait(2200)
      response.end(piece)
    }))
    expect((await run('m-ok')).at(-1)).toMatchObject({ status: 'finishedStreaming', parts: [{ text: 'HalfHalfHalf' }] })
  })

  // The last item of a row is sent behind the fourth piece. A reason that comes along with words
  // is no proof of the end when the connection breaks, so the second row is an error; a closing
  // event with an empty delta is one, so the third row is finished. The four words are kept either
  // way.
  it.each([
    ['error', begun, ''],
    ['error', begun.replace('}]}', ',"finish_reason":"stop"}]}'), ''],
    ['finishedStreaming', begun, `data: ${JSON.stringify({ id: '1', choices: [{ index: 0, delta: {}, finish_reason: 'stop' }] })}\n\n`],
  ])('keeps every word when the server hangs up rudely (%s): %#', async (status, piece, end) => {
    await connect(startStandIn(async (_, response) => {
      response.writeHead(200, { 'Content-Type': 'text/event-stream' })
      // Each write is awaited until its callback, so that the pieces are handed over before
      // destroy cuts the connection without a proper end.
      for (const sent of [piece, piece, piece, piece + end])
        await new Promise(resolve => response.write(sent, resolve))
      response.destroy()
    }))
    expect((await run('m-ok')).at(-1)).toMatchObject({ status, parts: [{ text: 'HalfHalfHalfHalf' }] })
  })

  it('takes no half reply for a whole one from an adapter that does not notice', async () => {
    // The answer is the same as in the row 'a stream without its end mark', but it is read by the
    // adapter of OpenRouter. The missing end has to be found without the adapter's help.
    await connect(startStandIn(stream(begun)), 'key', createOpenRouter)
    expect((await run('m-ok')).at(-1)).toMatchObject({ status: 'error', error: { message: expect.stringMatching(/broke off/) } })
  })

  // The key decides which refusal the server sends. The error must also carry a reason as a fixed
  // word, so that code need not search the message for it.
  it.each([
    ['wrong', /Incorrect API key provided.*settings/, 'refused'],
    ['busy', /Rate limit reached.*again in 1 s/, 'busy'],
  ])('says what to do about the key "%s"', async (apiKey, message, reason) => {
    await connect(startOpenAICompatible(), apiKey)
    expect((await run('m-ok', { maxRetries: 1 })).at(-1)?.error).toMatchObject({ message: expect.stringMatching(message), reason })
  })

  it('says that a server cannot be reached', async () => {
    await connect(startOpenAICompatible())
    // Starting the server and then stopping it leaves the provider with a valid address at which
    // nobody listens.
    await server.stop()
    expect((await run('m-ok')).at(-1)?.error?.message).toMatch(/cannot be reached/)
    await connect(startOpenAICompatible())
  })

  it('says what a locked provider lacks', async () => {
    // The undefined key would become 'key' by connect's default, but this function passes on the
    // name and the base URL alone. The adapter is therefore made without a key.
    await connect(startOpenAICompatible(), undefined, ({ name, baseURL }) => createOpenRouter({ name, baseURL } as never))
    expect((await run('m-ok')).at(-1)?.error?.message).toMatch(/Unlock the workspace/)
  })

  it('says that the model\'s provider is gone', async () => {
    // The mocked registry now finds neither a model nor a provider. The run must end with an error
    // update and not with a rejected promise, which would fail the test at the await in run.
    provider = undefined
    expect((await run('m-ok')).at(-1)).toMatchObject({ status: 'error', error: { message: expect.stringMatching(/provider not found/) } })
  })
})

describe('a model that does not stream', () => {
  it.each([
    ['m-ok-whole', ['started', 'finishedGenerating']],
    ['m-error', ['started', 'error']],
  ])('frees the split after %s', async (modelId, statuses) => {
    await connect(startOpenAICompatible())
    const updates = await run(modelId)
    // The comparison is exact: one update at the start and one at the end. That the split is free
    // again is checked by run itself.
    expect(updates.map(({ status }) => status)).toEqual(statuses)
  })

  it('frees the split after an abort, without a report', async () => {
    await connect(startStandIn(() => {}))
    const canceller = new AbortController()
    // The server does not answer, so the request is still open when the abort comes 20 ms after
    // the report of the start. An abortSignal ends the run without a last update, unlike the
    // stopSignal in the tests below.
    const updates = await run('m-ok-whole', { abortSignal: canceller.signal, onGenerate: () => setTimeout(() => canceller.abort(), 20) })
    expect(updates.map(({ status }) => status)).toEqual(['started'])
  })
})

it('can be stopped while it still asks what the model is able to do', async () => {
  server = await startStandIn(() => {})
  provider = createTestModelProvider({ vendorId: 'anthropic', address: server.address, extras: { inferenceEndpoint: server.address }, models: { thinker: { thinking: true } } })
  const { start, streamingMessage } = useMessageStreaming()
  const begin = performance.now()
  // Nothing is ever answered here, so the stop after 50 ms has to end the wait for what the model
  // can do. A stop is reported as a finished reply with the reason 'aborted'; the limit of two
  // seconds leaves room for slow machines.
  await start([{ role: 'user', content: 'Hello' }], { modelInfo: { id: 'thinker', providerId: 'record' }, stopSignal: AbortSignal.timeout(50) })
  expect(streamingMessage.value).toMatchObject({ status: 'finishedStreaming', finishReason: 'aborted' })
  expect(performance.now() - begin).toBeLessThan(2000)
})

it('keeps a large picture that came before the user stopped', async () => {
  // The 1,000,000 bytes become 1,333,336 characters of base64, so the event is far larger than one
  // piece of network data and has to be put together first.
  const picture = Buffer.alloc(1_000_000, 7).toString('base64')
  const piece = { candidates: [{ content: { parts: [{ inlineData: { mimeType: 'image/png', data: picture } }] } }] }
  // The answer is written but not ended. The reply can therefore end through the stop alone, which
  // comes with the first update that has files.
  await connect(startStandIn((_, response) => response.writeHead(200, { 'Content-Type': 'text/event-stream' }).write(`data: ${JSON.stringify(piece)}\n\n`)), 'key', createGoogle as never)
  const stopper = new AbortController()
  const updates = await run('m-ok', { stopSignal: stopper.signal, onGenerate: ({ files }) => files && stopper.abort() })
  expect(updates.at(-1)).toMatchObject({ finishReason: 'aborted', files: [{ base64: picture }] })
})

describe('a continued reply', () => {
  it('goes on in its last text and leaves the stored parts alone', async () => {
    await connect(startOpenAICompatible())
    const stored = { type: 'text' as const, text: 'Before. ' }
    // The new text goes on in the last stored one, so 'Before. ' and 'You said: Hello' become a
    // single part and not two.
    const updates = await run('m-ok', { doContinue: true, extras: { streamingNode: { id: 'node', content: [stored] } } })
    expect(updates.at(-1)?.parts).toEqual([{ type: 'text', text: 'Before. You said: Hello' }])
    // The part that was passed in belongs to the caller and must not grow with the reply. Adding
    // to it in place would change the stored message as well.
    expect(stored.text).toBe('Before. ')
    expect(getWaitingMessage('node').key).toBe('waitingMessage.streaming')
  })
})

describe('tools', () => {
  // The async wrapper turns an error that execute throws at once into a rejected promise.
  const toolOf = (execute: () => unknown) => tool({ inputSchema: z.object({ query: z.string() }), execute: async () => execute() })

  it('are followed by the answer although the provider asks for a pause, which is not the model\'s time', async () => {
    const call = { id: 'a', type: 'function', function: { name: 'look_up', arguments: '{"query":"sun"}' } }
    const messages: (string | undefined)[] = []
    // Three requests are expected: the first is answered with a tool call, the second brings the
    // tool's result and is refused with a pause of two seconds, and the third repeats it and gets
    // the answer. The waiting message is noted at the arrival of each.
    await connect(startStandIn(({ body }, response) => {
      messages.push(getWaitingMessage('node').key)
      if (messages.length === 2)
        return sendJson(response.setHeader('Retry-After', '2'), { error: { message: 'Rate limit reached' } }, 429)
      sendJson(response, { id: '1', choices: [{ index: 0, message: body.messages.at(-1).role === 'tool' ? { content: 'It is sunny.' } : { content: null, tool_calls: [call] } }] })
    }))
    // Set before the run to show that it is cleared when the model gets its turn: the server sees
    // undefined from the first request on.
    setWaitingMessage('node', 'waitingMessage.startingTools')
    const running = run('m-ok', { isPatient: true, extras: { streamingNode: { id: 'node' } }, tools: { look_up: toolOf(() => 'text') } })
    await vi.waitFor(() => expect(getWaitingMessage('node').key).toBe('waitingMessage.busy'))
    const end = (await running).at(-1)!
    expect(end.parts.at(-1)).toEqual({ type: 'text', text: 'It is sunny.' })
    // The run lasts at least two seconds because of the pause, so a time below 1.9 s proves that
    // the pause was not counted.
    expect(end.timing!.totalTimeInSec).toBeLessThan(1.9)
    expect(messages).toEqual([undefined, undefined, undefined])
  })

  it('tells the model and the reader when a tool fails', async () => {
    await connect(startOpenAICompatible())
    const updates = await run('m-tool', { tools: { look_up: toolOf(() => {
      throw new Error('No network')
    }) } })
    // Index 1 is the tool call, since this model writes a text before it. The error's message has
    // to reach both sides: this part for the reader, and the last message of the next request for
    // the model.
    expect(updates.at(-1)?.parts[1]).toMatchObject({ toolName: 'look_up', output: { type: 'error-text', value: 'No network' } })
    expect(JSON.stringify(server.requests.at(-1)!.body.messages.at(-1))).toContain('No network')
  })

  // The provider runs this search itself, and the item arrives as done in both rows. A status
  // other than a failure, here 'searching', must not be taken for an error, so its output stays an
  // empty record.
  it.each([
    ['searching', {}],
    ['failed', { type: 'error-text', value: '{"status":"failed"}' }],
  ])('of the provider have failed only where it says so (%s)', async (status, output) => {
    const send = (type: string, event: object) => `data: ${JSON.stringify({ type, output_index: 0, ...event })}\n\n`
    const item = { type: 'web_search_call', id: 'ws_1', status, action: { type: 'search', query: 'sun' } }
    const events = send('response.output_item.added', { item }) + send('response.output_item.done', { item }) + send('response.completed', { response: { usage: { input_tokens: 1, output_tokens: 1 } } })
    await connect(startStandIn((_, response) => response.writeHead(200, { 'Content-Type': 'text/event-stream' }).end(events)), 'key', createOpenAI)
    expect((await run('m-ok')).at(-1)?.parts).toEqual([expect.objectContaining({ toolName: 'web_search', output })])
  })

  it('keeps a record as the input of a call that the model wrote wrongly', async () => {
    const pieceOf = (delta: object, reason: string | null = null) => `data: ${JSON.stringify({ id: '1', choices: [{ index: 0, delta, finish_reason: reason }] })}\n\n`
    // The arguments are no valid JSON. The input becomes {}, so that code which reads its fields
    // still finds a record, and the output tells of the error.
    const call = { index: 0, id: 'a', type: 'function', function: { name: 'look_up', arguments: '{"query": sun' } }
    await connect(startStandIn((_, response) => response.writeHead(200, { 'Content-Type': 'text/event-stream' }).end(pieceOf({ tool_calls: [call] }) + pieceOf({}, 'tool_calls'))))
    // The server would send the same broken call to every request, so the run is limited to one
    // step.
    const updates = await run('m-ok', { tools: { look_up: toolOf(() => 'text') }, stepLimit: 1 })
    expect(updates.at(-1)?.parts).toMatchObject([{ toolName: 'look_up', input: {}, output: { type: 'error-text' } }])
  })

  it('get numbers that a model writes as texts, and nothing for what it leaves empty', async () => {
    // What becomes of a value depends on the schema below: "7" stays a text because query is one,
    // "5" becomes the number 5 because count is an integer, and the null for the optional order is
    // dropped. Without these changes the input would not fit the schema.
    const call = { id: 'a', type: 'function', function: { name: 'look_up', arguments: '{"query":"7","count":"5","order":null}' } }
    await connect(startStandIn(({ body }, response) => {
      const message = body.messages.at(-1).role === 'tool' ? { content: 'Done.' } : { content: null, tool_calls: [call] }
      sendJson(response, { id: '1', choices: [{ index: 0, message }] })
    }))
    const execute = vi.fn(async () => 'text')
    const inputSchema = z.object({ query: z.string(), count: z.int().optional(), order: z.enum(['new', 'old']).optional() })
    await run('m-ok', { tools: { look_up: tool({ inputSchema, execute }) } })
    expect(execute).toHaveBeenCalledExactlyOnceWith({ query: '7', count: 5 }, expect.anything())
  })

  it('are called for a server that answers in one piece though asked to stream', async () => {
    const call = { id: 'a', type: 'function', function: { name: 'look_up', arguments: '{"query":"sun"}' } }
    // The model is asked to stream, but both answers are plain JSON. The tool call in the first
    // must still be carried out, which the second request shows by ending with a message of the
    // role 'tool'.
    await connect(startStandIn(({ body }, response) => sendJson(response, { id: '1', choices: [{ index: 0, message: body.messages.at(-1).role === 'tool' ? { content: 'It is sunny.' } : { content: null, tool_calls: [call] } }] })))
    expect((await run('m-ok', { tools: { look_up: toolOf(() => 'text') } })).at(-1)).toMatchObject({ status: 'finishedStreaming', parts: [{ toolName: 'look_up', output: 'text' }, { text: 'It is sunny.' }] })
  })

  it('shows no trace of the program\'s own tools', async () => {
    await connect(startOpenAICompatible())
    const updates = await run('m-tool', { tools: { __VORN_attachments_read: toolOf(() => 'text') } })
    // The model's two texts remain, without the part that stands between them for an ordinary
    // tool.
    expect(updates.at(-1)?.parts.map(({ type }) => type)).toEqual(['text', 'text'])
  })

  it('lets a model answer that calls a tool which it had before', async () => {
    const pieceOf = (delta: object, reason: string | null = null) => `data: ${JSON.stringify({ id: '1', choices: [{ index: 0, delta, finish_reason: reason }] })}\n\n`
    const call = { index: 0, id: 'a', type: 'function', function: { name: 'look_up', arguments: '{}' } }
    await connect(startStandIn(({ body }, response) => response.writeHead(200, { 'Content-Type': 'text/event-stream' }).end(body.messages.at(-1).role === 'tool'
      ? pieceOf({ content: 'It is sunny.' }) + pieceOf({}, 'stop')
      : pieceOf({ tool_calls: [call] }) + pieceOf({}, 'tool_calls'))))
    // No tools are passed to this run, yet the model calls one. The call must get some result, as
    // the server gives its text only when the last message comes from a tool; otherwise it would
    // ask for the same call again.
    expect((await run('m-ok')).at(-1)).toMatchObject({ finishReason: 'stop', parts: [{ toolName: 'look_up' }, { text: 'It is sunny.' }] })
  })

  it('cost what they cost, also when a later step fails', async () => {
    const call = { id: 'a', type: 'function', function: { name: 'look_up', arguments: '{"query":"sun"}' } }
    await connect(startStandIn(({ body }, response) => body.messages.at(-1).role === 'tool'
      ? sendJson(response, { error: { message: 'Gone' } }, 500)
      : sendJson(response, { id: '1', model: 'm', choices: [{ index: 0, message: { role: 'assistant', tool_calls: [call] }, finish_reason: 'tool_calls' }], usage: { prompt_tokens: 11, completion_tokens: 2 } })))
    saveInsightsLanguageModelUsage.mockClear()
    expect((await run('m-ok-whole', { tools: { look_up: toolOf(() => 'text') } })).at(-1)).toMatchObject({ status: 'error' })
    // The first step used 11 and 2 tokens before the second failed with status 500. Its usage must
    // be booked once, although the run as a whole ends in an error.
    expect(saveInsightsLanguageModelUsage.mock.calls).toMatchObject([[{ promptTokens: 11, completionTokens: 2 }]])
  })

  it('are booked with the request that called them, also when the page goes while they run', async () => {
    await connect(startOpenAICompatible())
    saveInsightsLanguageModelUsage.mockClear()
    const booked: number[] = []
    // finishOpenWork is called while the tool runs, between the two requests. By then the first
    // request must be booked.
    await run('m-tool', { tools: { look_up: toolOf(async () => {
      await finishOpenWork()
      booked.push(saveInsightsLanguageModelUsage.mock.calls.length)
    }) } })
    // One booking during the tool and two at the end: the first request is not booked a second
    // time when the run is over.
    expect([...booked, saveInsightsLanguageModelUsage.mock.calls.length]).toEqual([1, 2])
  })

  it('asks no more than the step limit allows', async () => {
    await connect(startOpenAICompatible())
    await run('m-tool', { tools: { look_up: toolOf(() => 'text') }, stepLimit: 1 })
    // The model asks for a tool, and its result would need a second request. With a limit of one
    // step that request is not sent.
    expect(server.requests).toHaveLength(1)
  })
})

describe('an engine of this machine', () => {
  // The id is a path that says little to a reader. The messages below have to show the label
  // 'Tiny' in its place, also where the server's own words contain the id.
  const id = 'hub/models--acme--tiny/m-ok.gguf'
  const loadFailure = { error: { code: 500, message: `model name=${id} failed to load` } }
  // Runs one request against a local engine and returns the last update. Without an answer the
  // server is started for its address and stopped again, so that the connection fails. The
  // provider made by connect is replaced by one with a label, and the fields of engine override
  // the defaults, which describe an engine that runs and has nothing to wait for.
  const chat = async (answer: Answer | undefined, engine: Partial<ModelServer>) => {
    await connect(startStandIn(answer ?? (() => {})))
    provider = createTestModelProvider({ address: server.address, models: { [id]: {} }, metadata: { label: 'Tiny' } })
    if (!answer)
      await server.stop()
    const findModelServer = async () => ({ name: 'LLaMA.cpp', section: 'studio3.settings.navigation.localEngines', untilSettled: async () => false, isRunning: async () => true, ...engine })
    onTestFinished(openRoomForTest({ answers: { localEngines: () => ({ findModelServer }) as unknown as LocalEngines } }))
    return (await run(id, { maxRetries: 1 })).at(-1)!
  }

  // The last value says whether the engine claims to run. It alone separates the second row from
  // the third, where the connection fails in the same way but the advice differs.
  it.each<[string, RegExp, Answer | undefined, boolean]>([
    ['refuses a request', /^Tiny takes no pictures$/, (_, response) => sendJson(response, { error: { message: `${id} takes no pictures` } }, 400), true],
    ['is stopped', /^LLaMA.cpp is not running. Start it in the settings under "Local Engines"/, undefined, false],
    ['runs, but cannot be reached', /cannot be reached/, undefined, true],
    ['cannot load a model', /^LLaMA.cpp could not load Tiny\./, (_, response) => sendJson(response, loadFailure, 500), true],
    ['lacks a model', /^LLaMA.cpp does not have Tiny any more/, (_, response) => sendJson(response, { error: { code: 400, message: `model '${id}' not found` } }, 400), true],
  ])('says what to do when it %s', async (_, message, answer, isRunning) => {
    expect((await chat(answer, { isRunning: async () => isRunning })).error?.message).toMatch(message)
    // One retry would be allowed, but untilSettled answers false here, so the request is not
    // repeated.
    expect(server.requests.length).toBeLessThan(2)
  })

  it('may have parameters for all of its models', async () => {
    // The answer may fail, as the test looks at the body of the request alone.
    await chat((_, response) => sendJson(response, loadFailure, 500), { modelParams: () => ({ temperature: 0.5, max_tokens: 9 }) })
    expect(server.requests[0]!.body).toMatchObject({ temperature: 0.5, max_tokens: 9 })
  })

  it('is waited for while it starts', async () => {
    const events: string[] = []
    const answer: Answer = (_, response) => {
      events.push('asked')
      sendJson(response, loadFailure, 500)
    }
    const untilSettled = async () => {
      await new Promise(resolve => setTimeout(resolve, 50))
      // push returns the new length, so this is true. That answer leads to a second attempt after
      // the failure to load, where the default of false leads to none.
      return events.push('started') > 0
    }
    await chat(answer, { untilSettled })
    // The second attempt waits as well, since another server may answer it.
    expect(events).toEqual(['started', 'asked', 'started', 'asked'])
  })
})

describe('a one-off message', () => {
  const request = { messages: [{ role: 'user' as const, content: 'Hi' }], modelInfo: { id: 'm-ok', providerId: 'record' } }

  it('answers the text', async () => {
    await connect(startOpenAICompatible())
    const { streamOneOffMessage } = useOneOffMessageStreaming({})
    const chunks: string[] = []
    expect(await streamOneOffMessage({ ...request, onChunk: delta => chunks.push(delta) })).toMatchObject({ isOk: true, value: { message: 'You said: Hi' } })
    expect(chunks.join('')).toBe('You said: Hi')
    // A signal that is aborted from the beginning gives an error result and no exception.
    expect(await streamOneOffMessage({ ...request, abortSignal: AbortSignal.abort() })).toMatchObject({ isErr: true })
  })

  // Providers name the token limit differently, and the first three rows must lead to the same
  // message.
  it.each([
    ['length', /token limit/],
    ['model_length', /token limit/],
    ['model_context_window_exceeded', /token limit/],
    ['content_filter', /withheld the rest/],
  ])('takes no half answer for a whole one, unless it may (%s)', async (reason, message) => {
    await connect(startStandIn((_, response) => response.writeHead(200, { 'Content-Type': 'text/event-stream' }).end(`data: ${JSON.stringify({ id: '1', choices: [{ index: 0, delta: { content: 'Half' }, finish_reason: reason }] })}\n\ndata: [DONE]\n\n`)))
    const { streamOneOffMessage } = useOneOffMessageStreaming({})
    expect(await streamOneOffMessage(request)).toMatchObject({ isErr: true, error: { message: expect.stringMatching(message) } })
    // With takesPart the same cut-off answer counts as a success, and the caller gets 'Half'
    // without an error.
    expect(await streamOneOffMessage({ ...request, takesPart: true })).toMatchObject({ value: { message: 'Half' } })
  })
})
