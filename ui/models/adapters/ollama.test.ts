import type { LanguageModelV4CallOptions, LanguageModelV4StreamPart } from '@ai-sdk/provider'
import { embedMany, generateImage } from 'ai'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { startOllama } from '#test/world/ollama.ts'
import { sendJson, startStandIn } from '#test/world/standIn.ts'
import { messageOfOllamaError } from './ollamaErrors.ts'
import { openAICompatibleBasesOf } from './ollamaImageModel.ts'
import { createOllamaProvider } from './ollamaProvider.ts'

const tools: LanguageModelV4CallOptions['tools'] = [{ type: 'function', name: 'find', inputSchema: { type: 'object' } }]
let server: Awaited<ReturnType<typeof startStandIn>> | undefined
afterEach(async () => {
  await server?.stop()
  server = undefined
})

/** What comes of an answer that arrives in these pieces. */
async function read(pieces: string[], options: Partial<LanguageModelV4CallOptions> = { tools }) {
  const head = { model: 'm', created_at: '2026-01-01T00:00:00Z' }
  const lines = [...pieces.map(content => ({ ...head, done: false, message: { role: 'assistant', content } })), { ...head, done: true, eval_count: 1, total_duration: 1 }]
  const body = lines.map(line => JSON.stringify(line)).join('\n')
  const model = createOllamaProvider({ fetch: async () => new Response(body) })('m')
  const { stream } = await model.doStream({ prompt: [{ role: 'user', content: [{ type: 'text', text: 'x' }] }], ...options })
  const parts: LanguageModelV4StreamPart[] = await Array.fromAsync(stream)
  return {
    texts: parts.flatMap(part => part.type === 'text-delta' ? [part.delta] : []),
    calls: parts.flatMap(part => part.type === 'tool-call' ? [[part.toolName, JSON.parse(part.input)]] : []),
    reason: parts.flatMap(part => part.type === 'finish' ? [part.finishReason.unified] : [])[0],
  }
}

describe('tool calls that a model writes into its text', () => {
  const block = `<function_calls><invoke name="find"><parameter name="count">42</parameter><parameter name="code" string="true">007</parameter>
    <parameter name='list'>[1, 2]</parameter><parameter name="tag">&lt;a&gt; &amp;lt; b</parameter><parameter>nameless</parameter></invoke><invoke name="unknown"></invoke></function_calls>`
  const input = { count: 42, code: '007', list: [1, 2], tag: '<a> &lt; b' }

  it.each<[string, string[], object]>([
    ['a block in pieces, with text behind it', [' \n', '<func', ...block.slice(5).match(/[\s\S]{1,40}/g)!.slice(0, -1), `${block.slice(5).match(/[\s\S]{1,40}/g)!.at(-1)}Done.`, ' Bye'], { texts: ['Done.', ' Bye'], calls: [['find', input]], reason: 'tool-calls' }],
    ['a block that never ends', [block.slice(0, block.indexOf('<invoke name="unknown"'))], { texts: [], calls: [['find', input]], reason: 'tool-calls' }],
    ['a block without a known tool', ['<function_calls><invoke name="unknown"></invoke></function_calls>'], { texts: ['<function_calls><invoke name="unknown"></invoke></function_calls>'], calls: [], reason: 'stop' }],
    ['a list of JSON objects', ['[{"name": "fi', 'nd", "parameters": {"a": 1}}]'], { texts: [], calls: [['find', { a: 1 }]], reason: 'tool-calls' }],
    ['JSON with a key too many', ['{"name": "find", "parameters": {}, "x": 1}'], { texts: ['{"name": "find", "parameters": {}, "x": 1}'], calls: [], reason: 'stop' }],
    ['a misspelt tag', ['<func', 'tion_cabs>'], { texts: ['<function_cabs>'], calls: [], reason: 'stop' }],
    ['ordinary text that begins like a list', ['[1] ', 'See there'], { texts: ['[1] ', 'See there'], calls: [], reason: 'stop' }],
  ])('%s', async (_, pieces, expected) => {
    expect(await read(pieces)).toEqual(expected)
  })
})

it('asks for less context where the machine has no memory for more, and remembers that', async () => {
  const sizes: (number | undefined)[] = []
  server = await startStandIn(({ path, body }, response) => {
    if (path !== '/chat')
      return sendJson(response, {})
    sizes.push(body.options.num_ctx)
    const isTooLarge = body.options.num_ctx > 8192
    sendJson(response, isTooLarge ? { error: 'model requires more system memory than is available' } : { model: 'm', created_at: 'now', done: true, message: { role: 'assistant', content: 'Yes' } }, isTooLarge ? 500 : 200)
  })
  const model = createOllamaProvider({ baseURL: server.address })('m')
  const ask = (text: string) => model.doGenerate({ prompt: [{ role: 'user', content: [{ type: 'text', text }] }] })
  await ask('x'.repeat(100_000))
  await ask('x'.repeat(200_000))
  expect(sizes).toEqual([65_536, 32_768, 16_384, 8192, 8192])
})

describe('the context of a model', () => {
  afterEach(() => vi.unstubAllGlobals())

  /** A server that loads a model anew for every other size. Answers all that it has loaded. */
  async function startLoading(ownSize: number) {
    const loaded = new Map<string, number>()
    const loads: [string, number][] = []
    server = await startStandIn(({ path, body }, response) => {
      if (path === '/ps')
        return sendJson(response, { models: [...loaded].map(([name, context_length]) => ({ name, context_length })) })
      const name = `${body.model}:latest`
      const size = body.options?.num_ctx ?? ownSize
      if (loaded.get(name) !== size)
        loads.push([body.model, size])
      loaded.set(name, size)
      sendJson(response, { model: 'm', created_at: 'now', done: true, message: { role: 'assistant', content: 'Yes' } })
    })
    return loads
  }
  const ask = (modelId: string, length: number) => createOllamaProvider({ baseURL: server!.address })(modelId).doGenerate({ prompt: [{ role: 'user', content: [{ type: 'text', text: 'x'.repeat(length) }] }] })

  it('is what the server takes by itself, as long as that is enough', async () => {
    const loads = await startLoading(32_768)
    for (const length of [20, 20_000, 50_000, 200_000, 20])
      await ask('grows', length)
    await ask('long-at-once', 20_000)
    expect(loads).toEqual([['grows', 32_768], ['grows', 131_072], ['long-at-once', 32_768]])
  })

  it('is right at once on an ordinary machine', async () => {
    vi.stubGlobal('desktopApi', { get: async () => ({ data: { gpuInfo: { gpus: [{ vram: 8 * 1024 ** 3 }] } } }) })
    const loads = await startLoading(4096)
    await ask('long-at-once', 20_000)
    expect(loads).toEqual([['long-at-once', 16_384]])
  })

  it('never shrinks when two chats ask at once', async () => {
    const loads = await startLoading(4096)
    await ask('m', 20)
    await Promise.all([ask('m', 50_000), ask('m', 20_000)])
    await ask('m', 20_000)
    expect(loads.at(-1)).toEqual(['m', 32_768])
  })
})

it('takes what comes with the end mark, and a lost connection for a reply without one', async () => {
  const line = (message: object, done: boolean) => new TextEncoder().encode(`${JSON.stringify({ model: 'm', created_at: 'now', done, message: { role: 'assistant', content: '', ...message } })}\n`)
  const answer = async (start: (controller: ReadableStreamDefaultController) => void, pull?: (controller: ReadableStreamDefaultController) => void) => {
    const model = createOllamaProvider({ fetch: async () => new Response(new ReadableStream({ start, pull })) })('m')
    return (await Array.fromAsync((await model.doStream({ prompt: [] })).stream))
  }
  expect(await answer((controller) => {
    controller.enqueue(line({ content: 'The' }, false))
    controller.enqueue(line({ content: ' end', tool_calls: [{ function: { name: 'find', arguments: {} } }] }, true))
    controller.close()
  })).toMatchObject([{}, {}, { delta: 'The' }, { delta: ' end' }, { type: 'text-end' }, { type: 'tool-call', toolName: 'find' }, {}, { type: 'finish', finishReason: { unified: 'tool-calls' } }])
  await expect(answer(controller => controller.enqueue(line({ content: 'The' }, false)), controller => controller.error(new TypeError('terminated')))).rejects.toThrow('The connection was lost')
})

it('sends the conversation, pictures and parameters in the server\'s words', async () => {
  const requests: any[] = []
  const fetch: typeof globalThis.fetch = async (_, init) => {
    requests.push(JSON.parse(init!.body as string))
    return new Response('')
  }
  await createOllamaProvider({ fetch })('m', { numCtx: 4096, think: false }).doStream({
    temperature: 0.5,
    tools,
    toolChoice: { type: 'tool', toolName: 'find' },
    prompt: [
      { role: 'user', content: [{ type: 'text', text: 'a' }, { type: 'file', mediaType: 'image/png', data: { type: 'data', data: new Uint8Array([1, 2]) } }, { type: 'text', text: 'b' }] },
      { role: 'assistant', content: [{ type: 'reasoning', text: 'hm' }, { type: 'tool-call', toolCallId: '1', toolName: 'find', input: { a: 1 } }] },
      { role: 'tool', content: [{ type: 'tool-result', toolCallId: '1', toolName: 'find', output: { type: 'json', value: { b: 2 } } }] },
    ],
  })
  expect(requests[0]).toEqual({
    model: 'm',
    stream: true,
    truncate: false,
    think: false,
    options: { num_ctx: 4096, temperature: 0.5 },
    tools: [{ type: 'function', function: { name: 'find', parameters: { type: 'object' } } }],
    tool_choice: { type: 'function', function: { name: 'find' } },
    messages: [
      { role: 'user', content: 'a\n\nb', images: ['AQI='] },
      { role: 'assistant', content: '', thinking: 'hm', tool_calls: [{ id: '1', type: 'function', function: { name: 'find', arguments: { a: 1 } } }] },
      { role: 'tool', content: '{"b":2}', tool_call_id: '1', tool_name: 'find' },
    ],
  })
})

it.each([
  [{ error: 'registry.ollama.ai/library/gemma:2b does not support tools' }, 'gemma:2b does not support tools.'],
  [{ error: ' does not support tools' }, 'This model does not support tools.'],
  [{ error: 'Proxy error', details: 'refused' }, 'Proxy error: refused'],
  [{ error: { message: 'gone', type: 'x' } }, 'gone'],
])('words the error %o', (body, message) => {
  expect(messageOfOllamaError(body)).toBe(message)
})

it('embeds value by value, without the missing ones', async () => {
  server = await startOllama()
  const model = createOllamaProvider({ baseURL: `${server.address}/api/` }).embedding('m')
  expect((await embedMany({ model, values: ['a', 'bbb'] })).embeddings).toEqual([[1, 1, 0], [3, 1, 0]])
  const { embeddings } = await model.doEmbed({ values: ['a', undefined as never, 'bb'] })
  expect(embeddings.map(([length]) => length)).toEqual([1, 2])
  expect(server.requests).toHaveLength(4)
})

it.each([
  ['http://h/api', 'http://h/v1/', 'http://h/api/v1/'],
  ['http://h/x/v1/', 'http://h/x/v1/', 'http://h/x/v1/api/v1/'],
  ['http://h', 'http://h/v1/', 'http://h/api/v1/'],
])('looks for the image endpoints of %s', (baseURL, primary, fallback) => {
  expect(openAICompatibleBasesOf(baseURL)).toEqual({ primary, fallback })
})

it('makes a picture where the server has the endpoint', async () => {
  server = await startStandIn(({ path, headers }, response) => path === '/api/v1/images/generations' && headers.authorization === 'Bearer t'
    ? sendJson(response, { created: 1, data: [{ b64_json: 'iVBORw0KGgo=' }] })
    : sendJson(response, { error: 'not found' }, 404))
  const model = createOllamaProvider({ baseURL: `${server.address}/api`, headers: { Authorization: 'Bearer t' } }).imageModel('m')
  expect((await generateImage({ model, prompt: 'a cat' })).image.base64).toBe('iVBORw0KGgo=')
})
