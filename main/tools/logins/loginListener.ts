/*
 * Runs a small HTTP server on this machine to which the browser returns after a login. A provider
 * registers a callback under a random state through `expect`; the request that brings this state
 * back is matched to it, and the callback's result becomes the page shown. The map of callbacks is
 * the only state, and it lets one server handle several logins at once. `startLoginListener`
 * resolves once the port is bound, so `redirectUrl` holds a port that can be reached.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { once } from 'node:events'
import { createServer } from 'node:http'
import { loginTexts } from './loginTexts.ts'

export const CALLBACK_PATH = '/mcp/oauth/callback'

/** What the user's browser shows after a login. */
export interface CallbackPage { status: number, title: string, message: string }

interface LoginCallback {
  /** Gets the code that is exchanged for the login. */
  complete: (code: string) => Promise<CallbackPage>
  /** The service refused, or the exchange failed. */
  fail: () => Promise<void>
}

interface LoginListenerOptions {
  hostname: string
  /** The port that the service knows from an earlier login. */
  port?: number
  log: { info: (...details: unknown[]) => void, error: (...details: unknown[]) => void }
}

export type LoginListener = Awaited<ReturnType<typeof startLoginListener>>

/** Waits on this machine for browsers that come back from a login. */
export async function startLoginListener({ hostname, port = 0, log }: LoginListenerOptions) {
  const callbacks = new Map<string, LoginCallback>()
  const server = createServer((request, response) => {
    answer(request, response).catch((error) => {
      log.error('OAuth callback could not be answered:', (error as Error).message)
      response.writeHead(500, { 'Content-Type': 'text/plain' }).end('Internal Error')
    })
  })
  server.listen(port, hostname)
  // `once` rejects when the server emits an error first, for example because the port is taken.
  // `listenForLogins` relies on this to fall back to a free port.
  await once(server, 'listening')
  // An open listener alone does not keep the process running.
  server.unref()

  async function answer(request: IncomingMessage, response: ServerResponse) {
    // `request.url` holds only the path and query, so the base serves just to make it parse.
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://localhost')
    if (request.method !== 'GET' || pathname !== CALLBACK_PATH)
      return response.writeHead(404, { 'Content-Type': 'text/plain' }).end('Not Found')
    const page = await pageFor(searchParams)
    response.writeHead(page.status, { 'Content-Type': 'text/html; charset=utf-8', 'Connection': 'close' })
    response.end(`<!doctype html><title>${escapeHtml(page.title)}</title><h3>${escapeHtml(page.title)}</h3><p>${escapeHtml(page.message)}</p>`)
  }

  async function pageFor(query: URLSearchParams): Promise<CallbackPage> {
    const [code, state, error, description] = ['code', 'state', 'error', 'error_description'].map(name => query.get(name) ?? '') as [
      string,
      string,
      string,
      string,
    ]
    // Logs only whether the values are present, because the code itself can be exchanged for a
    // login.
    log.info('OAuth callback received (hasCode=%s, hasState=%s)', !!code, !!state)
    const callback = callbacks.get(state)
    if (!callback || (!code && !error))
      return failed(400, 'The callback was missing a valid authorization code or state.')

    // Each state works once: it is removed before the exchange starts, so reloading the page gives
    // a 400 instead of sending the same code twice. A request with neither code nor error has
    // returned above and leaves the callback in place.
    callbacks.delete(state)
    if (error) {
      await callback.fail()
      return failed(400, `The authorization server rejected the request (${error})${description ? `: ${description}` : '.'}`)
    }
    try {
      return await callback.complete(code)
    }
    catch (reason) {
      log.error('OAuth callback failed:', (reason as Error).message)
      // Marks the login as ended, so that it no longer counts as pending. If this rejects too, the
      // handler around `answer` replies with a plain 500.
      await callback.fail()
      return failed(500, (reason as Error).message || 'The authorization exchange did not complete successfully.')
    }
  }

  // The port is read from the bound server, because port 0 lets the system pick a free one.
  return {
    redirectUrl: `http://${hostname}:${(server.address() as AddressInfo).port}${CALLBACK_PATH}`,
    expect: (state: string, callback: LoginCallback) => void callbacks.set(state, callback),
    stop() {
      // `close` only stops new connections; those still open are ended by the next call.
      server.close()
      server.closeAllConnections()
    },
  }
}

export const failed = (status: number, message: string): CallbackPage => ({ status, title: loginTexts.failed, message })

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', '\'': '&#39;' }
/**
 * The page can contain text from the query, such as `error_description`. One pass over the text
 * means that the `&` of an inserted entity is not escaped again: `<b>` becomes `&lt;b&gt;`.
 */
const escapeHtml = (text: string) => text.replace(/[&<>"']/g, character => ENTITIES[character]!)
