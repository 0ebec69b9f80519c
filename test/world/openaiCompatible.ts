import type { ServerResponse } from 'node:http'
import type { ReplyPiece, ReplyRequest } from './replies.ts'
import type { StandIn } from './standIn.ts'
import { answerPictures } from './pictures.ts'
import { modelIds, speak, usageOf } from './replies.ts'
import { sendJson, startStandIn } from './standIn.ts'

interface ChatMessage { role: string, content?: string | { type: string, text?: string }[] | null }

const textOf = ({ content }: ChatMessage) => Array.isArray(content) ? content.map(({ text = '' }) => text).join('') : content ?? ''

export function readChatRequest(body: { model: string, messages?: ChatMessage[], tools?: { function: { name: string } }[] }): ReplyRequest {
  const messages = body.messages ?? []
  const lastUser = messages.findLast(({ role }) => role === 'user')
  return {
    modelId: body.model,
    prompt: lastUser ? textOf(lastUser) : '',
    hasToolResult: messages.at(-1)?.role === 'tool',
    toolNames: body.tools?.map(tool => tool.function.name) ?? [],
  }
}

function deltaOf(piece: ReplyPiece): Record<string, unknown> {
  if (piece.type === 'reasoning')
    return { reasoning_content: piece.text, reasoning: piece.text }
  if (piece.type === 'tool-call')
    return { tool_calls: [{ index: 0, id: piece.id, type: 'function', function: { name: piece.name, arguments: JSON.stringify(piece.input) } }] }
  return { content: piece.type === 'text' ? piece.text : '' }
}

async function stream(body: any, response: ServerResponse): Promise<void> {
  response.writeHead(200, { 'Content-Type': 'text/event-stream' })
  const send = (value: unknown) => response.write(`data: ${JSON.stringify(value)}\n\n`)
  const head = { id: 'chatcmpl-1', object: 'chat.completion.chunk', created: 1, model: body.model }
  let text = ''
  let finishReason = 'stop'
  for await (const piece of speak(readChatRequest(body))) {
    if (response.destroyed)
      return
    if (piece.type === 'error') {
      send({ error: { message: piece.message, type: 'server_error' } })
      response.end()
      return
    }
    if (piece.type === 'tool-call')
      finishReason = 'tool_calls'
    else
      text += piece.text
    send({ ...head, choices: [{ index: 0, delta: deltaOf(piece), finish_reason: null }] })
  }
  const { promptTokens, completionTokens } = usageOf(text)
  send({ ...head, choices: [{ index: 0, delta: {}, finish_reason: finishReason }] })
  send({ ...head, choices: [], usage: { prompt_tokens: promptTokens, completion_tokens: completionTokens, total_tokens: promptTokens + completionTokens } })
  response.end('data: [DONE]\n\n')
}

async function complete(body: any, response: ServerResponse): Promise<void> {
  const pieces: ReplyPiece[] = []
  for await (const piece of speak(readChatRequest(body)))
    pieces.push(piece)
  const failure = pieces.find(piece => piece.type === 'error')
  if (failure)
    return sendJson(response, { error: { message: failure.message, type: 'server_error' } }, 500)
  const join = (type: 'text' | 'reasoning') => pieces.map(piece => piece.type === type ? piece.text : '').join('')
  const toolCalls = pieces.filter(piece => piece.type === 'tool-call').flatMap(piece => deltaOf(piece).tool_calls as unknown[])
  const { promptTokens, completionTokens } = usageOf(join('text'))
  sendJson(response, {
    id: 'chatcmpl-1',
    object: 'chat.completion',
    created: 1,
    model: body.model,
    choices: [{
      index: 0,
      message: { role: 'assistant', content: join('text'), reasoning_content: join('reasoning') || undefined, tool_calls: toolCalls.length ? toolCalls : undefined },
      finish_reason: toolCalls.length ? 'tool_calls' : 'stop',
    }],
    usage: { prompt_tokens: promptTokens, completion_tokens: completionTokens, total_tokens: promptTokens + completionTokens },
  })
}

/** Answers a request of the chat-completions protocol, piece by piece when it asks for that. */
export const answerChatCompletion = (body: any, response: ServerResponse): Promise<void> => body.stream ? stream(body, response) : complete(body, response)

/** Texts that share words lie close together. */
export function vectorOf(text: string): number[] {
  const words = text.toLowerCase().match(/\w{4,}/g) ?? ['?']
  const places = words.map(word => [...word].reduce((sum, letter) => sum + letter.charCodeAt(0), 0) % 32)
  return Array.from({ length: 32 }, (_, place) => places.filter(other => other === place).length)
}

/** Servers for embeddings refuse more unless told otherwise. */
const TEXTS_AT_ONCE = 32

/** The context size of `m-small`, in tokens. */
const SMALL_CONTEXT = 2000
const tokensOf = ({ messages }: { messages: unknown }) => Math.ceil(JSON.stringify(messages).length / 4)

/** A provider that speaks the chat-completions protocol, with further `models` in its list. The key "wrong" is refused, "busy" must wait. */
export function startOpenAICompatible({ port, models = [] }: { port?: number, models?: string[] } = {}): Promise<StandIn> {
  return startStandIn((request, response) => {
    const { path, headers, body, method } = request
    if (headers.authorization === 'Bearer wrong')
      return sendJson(response, { error: { message: 'Incorrect API key provided', type: 'invalid_request_error' } }, 401)
    if (headers.authorization === 'Bearer busy') {
      response.setHeader('Retry-After', '1')
      return sendJson(response, { error: { message: 'Rate limit reached', type: 'rate_limit_error' } }, 429)
    }
    if (method === 'GET' && path === '/v1/models')
      return sendJson(response, { object: 'list', data: [...modelIds, 'text-embed-1', ...models].map(id => ({ id, object: 'model' })) })
    if (method === 'POST' && path === '/v1/chat/completions' && body.model === 'm-small' && tokensOf(body) > SMALL_CONTEXT)
      return sendJson(response, { error: { code: 400, message: `request (${tokensOf(body)} tokens) exceeds the available context size (${SMALL_CONTEXT} tokens)`, n_prompt_tokens: tokensOf(body), n_ctx: SMALL_CONTEXT } }, 400)
    if (method === 'POST' && path === '/v1/chat/completions')
      return answerChatCompletion(body, response)
    if (method === 'POST' && /^\/v1\/images\/(?:generations|edits)$/.test(path))
      return answerPictures(request, response)
    if (method === 'POST' && path === '/v1/embeddings' && Array.isArray(body.input) && body.input.length > TEXTS_AT_ONCE)
      return sendJson(response, { error: { message: `batch size ${body.input.length} > maximum allowed batch size ${TEXTS_AT_ONCE}`, type: 'Validation' } }, 422)
    if (method === 'POST' && path === '/v1/embeddings')
      return sendJson(response, { object: 'list', model: body.model, data: [body.input].flat().map((text: string, index: number) => ({ object: 'embedding', index, embedding: vectorOf(text) })), usage: { prompt_tokens: 1, total_tokens: 1 } })
    sendJson(response, { error: { message: `Unknown path ${path}` } }, 404)
  }, port)
}
