/*
 * Turns a scripted reply into the binary event stream of Bedrock's converse-stream call. The
 * request is first reduced to the common ReplyRequest, from which speakInBlocks yields numbered
 * block events. Each of these becomes at most one frame, written as soon as it comes. Around them,
 * answer sends messageStart first, then messageStop and metadata at the end, unless an error or a
 * closed connection stops it earlier.
 */
import type { ServerResponse } from 'node:http'
import type { BlockEvent } from './blocks.ts'
import type { ReplyRequest } from './replies.ts'
import type { StandIn } from './standIn.ts'
import { EventStreamCodec } from '@smithy/eventstream-codec'
import { speakInBlocks } from './blocks.ts'
import { usageOf } from './replies.ts'
import { sendJson, startStandIn } from './standIn.ts'

interface Message { role: string, content: { text?: string, toolResult?: object }[] }

export function readConverseRequest(modelId: string, body: { messages: Message[], toolConfig?: { tools?: { toolSpec?: { name: string } }[] } }): ReplyRequest {
  // Only the last user message counts. If it holds nothing but tool results, the prompt is empty
  // and hasToolResult is true; without any user message both are empty or false.
  const parts = body.messages.findLast(({ role }) => role === 'user')?.content ?? []
  return {
    modelId,
    prompt: parts.map(({ text = '' }) => text).join(''),
    hasToolResult: parts.some(({ toolResult }) => toolResult),
    toolNames: body.toolConfig?.tools?.flatMap(({ toolSpec }) => toolSpec?.name ?? []) ?? [],
  }
}

/**
 * The codec takes its two text converters in this order: bytes to text, then text to bytes.
 */
const codec = new EventStreamCodec(bytes => Buffer.from(bytes as Uint8Array).toString('utf8'), text => Buffer.from(text, 'utf8'))

/**
 * The kind sets both the message type and the name of the header that holds the type:
 * "messageStart" goes into ":event-type", "internalServerException" into ":exception-type".
 */
function encodeFrame(type: string, value: object, kind: 'event' | 'exception' = 'event'): Uint8Array {
  const header = (text: string) => ({ type: 'string' as const, value: text })
  return codec.encode({
    headers: { ':message-type': header(kind), [`:${kind}-type`]: header(type), ':content-type': header('application/json') },
    body: Buffer.from(JSON.stringify(value)),
  })
}

/**
 * Gives a list so that an event without a counterpart in the protocol can be an empty one: the
 * start of a text or reasoning block sends nothing, and its first delta opens it.
 */
function framesOf({ event, index: contentBlockIndex, piece }: Exclude<BlockEvent, { event: 'error' }>): Uint8Array[] {
  if (event === 'end')
    return [encodeFrame('contentBlockStop', { contentBlockIndex })]
  // Only tool calls have a start event.
  if (event === 'start')
    return piece.type === 'tool-call' ? [encodeFrame('contentBlockStart', { contentBlockIndex, start: { toolUse: { toolUseId: piece.id, name: piece.name } } })] : []
  // Functions, so that only the one chosen by the type of the piece reads its fields; the casts
  // hold only for that one. The input of a tool goes out as JSON text inside the JSON of the
  // frame.
  const deltas = {
    'text': () => ({ text: (piece as { text: string }).text }),
    'reasoning': () => ({ reasoningContent: { text: (piece as { text: string }).text } }),
    'tool-call': () => ({ toolUse: { input: JSON.stringify((piece as { input: unknown }).input) } }),
  }
  return [encodeFrame('contentBlockDelta', { contentBlockIndex, delta: deltas[piece.type]() })]
}

async function answer(modelId: string, body: any, response: ServerResponse): Promise<void> {
  response.writeHead(200, { 'Content-Type': 'application/vnd.amazon.eventstream' })
  response.write(encodeFrame('messageStart', { role: 'assistant' }))
  let text = ''
  let stopReason = 'end_turn'
  for await (const block of speakInBlocks(readConverseRequest(modelId, body))) {
    if (response.destroyed)
      return
    // Status 200 is already sent by now, so a failure can only travel as an exception frame.
    // Neither messageStop nor metadata follows it.
    if (block.event === 'error') {
      response.end(encodeFrame('internalServerException', { message: block.message }, 'exception'))
      return
    }
    // Start and end events carry a piece too, so text is added only at "piece". Otherwise a block
    // with the single piece "Hi" would count as "HiHiHi" in the usage. Reasoning is counted along
    // with the text.
    if (block.piece.type === 'tool-call')
      stopReason = 'tool_use'
    else if (block.event === 'piece')
      text += block.piece.text
    framesOf(block).forEach(frame => response.write(frame))
  }
  const { promptTokens, completionTokens } = usageOf(text)
  response.write(encodeFrame('messageStop', { stopReason }))
  response.end(encodeFrame('metadata', { usage: { inputTokens: promptTokens, outputTokens: completionTokens, totalTokens: promptTokens + completionTokens } }))
}

/** A provider that speaks Bedrock's protocol of binary frames. It lists no models. */
export function startBedrock({ port }: { port?: number } = {}): Promise<StandIn> {
  return startStandIn(({ path, method, body }, response) => {
    // Model ids arrive percent-encoded: "/model/a%3A0/converse-stream" gives "a%3A0" here, which
    // is decoded to "a:0" below. The pattern ends the path, so a query leads to the 404.
    const modelId = /^\/model\/(.+)\/converse-stream$/.exec(path)?.[1]
    if (method === 'POST' && modelId)
      return answer(decodeURIComponent(modelId), body, response)
    sendJson(response, { message: `Unknown path ${path}` }, 404)
  }, port)
}
