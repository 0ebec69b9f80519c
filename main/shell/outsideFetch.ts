import type { Agent, Dispatcher, EnvHttpProxyAgent, RequestInit, Response } from 'undici'
import { applicationName, applicationVersion } from './identity.ts'
import { belongsToOwnNetwork, isOnOwnNetwork } from './ownNetwork.ts'
import { goesPastProxy, proxyAddress } from './proxyRules.ts'

/** A model may think for long, and a slow machine may read a long prompt for long. Beyond this the connection is dead. */
export const SILENCE_LIMIT_MINUTES = 20
const SILENCE_LIMIT_MS = SILENCE_LIMIT_MINUTES * 60_000

let dispatcher: Dispatcher | undefined

export const isSilenceError = (error: unknown) => ['UND_ERR_HEADERS_TIMEOUT', 'UND_ERR_BODY_TIMEOUT'].includes((error as NodeJS.ErrnoException | undefined)?.code ?? '')

/** This machine's own services are never behind the proxy. */
const OWN_ADDRESSES = ['localhost', '127.0.0.0/8', '::1']

/** The way outside: through the proxy of the environment. An answer may take as long as it likes while something comes. */
async function loadClient() {
  // Loaded with the first request: it takes longer than all else that the start needs.
  const { Agent, EnvHttpProxyAgent, fetch, Headers, request } = await import('undici')
  dispatcher ??= createDispatcher(Agent, EnvHttpProxyAgent)
  return { fetch, Headers, request, dispatcher }
}

function createDispatcher(DirectAgent: typeof Agent, ProxyAgent: typeof EnvHttpProxyAgent): Dispatcher {
  const { env } = process
  const limits = { headersTimeout: SILENCE_LIMIT_MS, bodyTimeout: SILENCE_LIMIT_MS }
  const direct = new DirectAgent(limits)
  // Made when it is needed: it refuses a proxy that it cannot speak with, which is none of our own machine's business.
  let proxied: Dispatcher | undefined
  const throughProxy = () => proxied ??= new ProxyAgent({
    ...limits,
    httpProxy: proxyAddress(env.http_proxy || env.HTTP_PROXY),
    httpsProxy: proxyAddress(env.https_proxy || env.HTTPS_PROXY),
    noProxy: '',
    // Many proxies open tunnels only to encrypted servers, and expect to be asked for all else.
    proxyTunnel: false,
  })
  const exceptions = [...(env.no_proxy || env.NO_PROXY || '').split(/[,\s]+/).filter(Boolean), ...OWN_ADDRESSES]
  return withDispatch(direct, (options, handler) => (goesPastProxy(String(options.origin), exceptions) ? direct : throughProxy()).dispatch(options, handler))
}

const withDispatch = (dispatcher: Dispatcher, dispatch: Dispatcher['dispatch']): Dispatcher => Object.create(dispatcher, { dispatch: { value: dispatch } })

interface OutsideInit extends RequestInit {
  /** The server that named this address, when it was not the user. */
  namedBy?: string
}

/** The user's own addresses may lead anywhere. A server outside may neither name nor redirect to one of this machine or its network. */
export async function outsideFetch(address: string, { namedBy, ...init }: OutsideInit = {}): Promise<Response> {
  const { fetch, Headers, dispatcher } = await loadClient()
  const headers = new Headers(init.headers)
  // Some services refuse programs that do not say who they are.
  if (!headers.has('user-agent'))
    headers.set('user-agent', `${applicationName}/${applicationVersion} (desktop application)`)
  return fetch(address, { dispatcher: keepOutsidersOut(dispatcher, namedBy), ...init, headers })
}

/** The client asks it for each step of a request, so also for each redirect. */
function keepOutsidersOut(dispatcher: Dispatcher, namedBy: string | undefined): Dispatcher {
  let previous = namedBy && new URL(namedBy).origin
  return withDispatch(dispatcher, (options, handler) => {
    const [leader, next] = [previous, String(options.origin)]
    previous = next
    if (!leader || leader === next)
      return dispatcher.dispatch(options, handler)
    void assertMayLead(leader, next).then(() => dispatcher.dispatch(options, handler)).catch(error => handler.onError?.(error))
    return true
  })
}

/** Who is outside may not name an address inside. */
export async function assertMayLead(leader: string, next: string): Promise<void> {
  const [from, to] = [new URL(leader), new URL(next)]
  // Servers at home often have addresses of both kinds, and lead to their own pages or their encrypted port.
  const staysThere = from.host === to.host && (from.protocol === to.protocol || to.protocol === 'https:')
  if (!staysThere && await isOnOwnNetwork(next) && !await belongsToOwnNetwork(leader))
    throw new Error(`${from.origin} leads to an address of your own network: ${to.origin}`)
}

/** Gives the body as the server sent it, where `fetch` would unpack it. Follows no redirects. */
export async function outsideRequest(address: string, options: Pick<Dispatcher.RequestOptions, 'headers' | 'signal' | 'headersTimeout' | 'bodyTimeout'>): Promise<Dispatcher.ResponseData> {
  const { request, dispatcher } = await loadClient()
  return request(address, { dispatcher, ...options })
}
