import type { Response as OutsideResponse } from 'undici'
import { ReadableStream as NodeStream } from 'node:stream/web'
import { setImmediate as nextTurn } from 'node:timers/promises'

/** A longer message would hold up the program and fit into no model. */
export const MESSAGE_LIMIT_BYTES = 64 * 1024 * 1024

const tooLong = `The server sent a message of more than ${MESSAGE_LIMIT_BYTES / 1024 / 1024} MB`

/** The request that a call belongs to, as the protocol numbers it. */
function requestIdOf(body: unknown): string | number | undefined {
  if (typeof body !== 'string')
    return undefined
  try {
    return (JSON.parse(body) as { id?: string | number }).id
  }
  catch {
    return undefined
  }
}

/** Tells a call that still waits for its answer that it has failed; a call that has its answer ignores this. */
const failureEvent = (id: string | number, message: string) => `\n\ndata: ${JSON.stringify({ jsonrpc: '2.0', id, error: { code: -32000, message } })}\n\n`

/**
 * A server's answer, read so that it can neither fill the memory nor keep the program's only loop. When a
 * stream of events ends before the answer, the protocol's library would wait on: it gets an error as the
 * answer.
 */
export function guardedAnswer({ body, headers }: Pick<OutsideResponse, 'body' | 'headers'>, requestBody: unknown): ReadableStream<Uint8Array> | null {
  if (!body)
    return null
  const isEventStream = headers.get('content-type')?.includes('text/event-stream') === true
  const requestId = isEventStream ? requestIdOf(requestBody) : undefined
  return NodeStream.from(read(body as AsyncIterable<Uint8Array>)) as ReadableStream<Uint8Array>

  async function* read(pieces: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
    let messageLength = 0
    let end = ''
    let canResume = false
    let problem = 'The connection ended before the server answered'
    try {
      for await (const piece of pieces) {
        await nextTurn()
        if (isEventStream) {
          const text = end + Buffer.from(piece).toString('latin1')
          canResume ||= /(?:^|[\r\n])id:/.test(text)
          const lastEnd = Math.max(text.lastIndexOf('\n\n'), text.lastIndexOf('\r\n\r\n'))
          messageLength = lastEnd < 0 ? messageLength + piece.length : text.length - lastEnd
          end = text.slice(-3)
        }
        else {
          messageLength += piece.length
        }
        if (messageLength > MESSAGE_LIMIT_BYTES) {
          canResume = false
          throw new Error(tooLong)
        }
        yield piece
      }
    }
    catch (error) {
      // The library resumes the stream by itself where the server's events have ids.
      if (requestId === undefined || canResume)
        throw error
      problem = (error as Error).message === tooLong ? tooLong : problem
    }
    if (requestId !== undefined && !canResume)
      yield Buffer.from(failureEvent(requestId, problem))
  }
}
