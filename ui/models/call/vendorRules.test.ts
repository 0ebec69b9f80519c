/*
 * Runs real model calls against small local servers that imitate the vendors, and checks how
 * requests are shaped, repeated after a refusal, and read back. A test first awaits `connect`,
 * which starts a server and builds a provider for it. The provider lies in a variable of the
 * module, where the mocked registry finds it when `useMessageStreaming` looks for a model. A test
 * then asks through `ask`, or through `start` where it needs more than text, and compares the
 * answer or the bodies collected in `server.requests`. Server and provider are shared state, so
 * the tests rely on running one after the other.
 */
import type { ModelMessage } from 'ai'
import type { Answer, StandIn } from '#test/world/standIn.ts'
import type { LanguageModelProvider } from '../providers/languageModelProvider.ts'
import type { MessageStreamingOptions } from './useMessageStreaming.ts'
import { jsonSchema, tool } from 'ai'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { startAnthropic } from '#test/world/anthropic.ts'
import { startGemini } from '#test/world/gemini.ts'
import { startOllama } from '#test/world/ollama.ts'
import { answerChatCompletion, startOpenAICompatible } from '#test/world/openaiCompatible.ts'
import { startOpenRouter } from '#test/world/openRouter.ts'
import { startEvents } from '#test/world/serverSentEvents.ts'
import { sendJson, startStandIn } from '#test/world/standIn.ts'
import { fetchOpenRouterModels } from '../discovery/openRouterModels.ts'
import { buildLanguageModelProvider } from '../providers/buildLanguageModelProvider.ts'
import { useMessageStreaming } from './useMessageStreaming.ts'

/**
 * Set by `connect` and read by the mocked registry. `vi.mock` is hoisted above this line, which
 * works because the mock reads the variable only when a model is looked up, and by then `connect`
 * has filled it.
 */
let provider: LanguageModelProvider
vi.mock('../registry/languageModelsRegistryStore.ts', () => ({
  useLanguageModelsRegistryStore: () => ({
    untilProviderMoved: async () => {},
    // Whatever the provider id asked for, the provider connected last answers. The settings go
    // through to the real `coreLanguageModel`, so the request is built by the real code.
    findCoreLanguageModel: ({ id }: { id: string }) => (settings: Record<string, unknown>) => ({ coreLanguageModel: provider.metadata.coreLanguageModel(id, settings), languageModelProvider: provider }),
  }),
}))
/** As many bytes as the picture may have. Where its pixels count, the picture consists of their number. */
vi.mock('./refusals/fitPicture.ts', async importOriginal => ({
  ...await importOriginal<object>(),
  // With `maxSide` 8000 the result is a blob with the text "8000", which a test can read back from
  // the request. Without it the picture is cut to its first `mostBytes` bytes, so its length alone
  // tells which limit was used.
  fitPicture: async (picture: Blob, { mostBytes, maxSide }: { mostBytes: number, maxSide?: number }) => maxSide ? new Blob([String(maxSide)], { type: 'image/jpeg' }) : picture.slice(0, mostBytes, 'image/jpeg'),
}))
vi.mock('../usage/insightsLanguageModelUsageStore.ts', () => ({ useInsightsLanguageModelUsageStore: () => ({ saveInsightsLanguageModelUsage: () => {} }) }))

/**
 * The function that starts each vendor's server, and the path that `connect` puts behind its
 * address. `as const` keeps the pairs as tuples, and the keys are the vendor ids that `connect`
 * accepts.
 */
const servers = {
  anthropic: [startAnthropic, '/v1'],
  googleGenerative: [startGemini, '/v1beta'],
  openRouter: [startOpenRouter, '/api/v1'],
  ollamaRemote: [startOllama, ''],
  openaiCompatible: [startOpenAICompatible, '/v1'],
} as const

let server: StandIn
// New stores for each test, so that nothing kept in one of them reaches the next test.
beforeEach(() => setActivePinia(createPinia()))
// Stops one server, the one assigned last. A test that called `connect` twice would leave its
// first server running.
afterEach(() => server.stop())

async function connect(vendorId: keyof typeof servers, modelId: string, answer?: Answer): Promise<void> {
  const [startServer, path] = servers[vendorId]
  server = await (answer ? startStandIn(answer) : startServer())
  const inferenceEndpoint = server.address + path
  // OpenRouter's models are read from the server's own list, so the entry carries what that list
  // tells about the model. For the other vendors, or for an id that is not listed, the entry is
  // just the id and a label.
  const listed = vendorId === 'openRouter' ? await fetchOpenRouterModels({ endpoint: inferenceEndpoint }) : []
  const entry = listed.find(({ id }) => id === modelId) ?? { id: modelId, label: modelId }
  provider = (await buildLanguageModelProvider({
    id: 'record',
    name: vendorId,
    providerId: vendorId,
    credentials: { apiKey: 'key' },
    extras: { inferenceEndpoint },
    models: vendorId === 'ollamaRemote' ? null : [{ ...entry, purpose: { text: true, thinking: true } }],
    logo: null,
    createdAt: '2026-01-01',
  })).unwrap()
}

/** What comes of a call: the text, or why there is none. */
async function ask(modelId: string, messages: ModelMessage[], { modelInfo, ...options }: Partial<MessageStreamingOptions> = {}): Promise<string> {
  // No reference id is given, so each question gets a generated one and shares its streaming flag
  // with no other.
  const { start, streamingMessage } = useMessageStreaming()
  // The order of the spreads matters: a test may replace the model's id or add parameters, but
  // `maxRetries: 0` comes last and stays. Tests that count requests depend on this, since a plain
  // retry would look like a corrected request.
  await start(messages, { modelInfo: { id: modelId, providerId: 'record', ...modelInfo, advancedModelParams: { maxRetries: 0 } }, ...options })
  // `start` sets a first value before it waits for anything, so there is one here in any case.
  // After the await it is the last report.
  const { error, parts } = streamingMessage.value!
  // An error hides text that came before it. Text parts are joined without a separator, so the
  // texts of two steps stand directly side by side.
  return error?.message ?? parts.flatMap(part => part.type === 'text' ? part.text : []).join('')
}

it.each([
  ['anthropic', 'claude-opus-5-6'],
  ['anthropic', 'claude-sonnet-5-6'],
  ['googleGenerative', 'gemini-2.5-flash'],
  ['googleGenerative', 'gemini-2.5-flash-lite'],
  ['googleGenerative', 'gemini-flash-lite-latest'],
  ['openRouter', 'm-reason'],
] as const)('%s\'s %s answers also when it is not to think', async (vendorId, modelId) => {
  await connect(vendorId, modelId)
  // The pattern is anchored at both ends, so a refusal, or thoughts mixed into the text, would
  // fail here as well as a missing answer.
  expect(await ask(modelId, [{ role: 'user', content: 'Hello' }], { modelInfo: { id: modelId, providerId: 'record', thinkingConfig: { thinkingEffort: 'no-thinking' } } })).toMatch(/^(?:You said: Hello|Here is the answer\.)$/)
})

/**
 * Ends with the assistant's own message. `ask` passes no `streamingNode` along with it, so the
 * parts begin empty and the result holds just what is new.
 */
const half: ModelMessage[] = [{ role: 'user', content: 'Count' }, { role: 'assistant', content: 'One, two' }]

it.each(['anthropic', 'googleGenerative'] as const)('%s is asked to go on with half a reply', async (vendorId) => {
  await connect(vendorId, 'm-ok')
  // The server repeats the last thing the user said. "Go on" stands nowhere in `half`, so the call
  // itself must have added a user message after the half reply.
  expect(await ask('m-ok', half, { doContinue: true })).toMatch(/^You said: Go on/)
})

it('goes on with Claude without the tools that it has called', async () => {
  await connect('anthropic', 'm-ok')
  const call = { toolCallId: 'a', toolName: 'look_up' }
  expect(await ask('m-ok', [
    { role: 'user', content: 'How is it?' },
    { role: 'assistant', content: [{ type: 'tool-call', ...call, input: {} }] },
    { role: 'tool', content: [{ type: 'tool-result', ...call, output: { type: 'text', value: 'Sunny' } }] },
    { role: 'assistant', content: 'Sunny.' },
    { role: 'user', content: 'And now?' },
  ])).toBe('You said: And now?')
  // The question passes no tools, yet the history has a call of `look_up`. The tool is therefore
  // still declared, while `tool_choice` keeps the model from calling it again.
  expect(server.requests.at(-1)!.body).toMatchObject({ tools: [{ name: 'look_up' }], tool_choice: { type: 'none' } })
})

it('an engine goes on with the text itself', async () => {
  await connect('ollamaRemote', 'm-ok')
  // The answer repeats "Count", the user's real message, so here no request to go on was added
  // after the half reply.
  expect(await ask('m-ok', half, { doContinue: true })).toBe('You said: Count')
})

it('a model of Ollama reads the whole of a long prompt, or as much as it can, if one allows that', async () => {
  await connect('ollamaRemote', 'm-ok')
  const long = (length: number): ModelMessage[] => [{ role: 'user', content: `Begin${'x'.repeat(length)}` }]
  // The answer repeats the prompt, so "Begin" at its front shows that the start of the 50,000
  // letters was not cut off.
  expect((await ask('m-ok', long(50_000))).slice(0, 15)).toBe('You said: Begin')
  for (const length of [200_000, 2_000_000])
    expect(await ask('m-ok', long(length))).toContain('content truncated')
  const modelInfo = { id: 'm-ok', providerId: 'record', modelParams: { truncationStrategy: 'none' } }
  expect(await ask('m-ok', long(200_000), { modelInfo })).toContain('Context Window Size')
  // A function, because the requests are to be counted after the last question. Requests without
  // options have no context size and are passed over.
  const sizes = () => server.requests.flatMap(({ body }) => body?.options ? [body.options.num_ctx] : [])
  await ask('m-ok', [{ role: 'user', content: 'Short' }])
  // Another size would load the model anew.
  expect(new Set(sizes().slice(1))).toEqual(new Set([32_768]))
})

// Either way the text must be one part. A turn that Claude merely paused counts as an error, but
// keeps its text and sources.
it.each([
  ['end_turn', 'finishedStreaming'],
  ['pause_turn', 'error'],
])('a text of Claude stays whole between its citations (%s)', async (stopReason, status) => {
  await connect('anthropic', 'm-ok', (_, response) => {
    const sendEvent = startEvents(response)
    const send = (type: string, event: object) => sendEvent({ type, ...event }, type)
    const citation = { type: 'web_search_result_location', cited_text: 'x', url: 'https://town.example', title: 'Town', encrypted_index: 'a' }
    send('message_start', { message: { id: 'm', model: 'm', role: 'assistant', content: [], usage: { input_tokens: 1, output_tokens: 0 } } })
    // Three blocks make one sentence, with the citation in the middle one, before its text.
    // `toMatchObject` compares the length of arrays, so three separate parts would fail.
    for (const [index, text] of ['It has ', '12,000 people', ', and a harbour.'].entries()) {
      send('content_block_start', { index, content_block: { type: 'text', text: '' } })
      if (index === 1)
        send('content_block_delta', { index, delta: { type: 'citations_delta', citation } })
      send('content_block_delta', { index, delta: { type: 'text_delta', text } })
      send('content_block_stop', { index })
    }
    send('message_delta', { delta: { stop_reason: stopReason }, usage: { output_tokens: 5 } })
    send('message_stop', {})
    response.end()
  })
  const { start, streamingMessage } = useMessageStreaming()
  await start([{ role: 'user', content: 'Hello' }], { modelInfo: { id: 'm-ok', providerId: 'record' } })
  expect(streamingMessage.value).toMatchObject({ status, parts: [{ text: 'It has 12,000 people, and a harbour.' }], sources: [{ url: 'https://town.example' }] })
})

it('a chat model behind a gateway may draw', async () => {
  const images = [{ type: 'image_url', image_url: { url: 'data:image/png;base64,iVBORw0KGgo=' } }]
  // The answer is one whole JSON object with a `message`, not a stream of pieces, and its pictures
  // stand beside the text in `images`.
  await connect('openaiCompatible', 'm-ok', (_, response) => sendJson(response, { id: '1', choices: [{ index: 0, message: { content: '', images } }] }))
  const { start, streamingMessage } = useMessageStreaming()
  await start([{ role: 'user', content: 'Draw' }], { modelInfo: { id: 'm-ok', providerId: 'record' } })
  expect(streamingMessage.value).toMatchObject({ status: 'finishedStreaming', files: [{ mediaType: 'image/png', base64: 'iVBORw0KGgo=' }] })
})

const sampled = { temperature: 0.5, topP: 0.9, maxOutputTokens: 100 }

it.each([
  ['stream_options', { message: { detail: [{ loc: ['body', 'stream_options'], msg: 'Extra inputs are not permitted' }] } }],
  ['top_p', { error: '`temperature` and `top_p` cannot both be specified for this model.' }],
  ['temperature', { error: '`temperature` is deprecated for this model.' }],
  ['temperature', { error: 'invalid temperature: only 1 is allowed for this model' }],
  ['max_tokens', { error: 'Unsupported parameter: \'max_tokens\' is not supported with this model. Use \'max_completion_tokens\' instead.' }],
  ['reasoning_effort', { detail: [{ loc: ['body', 'reasoning_effort'], msg: 'Input should be \'low\', \'medium\' or \'high\'' }] }],
])('does without %s where a server refuses it, and next time at once', async (field, refusal) => {
  // Refuses as long as the field is in the body at all, whatever its value.
  await connect('openaiCompatible', 'm-ok', ({ body }, response) => field in body ? sendJson(response, refusal, 422) : answerChatCompletion(body, response))
  const modelInfo = { id: 'm-ok', providerId: 'record', modelParams: sampled, thinkingConfig: { thinkingEffort: 'no-thinking' as const } }
  for (const content of ['Hello', 'Hello'])
    expect(await ask('m-ok', [{ role: 'user', content }], { modelInfo })).toBe('You said: Hello')
  // Three requests are expected: the refused one, its repetition, and the second question, which
  // is already right at the first attempt. Both questions are the same, so whole bodies can be
  // compared, and a further field lost on the way would show.
  const [{ [field]: value, ...others }, ...taken] = server.requests.map(({ body }) => body)
  // `max_tokens` is the exception: its value moves to the name that the refusal suggests, instead
  // of being dropped.
  const rest = field === 'max_tokens' ? { ...others, max_completion_tokens: value } : others
  expect(taken).toEqual([rest, rest])
})

it('sends what a server has refused only beside another field, or named by chance', async () => {
  let refusal = 'temperature and top_p cannot both be specified'
  // A refusal that begins with "Unknown" meets every request; the other one only those with both
  // fields.
  await connect('openaiCompatible', 'm-ok', ({ body }, response) => refusal.startsWith('Unknown') || (body.temperature && body.top_p) ? sendJson(response, { error: refusal }, 400) : answerChatCompletion(body, response))
  const send = (modelParams: object) => ask('m-ok', [{ role: 'user', content: 'Hello' }], { modelInfo: { id: 'm-ok', providerId: 'record', modelParams: { ...modelParams } } })
  await send(sampled)
  await send({ topP: 0.9 })
  refusal = 'Unknown tool: temperature'
  expect(await send({ temperature: 0.5 })).toBe(refusal)
  refusal = ''
  await send({ temperature: 0.5 })
  // The pair is refused and repeated without `top_p`. Alone, `top_p` is sent again, since it was
  // refused only beside `temperature`. The unknown tool then costs two requests, with and without
  // `temperature`. As leaving it out did not help, that is not remembered, and the last request
  // has 0.5 again.
  expect(server.requests.map(({ body }) => [body.temperature, body.top_p])).toEqual([[0.5, 0.9], [0.5, undefined], [undefined, 0.9], [0.5, undefined], [undefined, undefined], [0.5, undefined]])
})

it.each([
  ['reasoning_content', { message: 'property \'messages.1.assistant.reasoning_content\' is unsupported' }],
  ['extra_content', { detail: [{ type: 'extra_forbidden', loc: ['body', 'messages', 1, 'assistant', 'tool_calls', 0, 'extra_content'], msg: 'Extra inputs are not permitted' }] }],
  ['nothing', {}],
])('sends earlier thoughts, and leaves them out for a server that refuses %s', async (field, refusal) => {
  // Looks for the quoted name anywhere in the body. No request contains "nothing", so that row is
  // answered at once and shows what is sent to a server without objections.
  await connect('openaiCompatible', 'm-ok', ({ body }, response) => JSON.stringify(body).includes(`"${field}"`) ? sendJson(response, refusal, 422) : answerChatCompletion(body, response))
  const call = { toolCallId: 'a', toolName: 'look_up' }
  expect(await ask('m-ok', [
    { role: 'user', content: 'How is it?' },
    { role: 'assistant', content: [{ type: 'reasoning', text: 'I look.' }, { type: 'tool-call', ...call, input: {}, providerOptions: { google: { thoughtSignature: 'signed' } } }] },
    { role: 'tool', content: [{ type: 'tool-result', ...call, output: { type: 'text', value: 'Sunny' } }] },
    { role: 'user', content: 'And now?' },
  ])).toBe('You said: And now?')
  const sent = server.requests.map(({ body }) => body.messages[1])
  expect(sent[0]).toMatchObject({ reasoning_content: 'I look.', tool_calls: [{ id: 'a', extra_content: { google: { thought_signature: 'signed' } } }] })
  // Whichever of the two fields was refused, both are gone from the second request, while the call
  // itself stays. Where nothing is refused there is no second request.
  expect(sent.slice(1)).toEqual(field === 'nothing' ? [] : [{ role: 'assistant', content: null, tool_calls: [{ id: 'a', type: 'function', function: { name: 'look_up', arguments: '{}' } }] }])
})

it.each([
  ['OpenAI', 'Invalid schema for function \'look_up\': In context=(), object schema missing properties.', { items: {} }],
  ['LM Studio', `Invalid request: ${JSON.stringify([{ path: ['tools', 0, 'function', 'parameters', 'properties'], message: 'Required' }], null, 2)}`, {}],
])('completes the parameters of tools where a server like %s refuses them', async (_, message, addedToList) => {
  // Looks at the first tool only. The expected bodies show that all tools are completed together,
  // so that the second one needs no refusal of its own.
  await connect('openaiCompatible', 'm-ok', ({ body }, response) => body.tools[0].function.parameters.properties ? answerChatCompletion(body, response) : sendJson(response, { error: { message } }, 400))
  const bare = { type: 'object' } as const
  // A list that may also be null: its type is an array of names, and it must still be recognised
  // as a list that lacks `items`.
  const list = { type: ['array', 'null'] as ['array', 'null'] }
  await ask('m-ok', [{ role: 'user', content: 'Hello' }], { tools: { look_up: tool({ inputSchema: jsonSchema(bare) }), sort: tool({ inputSchema: jsonSchema({ ...bare, properties: { list } }) }) } })
  expect(server.requests.map(({ body }) => body.tools.map((tool: { function: { parameters: object } }) => tool.function.parameters))).toEqual([
    [bare, { ...bare, properties: { list } }],
    [{ ...bare, properties: {} }, { ...bare, properties: { list: { ...list, ...addedToList } } }],
  ])
})

it('moves the types of a tool\'s parameters into their choices for a server like Kimi', async () => {
  // Searches the schema at every depth for an object that has both `type` and `anyOf`.
  const isRefused = (part: unknown): boolean => typeof part === 'object' && part !== null && (('type' in part && 'anyOf' in part) || Object.values(part).some(isRefused))
  const message = 'when using anyOf, type should be defined in anyOf items instead of the parent schema'
  await connect('openaiCompatible', 'm-ok', ({ body }, response) => isRefused(body.tools) ? sendJson(response, { error: { message } }, 400) : answerChatCompletion(body, response))
  const [byId, byName] = [{ properties: { id: { type: 'string' as const } }, required: ['id'] }, { properties: { name: { type: 'string' as const } } }]
  const size = { type: 'integer' as const, anyOf: [{ minimum: 5 }, { type: 'null' as const }] }
  await ask('m-ok', [{ role: 'user', content: 'Hello' }], { tools: { find: tool({ inputSchema: jsonSchema({ type: 'object', anyOf: [byId, byName], properties: { size } }) }) } })
  // At the top the choices are merged into one object, and `required` goes, because `id` is needed
  // in just one of them. Inside `size`, "integer" moves to the choice with the minimum, while the
  // null choice keeps its own type.
  expect(server.requests.map(({ body }) => body.tools[0].function.parameters).slice(1)).toEqual([
    { type: 'object', properties: { ...byId.properties, ...byName.properties, size: { anyOf: [{ type: 'integer', minimum: 5 }, { type: 'null' }] } } },
  ])
})

it.each([
  ['anthropic/claude-sonnet-4.5', true],
  ['my-own-model', false],
])('shows the pictures of tools to a model behind a gateway that can see (%s)', async (modelId, isShown) => {
  await connect('openaiCompatible', modelId)
  const call = { toolCallId: 'a', toolName: 'look' }
  await ask(modelId, [
    { role: 'user', content: 'Look' },
    { role: 'assistant', content: [{ type: 'tool-call', ...call, input: {} }] },
    { role: 'tool', content: [{ type: 'tool-result', ...call, output: { type: 'content', value: [{ type: 'file', mediaType: 'image/png', data: { type: 'data', data: 'iVBORw0KGgo=' } }] } }] },
  ])
  // The body is searched as text, so it does not matter in which message the picture is placed.
  expect(JSON.stringify(server.requests.at(-1)!.body).includes('iVBORw0KGgo=')).toBe(isShown)
})

it('gives a server thoughts that wants some with each call, also in the middle of a reply', async () => {
  await connect('openaiCompatible', 'm-tool', ({ body }, response) => {
    // In the first step there is no assistant message yet, so nothing lacks thoughts. The
    // objection can arise only after the tool was called.
    const lacksThoughts = body.messages.some((message: { role: string, reasoning_content?: string }) => message.role === 'assistant' && !message.reasoning_content)
    // What has helped in the first step stays so in the next one.
    const message = !body.tools[0].function.parameters.properties
      ? 'object schema missing properties'
      : lacksThoughts && 'thinking is enabled but reasoning_content is missing in assistant tool call message at index 1'
    return message ? sendJson(response, { error: { message } }, 400) : answerChatCompletion(body, response)
  })
  const tools = { look_up: tool({ inputSchema: jsonSchema({ type: 'object' }), execute: () => 'Sunny' }) }
  expect(await ask('m-tool', [{ role: 'user', content: 'How is it?' }], { tools })).toBe('Let me look.The tool has answered.')
  // Refused for the schema, answered with a call, refused for the missing thoughts, answered:
  // four. Had the second step forgotten the completed schema, there would be more.
  expect(server.requests).toHaveLength(4)
})

it('asks a server only once that refuses to think, whatever the model has thought before', async () => {
  await connect('openaiCompatible', 'm-ok', (_, response) => sendJson(response, { error: { message: 'Unsupported parameter: \'reasoning.effort\'' } }, 400))
  expect(await ask('m-ok', [{ role: 'assistant', content: [{ type: 'reasoning', text: 'I greet.' }, { type: 'text', text: 'Hello' }] }, { role: 'user', content: 'And now?' }])).toContain('reasoning.effort')
  // The history does contain a thought, but the refusal is about the effort. Leaving the thought
  // out would not help, so no second request is made.
  expect(server.requests).toHaveLength(1)
})

/**
 * The content itself serves as the bytes of each picture, so a test can choose the size or read
 * the text back.
 */
const pictures = (count: number, content: string): ModelMessage[] => [{ role: 'user', content: Array.from({ length: count }, () => ({ type: 'image', image: btoa(content), mediaType: 'image/png' })) }]

it('sends a picture with as many pixels as the server takes', async () => {
  // One limit is used up per request; when none is left, the server answers. So 9000 is refused,
  // then 8000, and 2000 gets through.
  const limits = [': 8000 pixels', ' for many-image requests: 2000 pixels']
  await connect('openaiCompatible', 'm-ok', ({ body }, response) => {
    const limit = limits.shift()
    return limit ? sendJson(response, { error: { message: `At least one of the image dimensions exceed max allowed size${limit}` } }, 400) : answerChatCompletion(body, response)
  })
  await ask('m-ok', pictures(1, '9000'))
  expect(server.requests.map(({ body }) => atob(body.messages[0].content[0].image_url.url.split(',')[1]))).toEqual(['9000', '8000', '2000'])
})

it('sends pictures in a size that the server takes, and next time at once', async () => {
  let refusal = 'Request too large: tokens per minute (TPM)'
  // The limit is on the whole body. Seven pictures of 100,000 bytes are about 933,000 letters in
  // base64; to pass, each may have at most some 10,700 bytes.
  await connect('openaiCompatible', 'm-ok', ({ body, bytes }, response) => bytes.length > 100_000 ? void response.writeHead(413).end(refusal) : answerChatCompletion(body, response))
  const send = () => ask('m-ok', pictures(7, 'x'.repeat(100_000)))
  // This limit counts words, not bytes.
  await send()
  expect(server.requests).toHaveLength(1)
  refusal = ''
  expect(await send()).toContain('You said')
  const { length } = server.requests
  // The pictures must not shrink much further than needed: the accepted body still uses more than
  // half of what is allowed.
  expect(server.requests.at(-1)!.bytes.length).toBeGreaterThan(50_000)
  await send()
  // How many attempts the search for a size took is left open. What counts is that the next
  // question adds exactly one request.
  expect(server.requests).toHaveLength(length + 1)
})
