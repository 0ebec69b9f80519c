import type { Dispatcher, RequestInit, Response } from 'undici'

/** A model may think for long, and a slow machine may read a long prompt for long. Beyond this the connection is dead. */
export const SILENCE_LIMIT_MINUTES = 20
const SILENCE_LIMIT_MS = SILENCE_LIMIT_MINUTES * 60_000

let dispatcher: Dispatcher | undefined

export const isSilenceError = (error: unknown) => ['UND_ERR_HEADERS_TIMEOUT', 'UND_ERR_BODY_TIMEOUT'].includes((error as NodeJS.ErrnoException | undefined)?.code ?? '')

/** The way outside: through the proxy of the environment. An answer may take as long as it likes while something comes. */
async function loadClient() {
  // Loaded with the first request: it takes longer than all else that the start needs.
  const { EnvHttpProxyAgent, fetch, request } = await import('undici')
  // This machine's own services are never behind the proxy.
  const noProxy = [process.env.no_proxy ?? process.env.NO_PROXY, 'localhost', '127.0.0.1', '::1'].filter(Boolean).join(',')
  dispatcher ??= new EnvHttpProxyAgent({ noProxy, headersTimeout: SILENCE_LIMIT_MS, bodyTimeout: SILENCE_LIMIT_MS })
  return { fetch, request, dispatcher }
}

export async function outsideFetch(address: string, init: RequestInit = {}): Promise<Response> {
  const { fetch, dispatcher } = await loadClient()
  return fetch(address, { dispatcher, ...init })
}

/** Gives the body as the server sent it, where `fetch` would unpack it. Follows no redirects. */
export async function outsideRequest(address: string, options: Pick<Dispatcher.RequestOptions, 'headers' | 'signal'>): Promise<Dispatcher.ResponseData> {
  const { request, dispatcher } = await loadClient()
  return request(address, { dispatcher, ...options })
}
