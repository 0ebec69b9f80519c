import type { LookupFunction } from 'node:net'
import type { Agent, Dispatcher, ProxyAgent, RequestInit, Response } from 'undici'
import { networkInterfaces } from 'node:os'
import { isDeepStrictEqual } from 'node:util'
import { applicationName, applicationVersion } from './identity.ts'
import { belongsToOwnNetwork, isOnOwnNetwork, lookUpAnywhere, lookUpOutside, noteOutsider } from './ownNetwork.ts'
import { goesPastProxy, proxyAddress, proxyOfRoute, withLogin } from './proxyRules.ts'
import { askProxyScript } from './proxyScript.ts'

/** A model may think for long, and a slow machine may read a long prompt for long. Beyond this the connection is dead. */
export const SILENCE_LIMIT_MINUTES = 20
const SILENCE_LIMIT_MS = SILENCE_LIMIT_MINUTES * 60_000

interface Ways {
  open: Dispatcher
  /** Connects to no address of this machine or its network. */
  outwards: Dispatcher
}

interface ProxySettings {
  httpProxy: string
  httpsProxy: string
  noProxy: string
  /** Where a script lies that chooses the proxy for each address. */
  script?: string
  /** In another network, open connections may lead nowhere: they are not used again. Replies under way keep theirs. */
  network: string
}

let known: { ways: Ways, settings: ProxySettings } | undefined

export function isSilenceError(error: unknown) {
  return ['UND_ERR_HEADERS_TIMEOUT', 'UND_ERR_BODY_TIMEOUT'].includes((error as NodeJS.ErrnoException | undefined)?.code ?? '')
}

/** This machine's own services are never behind the proxy. */
const OWN_ADDRESSES = ['localhost', '127.0.0.0/8', '::1']

/** The way outside, by the proxy settings of this moment. An answer may take as long as it likes while something comes. */
async function loadClient() {
  // Loaded with the first request: it takes longer than all else that the start needs.
  const { Agent, fetch, Headers, ProxyAgent, request } = await import('undici')
  const { env } = process
  const settings: ProxySettings = {
    httpProxy: proxyAddress(env.http_proxy || env.HTTP_PROXY),
    httpsProxy: proxyAddress(env.https_proxy || env.HTTPS_PROXY),
    noProxy: env.no_proxy || env.NO_PROXY || '',
    script: env.ZIDEZAREZI_PROXY_SCRIPT,
    network: JSON.stringify(networkInterfaces()),
  }
  if (!known || !isDeepStrictEqual(known.settings, settings))
    known = { settings, ways: createWays(settings, Agent, ProxyAgent) }
  return { fetch, Headers, request, ways: known.ways }
}

function createWays({ httpProxy, httpsProxy, noProxy, script }: ProxySettings, DirectAgent: typeof Agent, AgentOfProxy: typeof ProxyAgent): Ways {
  const limits = { headersTimeout: SILENCE_LIMIT_MS, bodyTimeout: SILENCE_LIMIT_MS }
  const exceptions = [...noProxy.split(/[,\s]+/).filter(Boolean), ...OWN_ADDRESSES]

  async function findProxy(origin: string): Promise<string> {
    if (goesPastProxy(origin, exceptions))
      return ''
    const answer = script && await askProxyScript(script, origin).catch(() => undefined)
    const chosen = answer ? proxyOfRoute(answer) : undefined
    return chosen === undefined ? (origin.startsWith('https:') && httpsProxy) || httpProxy : withLogin(chosen, [httpProxy, httpsProxy])
  }

  const proxies = new Map<string, Dispatcher>()
  function through(proxy: string): Dispatcher {
    // Many proxies open tunnels only to encrypted servers, and expect to be asked for all else.
    const agent = proxies.get(proxy) ?? new AgentOfProxy({ ...limits, uri: proxy, proxyTunnel: false })
    proxies.set(proxy, agent)
    return agent
  }

  const wayOver = (direct: Dispatcher) => withDispatch(direct, (options, handler) => {
    void findProxy(String(options.origin))
      .then((proxy) => {
        if (proxy)
          noteOutsider(String(options.origin))
        return (proxy ? through(proxy) : direct).dispatch(options, handler)
      })
      .catch(error => handler.onError?.(error))
    return true
  })
  const directly = (lookup: LookupFunction) => wayOver(new DirectAgent({ ...limits, connect: { lookup } }))
  return { open: directly(lookUpAnywhere), outwards: directly(lookUpOutside) }
}

const withDispatch = (dispatcher: Dispatcher, dispatch: Dispatcher['dispatch']): Dispatcher => Object.create(dispatcher, { dispatch: { value: dispatch } })

interface OutsideInit extends RequestInit {
  /** The server that named this address, when it was not the user. */
  namedBy?: string
}

/** The user's own addresses may lead anywhere. A server outside may neither name nor redirect to one of this machine or its network. */
export async function outsideFetch(address: string, { namedBy, ...init }: OutsideInit = {}): Promise<Response> {
  const { fetch, Headers, ways } = await loadClient()
  const headers = new Headers(init.headers)
  // Some services refuse programs that do not say who they are.
  if (!headers.has('user-agent'))
    headers.set('user-agent', `${applicationName}/${applicationVersion} (desktop application)`)
  return fetch(address, { dispatcher: keepOutsidersOut(ways, namedBy), ...init, headers })
}

/** Headers that any server may get. Keys go by many names, so all others are left out. */
const FOR_ANYBODY = /^(?:accept|content|if|sec|mcp|x-amz|x-ms)\b|^(?:user-agent|range|cache-control|pragma|last-event-id)$/i

function withoutKeys(headers: Dispatcher.DispatchOptions['headers']) {
  return Object.fromEntries(Object.entries(headers ?? {}).filter(([name]) => FOR_ANYBODY.test(name)))
}

/** The client asks it for each step of a request, so also for each redirect. */
function keepOutsidersOut({ open, outwards }: Ways, namedBy: string | undefined): Dispatcher {
  let previous = namedBy && new URL(namedBy).origin
  let way = open
  let asked: string | undefined
  /** True once a redirect has led to another server. The client itself removes only one header with a key, and hands over the others at each step. */
  let hasLeft = false
  return withDispatch(open, (given, handler) => {
    const [leader, next] = [previous, String(given.origin)]
    hasLeft ||= asked !== undefined && !isSameServer(asked, next)
    previous = asked = next
    const options = hasLeft ? { ...given, headers: withoutKeys(given.headers) } : given
    if (!leader || leader === next)
      return way.dispatch(options, handler)
    void assertMayLead(leader, next).then((mayLeadInside) => {
      // After a redirect by a server outside, no further step may lead to this machine or its network.
      if (!mayLeadInside)
        way = outwards
      way.dispatch(options, handler)
    }).catch(error => handler.onError?.(error))
    return true
  })
}

/** Servers at home often have addresses of both kinds, and lead to their own pages or their encrypted port. */
function isSameServer(leader: string, next: string): boolean {
  const [from, to] = [new URL(leader), new URL(next)]
  return from.host === to.host && (from.protocol === to.protocol || to.protocol === 'https:')
}

/** Fails when a server outside names an address inside. Answers whether the leader may do so. */
export async function assertMayLead(leader: string, next: string): Promise<boolean> {
  if (isSameServer(leader, next) || await belongsToOwnNetwork(leader))
    return true
  if (await isOnOwnNetwork(next))
    throw new Error(`${new URL(leader).origin} leads to an address of your own network: ${new URL(next).origin}`)
  return false
}

/** Gives the body as the server sent it, where `fetch` would unpack it. Follows no redirects. */
export async function outsideRequest(
  address: string,
  options: Pick<Dispatcher.RequestOptions, 'headers' | 'signal' | 'headersTimeout' | 'bodyTimeout'>,
): Promise<Dispatcher.ResponseData> {
  const { request, ways } = await loadClient()
  return request(address, { dispatcher: ways.open, ...options })
}
