/*
 * Serves a model list, chat and embeddings over HTTP. A chat request is first fitted into the
 * model's context, then translated into the request that `speak` understands, and the pieces that
 * come back are streamed as one JSON object per line. The last line has `done` set to true and
 * carries the token counts.
 */
import type { ServerResponse } from 'node:http'
import type { ReplyRequest } from './replies.ts'
import type { StandIn } from './standIn.ts'
import { modelIds, speak, usageOf } from './replies.ts'
import { sendJson, startStandIn } from './standIn.ts'

/**
 * The prompt is the last message of the user, even when tool messages follow it. `hasToolResult`
 * looks at the very last message only, so an older tool result does not count.
 */
export function readOllamaRequest(body: { model: string, messages: { role: string, content: string }[], tools?: { function: { name: string } }[] }): ReplyRequest {
  return {
    modelId: body.model,
    prompt: body.messages.findLast(({ role }) => role === 'user')?.content ?? '',
    hasToolResult: body.messages.at(-1)?.role === 'tool',
    toolNames: body.tools?.map(tool => tool.function.name) ?? [],
  }
}

interface ChatRequest { messages: { content: string }[], options?: { num_ctx?: number }, truncate?: boolean }

const DEFAULT_CONTEXT_SIZE = 4096
/**
 * Estimates four characters to a token, the same ratio by which the cut below turns tokens back
 * into characters.
 */
const tokensOf = (messages: ChatRequest['messages']) => messages.reduce((sum, { content }) => sum + content.length / 4, 0)

/** Cuts a conversation that is too long for the model down to its end. Returns nothing when the request forbids that. */
function fitIntoContext({ messages, options, truncate = true }: ChatRequest): ChatRequest['messages'] | undefined {
  const size = options?.num_ctx ?? DEFAULT_CONTEXT_SIZE
  if (tokensOf(messages) <= size)
    return messages
  // Only the end of the last message survives, and all earlier messages go, a system message
  // included. With `num_ctx` 10 that leaves the last 40 characters.
  const last = messages.at(-1)!
  return truncate ? [{ ...last, content: last.content.slice(-size * 4) }] : undefined
}

async function stream(body: any, response: ServerResponse): Promise<void> {
  // Has to come before the head is written, as a refusal needs status 400.
  const messages = fitIntoContext(body)
  if (!messages)
    return sendJson(response, { error: 'the input length exceeds the context length' }, 400)
  response.writeHead(200, { 'Content-Type': 'application/x-ndjson' })
  const head = { model: body.model, created_at: '2026-01-01T00:00:00Z' }
  const send = (value: object) => response.write(`${JSON.stringify(value)}\n`)
  let text = ''
  for await (const piece of speak(readOllamaRequest({ ...body, messages }))) {
    if (response.destroyed)
      return
    // Status 200 is already sent, so the error travels as a line of its own, and no line with
    // `done: true` follows.
    if (piece.type === 'error') {
      send({ error: piece.message })
      response.end()
      return
    }
    if (piece.type === 'tool-call') {
      send({ ...head, done: false, message: { role: 'assistant', content: '', tool_calls: [{ function: { name: piece.name, arguments: piece.input } }] } })
      continue
    }
    // Reasoning is collected here too, so it counts towards the tokens of the answer.
    text += piece.text
    send({ ...head, done: false, message: { role: 'assistant', content: '', [piece.type === 'text' ? 'content' : 'thinking']: piece.text } })
  }
  const { promptTokens, completionTokens } = usageOf(text)
  send({ ...head, done: true, done_reason: 'stop', total_duration: 1, prompt_eval_count: promptTokens, eval_count: completionTokens })
  response.end()
}

const details = { format: 'gguf', family: 'test', parameter_size: '1B', quantization_level: 'Q4_0', context_length: 32_768 }
/**
 * Only `m-reason` is listed as able to think.
 */
const capabilitiesOf = (name: string) => ['completion', 'tools', ...name === 'm-reason' ? ['thinking'] : []]

/** A server that speaks Ollama's protocol. */
export function startOllama({ port }: { port?: number } = {}): Promise<StandIn> {
  return startStandIn(({ path, method, body }, response) => {
    if (method === 'GET' && path === '/api/tags')
      return sendJson(response, { models: modelIds.map(name => ({ name, model: name, size: 1_000_000, modified_at: '2026-01-01T00:00:00Z', details, capabilities: capabilitiesOf(name) })) })
    if (method === 'POST' && path === '/api/chat')
      return stream(body, response)
    // The first number of the vector is the length of the input as a string, so inputs of
    // different length get different vectors.
    if (method === 'POST' && path === '/api/embed')
      return sendJson(response, { model: body.model, embeddings: [[String(body.input).length, 1, 0]], prompt_eval_count: 1 })
    sendJson(response, { error: `path ${path} not found` }, 404)
  }, port)
}
