import type { IncomingMessage, ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { once } from 'node:events'
import { createServer } from 'node:http'
import { refusalOf } from './refusedHistories.ts'

export interface RecordedRequest {
  method: string
  path: string
  headers: Record<string, string | string[] | undefined>
  /** Parsed when it is JSON, else its text. */
  body: any
  /** The body's bytes as they came. */
  bytes: Uint8Array
  /** The client went away before the answer was complete. */
  wasCutOff: boolean
}

export interface StandIn {
  address: string
  /** Every request so far, to look at in tests. */
  requests: RecordedRequest[]
  stop: () => Promise<void>
}

export type Answer = (request: RecordedRequest, response: ServerResponse) => unknown

async function readBody(request: IncomingMessage): Promise<{ body: unknown, bytes: Uint8Array }> {
  const pieces: Uint8Array[] = []
  for await (const piece of request)
    pieces.push(piece as Uint8Array)
  const bytes = Buffer.concat(pieces)
  const text = bytes.toString('utf8')
  try {
    return { body: JSON.parse(text), bytes }
  }
  catch {
    return { body: text, bytes }
  }
}

/** The model `m-open` says everything, but its server does not hang up. */
function keepOpen(response: ServerResponse): void {
  response.end = ((lastWords?: string) => lastWords ? response.write(lastWords) : response) as never
}

/** A server on this machine that plays an outside service. Browsers may call it from any page. */
export async function startStandIn(answer: Answer, port = 0): Promise<StandIn> {
  const requests: RecordedRequest[] = []
  const server = createServer(async (request, response) => {
    response.setHeader('Access-Control-Allow-Origin', '*')
    response.setHeader('Access-Control-Allow-Headers', request.headers['access-control-request-headers'] ?? '*')
    response.setHeader('Cross-Origin-Resource-Policy', 'cross-origin')
    if (request.method === 'OPTIONS') {
      response.writeHead(204).end()
      return
    }
    const recorded: RecordedRequest = { method: request.method ?? '', path: request.url ?? '', headers: request.headers, ...await readBody(request), wasCutOff: false }
    requests.push(recorded)
    response.on('close', () => {
      recorded.wasCutOff = !response.writableFinished
    })
    if (`${recorded.path} ${recorded.body?.model}`.includes('m-open'))
      keepOpen(response)
    const refusal = refusalOf(recorded.path, recorded.body)
    if (refusal)
      sendJson(response, refusal, 400)
    else
      await answer(recorded, response)
  })
  server.listen(port, '127.0.0.1')
  await once(server, 'listening')
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    async stop() {
      server.closeAllConnections()
      server.close()
      await once(server, 'close')
    },
  }
}

export function sendJson(response: ServerResponse, value: unknown, status = 200): void {
  response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(value))
}
