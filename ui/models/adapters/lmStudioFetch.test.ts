/*
 * Checks the fetch wrapper that sends chats to LM Studio's native endpoint or to the
 * OpenAI-compatible one, and turns native event streams into compatible chunks. connect builds the
 * wrapper around a fake fetch that records each request, so nothing goes over the network. Tests
 * post through it, then look at what was sent or at the response. event writes native events, and
 * chunksOf takes the translated stream apart.
 */
import { describe, expect, it } from 'vitest'
import { createLmStudioChatFetch } from './lmStudioFetch.ts'

interface Sent { url: string, body?: any }

/** A server at `/api/v1` whose models have display names; `answer` is what its own chat endpoint says. */
function connect(answer: string, { status = 200 } = {}) {
  const sent: Sent[] = []
  const ask = createLmStudioChatFetch({
    async fetchFn(input, init) {
      const url = String(input)
      // Recorded before answering, so that failed requests are listed too. The body stays
      // undefined when there is none.
      sent.push({ url, body: init?.body && JSON.parse(init.body as string) })
      // The second display name differs from the first only in case and spacing, yet 'Big Model'
      // must still lead to big-7b.
      if (url.endsWith('/models'))
        return Response.json({ models: [{ key: 'big-7b', display_name: 'Big Model' }, { key: 'other', display_name: 'big  model' }] })
      // The given answer and status apply to the native chat endpoint alone; any other path except
      // the model list says 'compatible', which shows where a request ended.
      return url.endsWith('/api/v1/chat') ? new Response(answer, { status }) : new Response('compatible')
    },
    // The converters are reduced to marks: a body with native has gone through the first, and a
    // finish_reason of length comes from the second.
    convertOpenAICompatibleChatRequestToLmStudioRequest: body => ({ native: body.model }),
    convertLmStudioNativeChatResponseToOpenAICompatibleResponse: ({ responseBody, fallbackModelId }) => ({ model: fallbackModelId, choices: [{ finish_reason: 'length' }], usage: responseBody.stats }),
  })
  // A new host for each connection, so that nothing remembered by address can pass from one test
  // to another.
  const host = `http://${crypto.randomUUID()}/api/v1`
  const post = (body: object, path = '/chat/completions') => ask(host + path, { method: 'POST', body: JSON.stringify(body) })
  return { sent, post, host }
}

/**
 * Lines end in CRLF and a blank line closes the event, so the reader under test has to cope with
 * both.
 */
const event = (type: string, payload: object) => `event: ${type}\r\ndata: ${JSON.stringify(payload)}\r\n\r\n`

async function chunksOf(response: Response) {
  const lines = (await response.text()).trim().split('\n\n').map(line => line.slice('data: '.length))
  // end counts the [DONE] marks, so a doubled or missing one shows. chunks drops only the last
  // line, which must be that mark, because it is not JSON.
  return { end: lines.filter(line => line === '[DONE]').length, last: lines.at(-1), deltas: lines.filter(line => line !== '[DONE]').map(line => JSON.parse(line).choices[0].delta), chunks: lines.slice(0, -1).map(line => JSON.parse(line)) }
}

describe('chat requests to LM Studio', () => {
  // Each body is posted with the model 'Big Model'. The compatible endpoint also gets the key
  // big-7b in its place, while the other fields stay as they were.
  it.each([
    ['plain chat goes to the native endpoint under the model\'s own key', { messages: [{ role: 'user', content: 'x' }] }, '/api/v1/chat', { native: 'big-7b' }],
    ['tools need the compatible endpoint', { tools: [{}] }, '/v1/chat/completions', { model: 'big-7b', tools: [{}] }],
    ['pictures too', { messages: [{ content: [{ type: 'image_url' }] }] }, '/v1/chat/completions', { model: 'big-7b', messages: [{ content: [{ type: 'image_url' }] }] }],
    ['and what the native one would refuse', { stop: 'x' }, '/v1/chat/completions', { model: 'big-7b', stop: 'x' }],
    ['as it does a high temperature', { temperature: 1.2 }, '/v1/chat/completions', { model: 'big-7b', temperature: 1.2 }],
  ])('%s', async (_, body, path, sentBody) => {
    const { post, sent } = connect('{}')
    await post({ model: 'Big Model', ...body })
    expect(new URL(sent.at(-1)!.url).pathname).toBe(path)
    // The last request is the chat; the model list was asked for before it.
    expect(sent.at(-1)!.body).toEqual(sentBody)
  })

  it('leaves other requests alone and asks for the model list once', async () => {
    const { post, sent } = connect('{}')
    await post({ input: 'x' }, '/embeddings')
    await post({ model: 'a' })
    await post({ model: 'b' })
    // Embeddings go through without a look at the models. The first chat fetches the list and the
    // second uses it again.
    expect(sent.map(({ url }) => url.split('/').at(-1))).toEqual(['embeddings', 'models', 'chat', 'chat'])
  })

  it('passes a refusal on as it came', async () => {
    // Although a stream was asked for, an error must not be read as events: status and text arrive
    // unchanged.
    const response = await connect('no memory', { status: 500 }).post({ model: 'a', stream: true })
    expect([response.status, await response.text()]).toEqual([500, 'no memory'])
  })

  it('falls back to the compatible endpoint of a server that has no other', async () => {
    const { post, sent } = connect('', { status: 404 })
    expect(await (await post({ model: 'a', stream: true })).text()).toBe('compatible')
    // The second attempt carries the compatible body again, not the converted one that met the
    // 404.
    expect(sent.at(-1)!.body).toEqual({ model: 'a', stream: true })
  })

  it('translates the events of a stream', async () => {
    // The first tool sends arguments without a start, so its call must be opened from them, as
    // index 0. The second is opened by its start and gets index 1. Arguments given as an object
    // are written as JSON, and a string is kept as it is. The line that is not JSON and the empty
    // message yield no chunk.
    const { post } = connect([
      event('chat.start', { model_instance_id: 'big-7b:2' }),
      event('reasoning.delta', { content: 'hm' }),
      event('tool_call.arguments', { tool: 'find', arguments: { a: 1 } }),
      event('tool_call.start', { tool: 'read' }),
      event('tool_call.arguments', { arguments: '{}' }),
      'data: not json\r\n\r\n',
      event('message.delta', { content: '' }),
      event('message.delta', { content: 'Hi' }),
      event('chat.end', { stats: { total_tokens: 3 } }),
    ].join(''))
    const { deltas, chunks, end, last } = await chunksOf(await post({ model: 'a', stream: true }))
    // Only the first delta names the role. chat.start gives no delta of its own, and chat.end
    // gives the empty one.
    expect(deltas).toEqual([
      { role: 'assistant', reasoning: 'hm' },
      { tool_calls: [{ index: 0, id: 'call_0', type: 'function', function: { name: 'find', arguments: '' } }] },
      { tool_calls: [{ index: 0, function: { arguments: '{"a":1}' } }] },
      { tool_calls: [{ index: 1, id: 'call_1', type: 'function', function: { name: 'read', arguments: '' } }] },
      { tool_calls: [{ index: 1, function: { arguments: '{}' } }] },
      { content: 'Hi' },
      {},
    ])
    // The model is the instance named by chat.start, not the requested 'a'; finish_reason and
    // usage come from the converted chat.end.
    expect(chunks.at(-1)).toMatchObject({ model: 'big-7b:2', choices: [{ finish_reason: 'length' }], usage: { total_tokens: 3 } })
    expect([end, last]).toEqual([1, '[DONE]'])
  })

  it('ends a stream that breaks off with one end mark', async () => {
    // trimEnd removes the blank line that would close the event, so its text arrives only if the
    // remainder is still read when the stream ends. No chat.end follows, yet there must be exactly
    // one end mark.
    const { post } = connect(event('message.delta', { content: 'Half' }).trimEnd())
    expect(await chunksOf(await post({ model: 'a', stream: true }))).toMatchObject({ end: 1, deltas: [{ content: 'Half' }] })
  })
})
