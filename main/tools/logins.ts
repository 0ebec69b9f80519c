import type { OAuthClientProvider, OAuthDiscoveryState } from '@modelcontextprotocol/sdk/client/auth.js'
import type { OAuthClientInformationMixed, OAuthClientMetadata, OAuthTokens } from '@modelcontextprotocol/sdk/shared/auth.js'
import type { FetchLike } from '@modelcontextprotocol/sdk/shared/transport.js'
import type { OAuthAnswer, OAuthCheck, OAuthState, SessionServerConfig } from '#shared/channels/tools.ts'
import type { McpServerConfig } from '#shared/tools/mcpServerConfig.ts'
import type { DesktopLogger } from '../shell/log/desktopLogger.ts'
import type { SecureStore } from '../shell/secrets/secureStore.ts'
import type { CallbackPage, LoginListener } from './loginListener.ts'
import { auth, extractWWWAuthenticateParams } from '@modelcontextprotocol/sdk/client/auth.js'
import { OAuthError } from '@modelcontextprotocol/sdk/server/auth/errors.js'
import { addressOf, hasAddress } from '#shared/addresses.ts'
import { applicationName, applicationVersion } from '../shell/identity.ts'
import { describeError, isHttpServer } from './connectServer.ts'
import { CALLBACK_PATH, failed, startLoginListener } from './loginListener.ts'
import { serverFetch } from './serverFetch.ts'

export const loginTimes = {
  /** So long after its start a login counts as running. */
  pending: 30_000,
  verify: 8000,
  /** For each answer that a login needs before the browser opens. */
  begin: 20_000,
}

/** Their services want this machine's name in the address to which a login comes back. */
const WANT_LOCALHOST = ['slack.com']
const STARTED = 'Authorization flow started. Complete it in your browser.'

const suffixes = ['client', 'tokens', 'tokens_meta', 'pkce', 'lastAuthUrl', 'ctx', 'discovery', 'flow'] as const
type Suffix = typeof suffixes[number]

interface LoginContext { resourceMetadataUrl?: string, scope?: string }
type Flow = { status: 'pending', startedAt: number } | { status: 'incomplete', updatedAt: number }
type Access = { kind: 'authorized' } | { kind: 'indeterminate' } | { kind: 'denied' } | { kind: 'needsScope', scope: string, resourceMetadataUrl?: URL }
type Completion = { kind: 'authorized' } | { kind: 'redirect' | 'denied' | 'unverified', message: string }

interface LoginProvider extends OAuthClientProvider {
  /** The server asked for a login. */
  isWanted: () => boolean
  complete: (code: string) => Promise<Completion>
}

interface LoginsOptions {
  secrets: SecureStore
  /** Shows a web address in the user's browser. */
  openLink: (address: string) => void
  log: DesktopLogger
  times?: typeof loginTimes
}

export type ServerLogin = NonNullable<Awaited<ReturnType<Logins['providerFor']>>>
export type Logins = ReturnType<typeof createLogins>

/** Gets, keeps and renews the logins of tool servers. They belong to the server's address. */
export function createLogins({ secrets, openLink, log, times = loginTimes }: LoginsOptions) {
  const listeners = new Map<string, Promise<LoginListener>>()
  /** By server: the login that was begun last. It knows its own verifier, whatever happens to the stored one. */
  const running = new Map<string, LoginProvider>()

  function recordsOf(endpoint: string) {
    const keyOf = (suffix: Suffix) => `mcp.oauth:${endpoint}:${suffix}`
    const get = (suffix: Suffix) => secrets.get(keyOf(suffix))
    return {
      get,
      async read<T>(suffix: Suffix): Promise<T | undefined> {
        try {
          return JSON.parse(await get(suffix) ?? 'null') ?? undefined
        }
        catch (error) {
          if (error instanceof SyntaxError)
            return undefined
          throw error
        }
      },
      set: (suffix: Suffix, value: unknown) => secrets.set(keyOf(suffix), typeof value === 'string' ? value : JSON.stringify(value)),
      async remove(...names: Suffix[]) {
        for (const suffix of names)
          await secrets.del(keyOf(suffix))
      },
    }
  }
  type Records = ReturnType<typeof recordsOf>

  async function readFlow(records: Records): Promise<Flow | undefined> {
    const flow = await records.read<Flow>('flow')
    const isValid = flow && (flow.status === 'pending' ? typeof flow.startedAt === 'number' : flow.status === 'incomplete' && typeof flow.updatedAt === 'number')
    return isValid ? flow : undefined
  }
  const isPending = (flow: Flow | undefined) => flow?.status === 'pending' && Date.now() - flow.startedAt < times.pending
  const markPending = (records: Records) => records.set('flow', { status: 'pending', startedAt: Date.now() } satisfies Flow)
  async function markIncomplete(records: Records) {
    await records.remove('pkce', 'lastAuthUrl')
    await records.set('flow', { status: 'incomplete', updatedAt: Date.now() } satisfies Flow)
  }

  /** One for each server: a later login keeps the address that the service knows, and an earlier tab still finds us. */
  function listenFor(endpoint: string, records: Records): Promise<LoginListener> {
    const listener = listeners.get(endpoint) ?? start().catch((error) => {
      listeners.delete(endpoint)
      throw error
    })
    listeners.set(endpoint, listener)
    return listener

    async function start() {
      const client = await records.read<{ redirect_uris?: string[] }>('client')
      const registered = URL.parse(client?.redirect_uris?.[0] ?? '')
      const port = registered && ['127.0.0.1', 'localhost'].includes(registered.hostname) ? Number(registered.port) : 0
      try {
        return await startLoginListener({ hostname: loopbackFor(endpoint), port, log })
      }
      catch (error) {
        if (!port)
          throw error
        // The registration names a port that another program has now.
        await records.remove('client')
        return startLoginListener({ hostname: loopbackFor(endpoint), log })
      }
    }
  }

  function createProvider(config: McpServerConfig, { scope = config.auth?.scope, redirectUrl }: { scope?: string, redirectUrl?: string } = {}): LoginProvider {
    const endpoint = endpointOf(config)
    const records = recordsOf(endpoint)
    const { clientId, clientSecret, redirectUrlOverride, dcrTokenEndpointAuthMethod } = config.auth?.type === 'oauth' ? config.auth : {}
    const isAutomatic = isAutomaticLogin(config)
    const own: { client?: OAuthClientInformationMixed, verifier?: string, scope?: string, redirectUrl?: string } = { redirectUrl }
    let isWanted = false

    const provider: LoginProvider = {
      isWanted: () => isWanted,
      get redirectUrl() {
        return (!isAutomatic && redirectUrlOverride) || own.redirectUrl || `http://${loopbackFor(endpoint)}:0${CALLBACK_PATH}`
      },
      get clientMetadata(): OAuthClientMetadata {
        return {
          application_type: 'native',
          token_endpoint_auth_method: dcrTokenEndpointAuthMethod || 'client_secret_post',
          client_name: applicationName,
          redirect_uris: [String(provider.redirectUrl)],
          grant_types: ['authorization_code', 'refresh_token'],
          response_types: ['code'],
          scope: scope || own.scope,
        } as OAuthClientMetadata
      },
      clientMetadataUrl: isAutomatic && hasAddress('assets') ? `${addressOf('assets')}/oauth/client-metadata.json` : undefined,

      async state() {
        const state = crypto.randomUUID()
        const listener = await listenFor(endpoint, records)
        listener.expect(state, { complete: async code => callbackPage(await provider.complete(code)), fail: () => markIncomplete(records) })
        return state
      },
      async clientInformation() {
        if (!isAutomatic && clientId)
          return { client_id: clientId, client_secret: clientSecret || undefined }
        return own.client ?? await records.read('client')
      },
      async saveClientInformation(client) {
        own.client = client
        await records.set('client', client)
      },
      tokens: () => records.read<OAuthTokens>('tokens'),
      async saveTokens(tokens) {
        // Another look at the login may have tidied the registration away, without which nothing is ever renewed.
        if (own.client)
          await records.set('client', own.client)
        await records.set('tokens', tokens)
        await records.set('tokens_meta', { savedAt: Date.now(), scope: tokens.scope })
        await records.remove('pkce', 'lastAuthUrl', 'flow')
        running.delete(endpoint)
        isWanted = false
      },
      async redirectToAuthorization(address) {
        // The server chooses it: it must not open a file or start a program here.
        if (!/^https?:$/.test(address.protocol))
          throw new Error('The server names an address for its login that is no web page')
        running.set(endpoint, provider)
        await records.set('lastAuthUrl', address.href)
        await markPending(records)
        openLink(address.href)
      },
      async saveCodeVerifier(verifier) {
        own.verifier = verifier
        await records.set('pkce', verifier)
      },
      codeVerifier: async () => own.verifier ?? await records.get('pkce') ?? '',
      async invalidateCredentials(kind) {
        if (kind === 'all' || kind === 'client')
          own.client = undefined
        if (kind === 'all' || kind === 'verifier')
          own.verifier = undefined
        await records.remove(...{ all: suffixes, client: ['client'], tokens: ['tokens', 'tokens_meta'], verifier: ['pkce'], discovery: ['discovery'] }[kind] as Suffix[])
      },
      /** The first thing that a login asks for. Servers without one never get here, and need no listener. */
      async discoveryState() {
        isWanted = true
        own.redirectUrl ??= (await listenFor(endpoint, records)).redirectUrl
        const state = await records.read<OAuthDiscoveryState>('discovery')
        own.scope = scopesOf(state)
        return state
      },
      async saveDiscoveryState(state) {
        own.scope = scopesOf(state)
        await records.set('discovery', state)
      },
      async complete(code) {
        const { resourceMetadataUrl } = await records.read<LoginContext>('ctx') ?? {}
        return completeLogin(provider, { endpoint, records, code, resourceMetadataUrl: URL.parse(resourceMetadataUrl ?? '') ?? undefined })
      },
    }
    return provider
  }

  async function completeLogin(provider: LoginProvider, { endpoint, records, code, resourceMetadataUrl }: { endpoint: string, records: Records, code: string, resourceMetadataUrl?: URL }): Promise<Completion> {
    await auth(provider, { serverUrl: endpoint, authorizationCode: code, resourceMetadataUrl, fetchFn: serverFetch })
    const access = await askForAccess(endpoint, records)
    if (access.kind === 'authorized')
      return { kind: 'authorized' }
    if (access.kind === 'denied')
      return { kind: 'denied', message: 'The login succeeded, but the service denied this account access to its tools. Check that the account has this access or the plan that it needs.' }
    if (access.kind === 'indeterminate')
      return { kind: 'unverified', message: 'Authorization completed, but MCP access could not be verified yet. Return to the app and try the tool once to confirm access.' }
    return await askForMore(provider, { endpoint, records, access, resourceMetadataUrl }) === 'REDIRECT'
      ? { kind: 'redirect', message: 'Additional permissions are required. Continue the new authorization step in your browser.' }
      : { kind: 'authorized' }
  }

  async function askForMore(provider: LoginProvider, { endpoint, records, access, resourceMetadataUrl }: { endpoint: string, records: Records, access: Extract<Access, { kind: 'needsScope' }>, resourceMetadataUrl?: URL }) {
    await records.remove('tokens', 'tokens_meta')
    await markPending(records)
    return auth(provider, { serverUrl: endpoint, scope: access.scope, resourceMetadataUrl: access.resourceMetadataUrl ?? resourceMetadataUrl, fetchFn: serverFetch })
  }

  /** Whether the server takes the stored login, and what it misses. */
  async function askForAccess(endpoint: string, records: Records): Promise<Access> {
    const token = (await records.read<OAuthTokens>('tokens'))?.access_token
    const response = token ? await greet(endpoint, token).catch(() => undefined) : undefined
    if (response?.ok)
      return { kind: 'authorized' }
    if (response?.status !== 403)
      return { kind: 'indeterminate' }
    const { error, scope, resourceMetadataUrl } = extractWWWAuthenticateParams(response)
    if (error !== 'insufficient_scope')
      return { kind: 'indeterminate' }
    return scope ? { kind: 'needsScope', scope, resourceMetadataUrl } : { kind: 'denied' }
  }

  async function providerFor(config: SessionServerConfig) {
    const type = config.auth?.type
    const hasHeader = Object.keys(config.headers ?? {}).some(name => name.toLowerCase() === 'authorization')
    if (type === 'none' || type === 'bearer' || (hasHeader && type !== 'oauth') || !URL.canParse(config.url ?? ''))
      return undefined

    const endpoint = endpointOf(config)
    const records = recordsOf(endpoint)
    if (!await records.get('tokens')) {
      if (isPending(await readFlow(records)))
        throw Object.assign(new Error('The login in your browser is not finished yet'), { needsLogin: true })
      if (isAutomaticLogin(config) && await records.get('client'))
        await records.remove('client', 'pkce', 'lastAuthUrl', 'flow')
    }
    const provider = createProvider(config)

    return {
      provider,
      /** Nothing when the login was not the reason. */
      async explainFailure(message: string): Promise<string | undefined> {
        if (message.includes('Server returned 403 after trying upscoping'))
          await recover()
        if (!provider.isWanted())
          return undefined
        return running.get(endpoint) === provider
          ? 'The server wants a login. Complete it in your browser, then try again.'
          : `The server wants a login: ${message}`
      },
    }

    async function recover() {
      try {
        const access = await askForAccess(endpoint, records)
        if (access.kind !== 'needsScope')
          return
        await askForMore(provider, { endpoint, records, access })
        log.info('Restarted OAuth authorization with broader scope for tool %s', config.toolId)
      }
      catch (error) {
        log.warn('Failed to restart insufficient-scope OAuth flow for tool %s: %s', config.toolId, describeError(error))
      }
    }
  }

  /** For whoever waits for the browser to open. */
  const promptFetch: FetchLike = (address, init) => serverFetch(address, { ...init, signal: AbortSignal.timeout(times.begin) })

  async function authorize(config: McpServerConfig): Promise<OAuthAnswer> {
    if (!isHttpServer(config))
      return { status: 400, message: 'Only HTTP tools support OAuth authorization' }
    let records: Records | undefined
    try {
      const endpoint = endpointOf(config)
      const response = await greet(endpoint, undefined, AbortSignal.timeout(times.begin))
      const asked = response.status === 401 ? extractWWWAuthenticateParams(response) : {}
      const resourceMetadataUrl = asked.resourceMetadataUrl ?? await findResourceMetadata(endpoint, promptFetch)
      if (!resourceMetadataUrl)
        return { status: 500, message: 'Failed to discover protected resource metadata (RFC9728). Server did not provide WWW-Authenticate resource_metadata and well-known discovery failed.' }

      records = recordsOf(endpoint)
      running.delete(endpoint)
      await records.remove(...suffixes)
      await records.set('ctx', { resourceMetadataUrl: resourceMetadataUrl.href, scope: asked.scope } satisfies LoginContext)
      await markPending(records)
      const provider = createProvider(config, { scope: asked.scope || config.auth?.scope })
      const result = await auth(provider, { serverUrl: endpoint, resourceMetadataUrl, scope: asked.scope, fetchFn: promptFetch })
      return { status: 200, message: result === 'REDIRECT' ? STARTED : 'Authorization completed without opening a browser.' }
    }
    catch (error) {
      await records?.remove('pkce', 'lastAuthUrl', 'flow').catch(() => {})
      log.warn('OAuth authorization failed: %s', describeError(error))
      return { status: 500, message: explainRefusal(error) }
    }
  }

  async function status(config: McpServerConfig) {
    const records = recordsOf(endpointOf(config))
    return { status: 200, body: { lastAuthUrl: await records.get('lastAuthUrl'), hasVerifier: !!await records.get('pkce') } }
  }

  async function reopen(config: McpServerConfig): Promise<OAuthAnswer> {
    const { body: { lastAuthUrl } } = await status(config)
    if (!lastAuthUrl)
      return authorize(config)
    openLink(lastAuthUrl)
    return { status: 200, message: 'Authorization URL reopened' }
  }

  async function finish(config: McpServerConfig, code: string): Promise<OAuthAnswer & { state: OAuthState }> {
    const endpoint = endpointOf(config)
    const records = recordsOf(endpoint)
    const begun = running.get(endpoint)
    if (!begun && !await records.get('ctx'))
      return { status: 400, message: 'No authorization context available', state: 'incomplete' }
    try {
      // Services take a code only under the address that the login was begun with.
      const redirectUrl = URL.parse(await records.get('lastAuthUrl') ?? '')?.searchParams.get('redirect_uri') ?? undefined
      const result = await (begun ?? createProvider(config, { redirectUrl })).complete(code)
      if (result.kind === 'authorized')
        return { status: 200, message: 'Authorization completed', state: 'authorized' }
      return { status: result.kind === 'denied' ? 403 : 200, message: result.message, state: result.kind === 'redirect' ? 'in_flight' : 'incomplete' }
    }
    catch (error) {
      log.warn('The code of a login was refused: %s', describeError(error))
      return { status: 500, message: describeError(error), state: 'incomplete' }
    }
  }

  async function reset(config: McpServerConfig): Promise<OAuthAnswer> {
    const endpoint = endpointOf(config)
    running.delete(endpoint)
    await recordsOf(endpoint).remove(...suffixes)
    return { status: 200, message: 'Authorization state cleared' }
  }

  async function check(config: McpServerConfig): Promise<{ status: number, body: OAuthCheck }> {
    if (!isHttpServer(config))
      return { status: 400, body: { state: 'unauthorized', hasTokens: false, hasVerifier: false } }
    const endpoint = endpointOf(config)
    const records = recordsOf(endpoint)
    const [lastAuthUrl, verifier, tokens, flow] = await Promise.all([records.get('lastAuthUrl'), records.get('pkce'), records.get('tokens'), readFlow(records)])
    const isBegun = !!(flow || verifier || lastAuthUrl)
    const answer = (body: Partial<OAuthCheck> & Pick<OAuthCheck, 'state'>) => ({ status: 200, body: { hasTokens: !!tokens, hasVerifier: false, ...body } })

    if (tokens) {
      if (isBegun)
        await records.remove('pkce', 'lastAuthUrl', 'flow')
      return answer({ hasVerifier: !!verifier, lastAuthUrl, ...await stateOfTokens(config, endpoint, records) })
    }
    if (isPending(flow))
      return answer({ state: 'in_flight', hasVerifier: !!verifier, lastAuthUrl })
    if (flow?.status === 'pending' || verifier || lastAuthUrl)
      await markIncomplete(records)
    return answer({ state: isBegun ? 'incomplete' : 'unauthorized' })
  }

  async function stateOfTokens(config: McpServerConfig, endpoint: string, records: Records): Promise<Pick<OAuthCheck, 'state' | 'verified'>> {
    const stored = await records.read<OAuthTokens>('tokens')
    if (!stored)
      return { state: 'authorized' }
    if (!stored.access_token)
      return { state: 'incomplete' }

    let isTaken = await isTokenTaken(endpoint, stored.access_token)
    if (isTaken === false && await refresh(config, endpoint, records)) {
      const renewed = (await records.read<OAuthTokens>('tokens'))?.access_token
      isTaken = renewed ? await isTokenTaken(endpoint, renewed) : false
    }
    return { state: isTaken === false ? 'unauthorized' : 'authorized', verified: isTaken }
  }

  /** Nothing when the server cannot say it now. */
  async function isTokenTaken(endpoint: string, token: string): Promise<boolean | undefined> {
    const response = await greet(endpoint, token, AbortSignal.timeout(times.verify)).catch(() => undefined)
    if (response?.ok)
      return true
    return response && [401, 403].includes(response.status) ? false : undefined
  }

  async function refresh(config: McpServerConfig, endpoint: string, records: Records): Promise<boolean> {
    const provider = createProvider(config)
    if (!(await records.read<OAuthTokens>('tokens'))?.refresh_token || !await provider.clientInformation())
      return false
    // A look at the state of a login never opens a browser, nor disturbs a login that runs.
    const quiet: OAuthClientProvider = Object.create(provider, {
      redirectToAuthorization: { value: async () => {} },
      saveCodeVerifier: { value: async () => {} },
      state: { value: undefined },
      discoveryState: { value: () => records.read('discovery') },
    })
    try {
      return await auth(quiet, { serverUrl: endpoint, fetchFn: serverFetch }) === 'AUTHORIZED'
    }
    catch (error) {
      log.warn('OAuth token refresh failed during status check for %s: %s', endpoint, describeError(error))
      return false
    }
  }

  return {
    providerFor,
    authorize,
    status,
    reopen,
    finish,
    reset,
    check,
    async stop() {
      for (const listener of listeners.values())
        await listener.then(({ stop }) => stop(), () => {})
    },
  }
}

function endpointOf({ url = '' }: McpServerConfig): string {
  if (!URL.canParse(url))
    throw new Error(`"${url}" is no web address`)
  return new URL(url).href
}

export function loopbackFor(endpoint: string): string {
  const { hostname } = new URL(endpoint)
  return WANT_LOCALHOST.some(domain => hostname === domain || hostname.endsWith(`.${domain}`)) ? 'localhost' : '127.0.0.1'
}

/** The program registers itself with the service, as long as the user gives no registration of their own. */
function isAutomaticLogin({ auth }: McpServerConfig): boolean {
  return auth?.type !== 'oauth' || auth.mode === 'oauth-dynamic' || (!auth.mode && !auth.clientId && !auth.clientSecret)
}

function scopesOf(state: OAuthDiscoveryState | undefined): string | undefined {
  return [state?.resourceMetadata?.scopes_supported, state?.authorizationServerMetadata?.scopes_supported].find(scopes => scopes?.length)?.join(' ')
}

function callbackPage(result: Completion): CallbackPage {
  switch (result.kind) {
    case 'authorized': return { status: 200, title: 'Authorization complete.', message: 'You may close this window.' }
    case 'redirect': return { status: 200, title: 'Additional authorization required.', message: result.message }
    case 'denied': return failed(403, result.message)
    case 'unverified': return { status: 202, title: 'Authorization completed, but access could not be verified yet.', message: result.message }
  }
}

/** Begins a session as a client does, only to see whether the server lets us in. */
async function greet(endpoint: string, token?: string, signal?: AbortSignal): Promise<Response> {
  const response = await serverFetch(endpoint, {
    method: 'POST',
    headers: { 'Accept': 'application/json, text/event-stream', 'Content-Type': 'application/json', ...token && { Authorization: `Bearer ${token}` } },
    body: JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'initialize', params: { protocolVersion: '2025-03-26', capabilities: {}, clientInfo: { name: applicationName, version: applicationVersion } } }),
    signal,
  })
  await response.body?.cancel()
  return response
}

async function findResourceMetadata(endpoint: string, request: FetchLike): Promise<URL | undefined> {
  const { pathname, origin } = new URL(endpoint)
  for (const path of new Set([pathname.replace(/\/$/, ''), ''])) {
    const address = new URL(`/.well-known/oauth-protected-resource${path}`, origin)
    const response = await request(address, { headers: { Accept: 'application/json' } }).catch(() => undefined)
    await response?.body?.cancel()
    if (response?.ok)
      return address
  }
}

function explainRefusal(error: unknown): string {
  const message = describeError(error)
  if (error instanceof OAuthError && error.errorCode === 'invalid_client_metadata' && message.includes('token_endpoint_auth_method none'))
    return 'This server requires "Public client". Select it under Advanced compatibility, save, and retry.'
  if (['[object Response]', 'Invalid OAuth error response', '403', 'Forbidden', 'registration'].some(sign => message.includes(sign)))
    return 'Dynamic OAuth registration failed. This server requires pre-registered OAuth credentials. Switch to "OAuth 2.0" mode and provide your client ID and secret from the server\'s developer settings.'
  return message || 'Authorization failed'
}
