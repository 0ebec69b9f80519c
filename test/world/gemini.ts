/*
 * Answers in the manner of Gemini's API: a list of models, streamed replies, and videos made by an
 * interaction. For a reply, the request is reduced to the common ReplyRequest, and each piece that
 * speak yields is sent at once as an event of its own. Requests that a model would refuse are
 * turned away before the stream starts. A video takes two requests, as the interaction returns
 * only an address on this server, from which the clip is then fetched.
 */
import type { ServerResponse } from 'node:http'
import type { ReplyPiece, ReplyRequest } from './replies.ts'
import type { StandIn } from './standIn.ts'
import { setTimeout as wait } from 'node:timers/promises'
import { clip } from './mediaFiles.ts'
import { modelIds, speak, usageOf } from './replies.ts'
import { startEvents } from './serverSentEvents.ts'
import { sendJson, startStandIn } from './standIn.ts'

interface Content { role?: string, parts: { text?: string, functionResponse?: object }[] }

export function readGenerateRequest(modelId: string, body: { contents: Content[], tools?: { functionDeclarations?: { name: string }[] }[] | { functionDeclarations?: { name: string }[] } }): ReplyRequest {
  // Only the last user turn counts. After a tool call it may hold just function responses, which
  // leaves the prompt empty.
  const parts = body.contents.findLast(({ role }) => role === 'user')?.parts ?? []
  return {
    modelId,
    prompt: parts.map(({ text = '' }) => text).join(''),
    hasToolResult: parts.some(({ functionResponse }) => functionResponse),
    toolNames: [body.tools ?? []].flat().flatMap(({ functionDeclarations = [] }) => functionDeclarations.map(({ name }) => name)),
  }
}

/**
 * Reasoning and text differ only in the thought mark. A tool call arrives complete in one part,
 * with its arguments as an object and not as JSON text.
 */
function partOf(piece: Exclude<ReplyPiece, { type: 'error' }>): object {
  if (piece.type === 'tool-call')
    return { functionCall: { name: piece.name, args: piece.input }, thoughtSignature: 'sealed' }
  return piece.type === 'reasoning' ? { text: piece.text, thought: true } : { text: piece.text }
}

async function answer(modelId: string, body: any, response: ServerResponse): Promise<void> {
  const send = startEvents(response)
  let text = ''
  for await (const piece of speak(readGenerateRequest(modelId, body))) {
    if (response.destroyed)
      return
    // The stream has begun, so the failure is sent as an event within it, and the closing event
    // with finishReason and usage is left out.
    if (piece.type === 'error') {
      send({ error: { code: 500, message: piece.message, status: 'INTERNAL' } })
      response.end()
      return
    }
    // Reasoning counts towards the usage as well, tool calls do not.
    if (piece.type !== 'tool-call')
      text += piece.text
    send({ candidates: [{ content: { role: 'model', parts: [partOf(piece)] } }] })
  }
  const { promptTokens, completionTokens } = usageOf(text)
  // The closing event has an empty text, so a client that joins the parts gets nothing extra from
  // it. Its finishReason is STOP even after a tool call.
  send({
    candidates: [{ content: { role: 'model', parts: [{ text: '' }] }, finishReason: 'STOP' }],
    usageMetadata: { promptTokenCount: promptTokens, candidatesTokenCount: completionTokens, totalTokenCount: promptTokens + completionTokens },
  })
  response.end()
}

/** What the newest models no longer take. */
function refusalOf(modelId: string, { contents, generationConfig }: any): string | undefined {
  if (contents.at(-1).role === 'model')
    return 'Please ensure that the last turn is a user turn.'
  // Only an explicit budget of 0 is refused; a missing one or another number passes. A model id
  // containing "2.5-flash-lite" may still switch thinking off.
  if (generationConfig?.thinkingConfig?.thinkingBudget === 0 && !modelId.includes('2.5-flash-lite'))
    return 'Budget 0 is invalid. This model only works in thinking mode.'
  return undefined
}

/** Videos come as the answer to one request, which takes its time. A refusal is an answer in words. */
async function answerInteraction({ model, input }: { model: string, input: unknown }, host: string, response: ServerResponse): Promise<void> {
  await wait(model.includes('slow') ? 3000 : 200)
  // The word is searched in the input as JSON, so it counts wherever it stands, also in a nested
  // field. The address uses the host the client called, and its path is the one the download route
  // below expects.
  const content = JSON.stringify(input).includes('forbidden') ? { type: 'text', text: 'I cannot film that.' } : { type: 'video', mime_type: 'video/mp4', uri: `http://${host}/v1beta/files/clip:download?alt=media` }
  sendJson(response, { id: 'v1_1', status: 'completed', steps: [{ type: 'model_output', content: [content] }] })
}

/** A provider that speaks Gemini's protocol. */
export function startGemini({ port }: { port?: number } = {}): Promise<StandIn> {
  return startStandIn(({ path, method, body, headers }, response) => {
    // Drops the query, so that "?alt=media" and the like do not disturb the comparisons of paths.
    const { pathname } = new URL(path, 'http://localhost')
    if (method === 'GET' && pathname === '/v1beta/models')
      return sendJson(response, { models: modelIds.map(id => ({ name: `models/${id}`, displayName: id, thinking: id === 'm-reason', supportedGenerationMethods: ['generateContent'] })) })
    if (method === 'POST' && pathname === '/v1beta/interactions')
      return answerInteraction(body, headers.host as string, response)
    // Any key that is not empty will do; without one the clip is refused with 403.
    if (pathname === '/v1beta/files/clip:download')
      return headers['x-goog-api-key'] ? void response.writeHead(200, { 'Content-Type': 'video/mp4' }).end(clip) : sendJson(response, { error: { code: 403, message: 'No key', status: 'PERMISSION_DENIED' } }, 403)
    const modelId = /^\/v1beta\/models\/(.+):streamGenerateContent$/.exec(pathname)?.[1]
    // Settled before answer opens the event stream, so that the refusal can be plain JSON with
    // status 400.
    const refusal = method === 'POST' && modelId && refusalOf(modelId, body)
    if (refusal)
      return sendJson(response, { error: { code: 400, message: refusal, status: 'INVALID_ARGUMENT' } }, 400)
    if (method === 'POST' && modelId)
      return answer(modelId, body, response)
    sendJson(response, { error: { code: 404, message: `Unknown path ${pathname}`, status: 'NOT_FOUND' } }, 404)
  }, port)
}
