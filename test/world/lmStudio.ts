/*
 * Serves a model list and two chat endpoints over HTTP. A request to the server's own endpoint is
 * checked for unknown fields and then streamed as named events, from `chat.start` through the
 * deltas to `chat.end`. A request to the OpenAI-compatible endpoint is checked for its response
 * format and handed to the shared answer function. Both checks come before the answer begins, so
 * that a refusal can still carry status 400.
 */
import type { ServerResponse } from 'node:http'
import type { StandIn } from './standIn.ts'
import { answerChatCompletion } from './openaiCompatible.ts'
import { modelIds, speak, usageOf } from './replies.ts'
import { startEvents } from './serverSentEvents.ts'
import { sendJson, startStandIn } from './standIn.ts'

/** The server's own chat endpoint takes the whole conversation as one text, and no tools. */
async function stream(body: { model: string, input: string }, response: ServerResponse): Promise<void> {
  const sendEvent = startEvents(response)
  const send = (type: string, value: object) => sendEvent({ type, ...value }, type)
  // The last paragraph that starts with "User: " counts as the prompt: "User: a\n\nAssistant:
  // b\n\nUser: c" gives "c". Without such a paragraph the prompt is empty.
  const prompt = body.input.split('\n\n').findLast(line => line.startsWith('User: '))?.slice('User: '.length) ?? ''
  send('chat.start', { model_instance_id: body.model })
  let text = ''
  for await (const piece of speak({ modelId: body.model, prompt, hasToolResult: false, toolNames: [] })) {
    if (response.destroyed)
      return
    // An error ends the stream without `chat.end`, so a client must not wait for that event.
    if (piece.type === 'error') {
      send('error', { error: { type: 'internal_error', message: piece.message } })
      response.end()
      return
    }
    if (piece.type === 'tool-call')
      continue
    // Only the visible text is collected. Reasoning is sent as deltas but is missing from the
    // final output and from the token counts.
    if (piece.type === 'text')
      text += piece.text
    send(piece.type === 'text' ? 'message.delta' : 'reasoning.delta', { content: piece.text })
  }
  const { promptTokens, completionTokens } = usageOf(text)
  send('chat.end', { model: body.model, output: [{ type: 'message', content: text }], stats: { input_tokens: promptTokens, output_tokens: completionTokens } })
  response.end()
}

const KNOWN_FIELDS = ['model', 'input', 'system_prompt', 'integrations', 'stream', 'temperature', 'top_p', 'top_k', 'min_p', 'repeat_penalty', 'max_output_tokens', 'reasoning', 'context_length', 'store', 'previous_response_id']

/** What the server says to an answer in a form that it does not know. */
export function refusalOfForm(form = 'text'): string | undefined {
  // A request without a format counts as "text", while "json_object", for example, is refused.
  return ['json_schema', 'text'].includes(form) ? undefined : '\'response_format.type\' must be \'json_schema\' or \'text\''
}

/** An LM Studio server with its own chat endpoint and the OpenAI-compatible one beside it. */
export function startLmStudio({ port }: { port?: number } = {}): Promise<StandIn> {
  return startStandIn(({ path, method, body }, response) => {
    if (method === 'GET' && path === '/api/v1/models')
      return sendJson(response, { models: modelIds.map(key => ({ key, display_name: `Model ${key}`, loaded_instances: [] })) })
    if (method === 'POST' && path === '/api/v1/chat') {
      // One unknown field is enough for a refusal: a body with `tools` gets "Unrecognized key(s)
      // in object: tools".
      const unknown = Object.keys(body).filter(field => !KNOWN_FIELDS.includes(field))
      return unknown.length > 0 ? sendJson(response, { error: { message: `Unrecognized key(s) in object: ${unknown.join(', ')}` } }, 400) : stream(body, response)
    }
    if (method === 'POST' && path === '/v1/chat/completions') {
      const error = refusalOfForm(body.response_format?.type)
      return error ? sendJson(response, { error }, 400) : answerChatCompletion(body, response)
    }
    sendJson(response, { error: { message: `Unexpected endpoint ${path}` } }, 404)
  }, port)
}
