import type { ServerResponse } from 'node:http'

/** Begins an answer of server-sent events; each event is a JSON value, with or without a name. */
export function startEvents(response: ServerResponse): (value: object, name?: string) => void {
  response.writeHead(200, { 'Content-Type': 'text/event-stream' })
  return (value, name) => response.write(`${name ? `event: ${name}\n` : ''}data: ${JSON.stringify(value)}\n\n`)
}
