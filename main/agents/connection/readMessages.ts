import type { Readable } from 'node:stream'

/** A longer message would hold up the program. */
const MESSAGE_LIMIT_BYTES = 64 * 1024 * 1024

/** The lines of a stream. They are cut as bytes, since a character may come in two pieces. */
export async function* readLines(stream: Readable): AsyncGenerator<string> {
  let line: Buffer[] = []
  let length = 0
  for await (const chunk of stream as AsyncIterable<Buffer>) {
    let rest = chunk
    for (let end = rest.indexOf(10); end >= 0; end = rest.indexOf(10)) {
      yield Buffer.concat([...line, rest.subarray(0, end)]).toString('utf8').trim()
      line = []
      length = 0
      rest = rest.subarray(end + 1)
    }
    line.push(rest)
    length += rest.length
    if (length > MESSAGE_LIMIT_BYTES)
      throw new Error(`The agent sent a message of more than ${MESSAGE_LIMIT_BYTES / 1024 / 1024} MB`)
  }
}

export interface WireMessage {
  id?: string | number | null
  method?: string
  params?: unknown
  result?: unknown
  error?: { code?: number, message?: string, data?: unknown } | null
}

export function parseMessage(line: string): WireMessage | undefined {
  try {
    const message: unknown = JSON.parse(line)
    return typeof message === 'object' && message !== null && !Array.isArray(message) ? message : undefined
  }
  catch {
    return undefined
  }
}
