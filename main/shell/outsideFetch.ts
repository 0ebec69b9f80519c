import type { Dispatcher, RequestInit, Response } from 'undici'

let dispatcher: Dispatcher | undefined

/** `fetch` through the proxy of the environment, without a time limit: a model may think for long. */
export async function outsideFetch(address: string, init: RequestInit = {}): Promise<Response> {
  // Loaded with the first request: it takes longer than all else that the start needs.
  const { EnvHttpProxyAgent, fetch } = await import('undici')
  // This machine's own services are never behind the proxy.
  const noProxy = [process.env.no_proxy ?? process.env.NO_PROXY, 'localhost', '127.0.0.1', '::1'].filter(Boolean).join(',')
  dispatcher ??= new EnvHttpProxyAgent({ noProxy, headersTimeout: 0, bodyTimeout: 0 })
  return fetch(address, { dispatcher, ...init })
}
