import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Duplex } from 'node:stream'
import type { UiAnswer } from './uiFiles.ts'
import type { Uploads } from './uploads.ts'
import { hash, timingSafeEqual } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { createServer } from 'node:http'
import { pipeline } from 'node:stream/promises'
import { BRIDGE_SOCKET_PATH } from '#shared/bridgeFrames.ts'
import { listenOnLoopback } from './listenOnLoopback.ts'

const BRIDGE_SCRIPT_PATH = '/desktop-bridge.js'

const PORTS_TO_TRY = 100
const LOOPBACK_NAMES = new Set(['localhost', '127.0.0.1', '[::1]'])

interface LoopbackServerOptions {
  preferredPort: number
  /** Made at each start. A page that shows this key may use the program. */
  key: string
  answerPage: (path: string, query: string) => Promise<UiAnswer>
  bridgeScript: () => Promise<string>
  acceptSocket: (request: IncomingMessage, socket: Duplex, head: Buffer) => void
  acceptUpload: Uploads['accept']
  takeDownload: Uploads['take']
}

/**
 * Serves the UI to this machine and opens the bridge to the pages that show the key. No browser gets
 * it as a cookie, since it would send that to every other server of this machine too.
 */
export async function startLoopbackServer({ preferredPort, key, answerPage, bridgeScript, acceptSocket, acceptUpload, takeDownload }: LoopbackServerOptions) {
  const { port, servers } = await listenOnLoopback(() => {
    // A backup may come from a slow disk: only the headers have to be there in time.
    const server = createServer({ requestTimeout: 0, headersTimeout: 60_000 }, (request, response) => {
      answer(request, response).catch(() => response.destroy())
    })
    server.on('upgrade', (request, socket, head) => {
      socket.on('error', () => socket.destroy())
      if (mayConnect(request))
        acceptSocket(request, socket, head)
      else
        socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\nContent-Length: 0\r\n\r\n')
    })
    return server
  }, portsFrom(preferredPort))

  function mayConnect(request: IncomingMessage): boolean {
    const { pathname, searchParams } = addressOf(request)
    const { host, origin } = request.headers
    return pathname === BRIDGE_SOCKET_PATH
      && isOwnHost(request)
      && origin === `http://${host}`
      && isKey(searchParams.get('key'))
  }

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const { pathname, search, searchParams } = addressOf(request)
    if (!isOwnHost(request))
      return write(response, { status: 403, headers: {}, body: '' })
    if (request.method === 'PUT') {
      const problem = await acceptUpload(pathname, request)
      if (problem !== undefined)
        return write(response, { status: problem ? 500 : 204, headers: {}, body: problem })
    }
    if (request.method !== 'GET' && request.method !== 'HEAD')
      return write(response, { status: 405, headers: {}, body: '' })
    const download = takeDownload(pathname)
    if (download) {
      const sending = sendFile(download, response)
      sending.then(download.resolve, download.reject)
      return sending
    }
    // An address that has expired. The page's own document would be taken for the file.
    if (pathname.startsWith('/desktop-download/'))
      return write(response, { status: 404, headers: {}, body: '' })

    if (pathname === BRIDGE_SOCKET_PATH)
      return write(response, { status: isKey(searchParams.get('key')) ? 204 : 403, headers: {}, body: '' })
    if (pathname === BRIDGE_SCRIPT_PATH) {
      const headers = { 'Content-Type': 'text/javascript; charset=utf-8', 'Cache-Control': 'no-store', 'Cross-Origin-Resource-Policy': 'same-origin' }
      return write(response, { status: 200, headers, body: await bridgeScript() })
    }

    const page = await answerPage(pathname, search)
    if (page.headers['Content-Type']?.startsWith('text/html'))
      page.body = withBridgeScript(page.body)
    write(response, page)
  }

  function isKey(shown: string | null | undefined): boolean {
    return !!shown && timingSafeEqual(digest(shown), digest(key))
  }

  return {
    port,
    stop() {
      for (const server of servers) {
        server.close()
        server.closeAllConnections()
      }
    },
  }
}

/** A machine with that many taken ports gets any free one. */
function* portsFrom(preferred: number): Generator<number> {
  const end = preferred === 0 ? 0 : Math.min(preferred + PORTS_TO_TRY, 65536)
  for (let port = preferred; port < end; port++)
    yield port
  for (let tries = 0; tries < PORTS_TO_TRY; tries++)
    yield 0
}

/** Texts of any length become comparable without telling how much of them was right. */
function digest(text: string): Buffer {
  return hash('sha256', text, 'buffer')
}

function addressOf(request: IncomingMessage): URL {
  return new URL(`http://localhost${request.url?.startsWith('/') ? request.url : '/'}`)
}

/** Any port is right: a tunnel may lead here from another one. With a foreign name, a web page has made its own name lead to this machine. */
function isOwnHost(request: IncomingMessage): boolean {
  return LOOPBACK_NAMES.has((request.headers.host ?? '').replace(/:\d+$/, ''))
}

/** Ahead of every other script, so that the page finds the bridge when it begins. */
function withBridgeScript(page: UiAnswer['body']): string {
  const html = typeof page === 'string' ? page : new TextDecoder().decode(page)
  return html.replace(/<head>/i, `<head><script src="${BRIDGE_SCRIPT_PATH}"></script>`)
}

async function sendFile({ path, signal }: { path: string, signal: AbortSignal }, response: ServerResponse): Promise<void> {
  response.writeHead(200, {
    'Content-Type': 'application/octet-stream',
    'Content-Length': (await stat(path)).size,
    'Cache-Control': 'no-store',
    'Cross-Origin-Resource-Policy': 'same-origin',
  })
  await pipeline(createReadStream(path), response, { signal })
}

function write(response: ServerResponse, { status, headers, body }: UiAnswer) {
  response.writeHead(status, { 'Content-Length': Buffer.byteLength(body), ...headers }).end(body)
}
