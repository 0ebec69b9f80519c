/*
 * Implements the provider interface through which the MCP library runs an OAuth login for one
 * server. The library first calls `discoveryState`, which notes that a login is wanted and gets a
 * listener; later it obtains a client, a state and a verifier, and `redirectToAuthorization` opens
 * the browser. When the browser returns, the listener calls `complete`, and `saveTokens` clears
 * what only the running login needed. Values are kept both in the stored records, which sessions
 * for the same endpoint share, and in `own`, which belongs to this provider alone.
 */
import type { OAuthDiscoveryState } from '@modelcontextprotocol/sdk/client/auth.js'
import type { OAuthClientInformationMixed, OAuthClientMetadata, OAuthTokens } from '@modelcontextprotocol/sdk/shared/auth.js'
import type { McpServerConfig } from '#shared/tools/mcpServerConfig.ts'
import type { LoginBasics, LoginProvider } from './loginBasics.ts'
import type { LoginContext, RecordName } from './loginRecords.ts'
import { applicationName } from '#main/shell/identity.ts'
import { assertMayLead } from '#main/shell/outsideFetch.ts'
import { addressOf, hasAddress } from '#shared/addresses.ts'
import { callbackPage, completeLogin } from './completeLogin.ts'
import { loopbackFor } from './listenForLogins.ts'
import { CALLBACK_PATH } from './loginListener.ts'
import { ALL_RECORDS, endpointOf, markIncomplete, markPending, recordsOf } from './loginRecords.ts'

/** The program registers itself with the service, as long as the user gives no registration of their own. */
export function isAutomaticLogin({ auth }: McpServerConfig): boolean {
  // Without a mode, the presence of an id or secret decides: `oauth` with a `clientId` is not
  // automatic, `oauth` with neither is. A mode other than `oauth-dynamic` is not automatic even
  // when both are missing.
  return auth?.type !== 'oauth' || auth.mode === 'oauth-dynamic' || (!auth.mode && !auth.clientId && !auth.clientSecret)
}

function scopesOf(state: OAuthDiscoveryState | undefined): string | undefined {
  // The resource's own scopes go before those of the authorization server, and an empty list
  // counts as none: `[]` and `['read', 'write']` give `read write`.
  return [state?.resourceMetadata?.scopes_supported, state?.authorizationServerMetadata?.scopes_supported].find(scopes => scopes?.length)?.join(' ')
}

/** Answers what the protocol's library asks while it logs in to a server, and keeps what it learns. */
export function createLoginProvider(
  { secrets, openLink, running, listenFor }: LoginBasics,
  config: McpServerConfig,
  { scope = config.auth?.scope, redirectUrl }: { scope?: string, redirectUrl?: string } = {},
): LoginProvider {
  const endpoint = endpointOf(config)
  const records = recordsOf(secrets, endpoint)
  const { clientId, clientSecret, redirectUrlOverride, dcrTokenEndpointAuthMethod } = config.auth?.type === 'oauth' ? config.auth : {}
  const isAutomatic = isAutomaticLogin(config)
  // Copies in memory win over the stored records, because another login to the same endpoint may
  // overwrite or remove those. A code can only be exchanged with the verifier its own login began
  // with.
  const own: { client?: OAuthClientInformationMixed, verifier?: string, scope?: string, redirectUrl?: string } = { redirectUrl }
  let isWanted = false

  const provider: LoginProvider = {
    isWanted: () => isWanted,
    get redirectUrl() {
      // The override counts only for a registration of the user's own. Port 0 is a placeholder
      // until `discoveryState` has learned the listener's real address.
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

    // Ties the browser's return to this very provider, and so to the verifier in `own`, even if
    // another login to the server has begun since.
    async state() {
      const state = crypto.randomUUID()
      const listener = await listenFor(endpoint, records)
      listener.expect(state, { complete: async code => callbackPage(await provider.complete(code)), fail: () => markIncomplete(records) })
      return state
    },
    async clientInformation() {
      if (!isAutomatic && clientId)
        return { client_id: clientId, client_secret: clientSecret || undefined }
      // When this yields nothing, the library has to obtain a registration before it can go on.
      return own.client ?? await records.read('client')
    },
    async saveClientInformation(client) {
      own.client = client
      await records.set('client', client)
    },
    tokens: () => records.read<OAuthTokens>('tokens'),
    async saveTokens(tokens) {
      // Another session may have removed the registration meanwhile, without which no login can be renewed.
      if (own.client)
        await records.set('client', own.client)
      await records.set('tokens', tokens)
      await records.set('tokens_meta', { savedAt: Date.now(), scope: tokens.scope })
      // The verifier, the address and the pending mark serve a single login. With `flow` gone,
      // later sessions no longer see a login under way.
      await records.remove('pkce', 'lastAuthUrl', 'flow')
      running.delete(endpoint)
      isWanted = false
    },
    async redirectToAuthorization(address) {
      // The server chooses this address, which must not open a file or start a program here.
      if (!/^https?:$/.test(address.protocol))
        throw new Error('The server names an address for its login that is no web page')
      // This check comes before any record is written: if it rejects, no login counts as begun and
      // no browser opens.
      await assertMayLead(endpoint, address.href)
      // The provider is entered before the link opens, so `finish` and `explainFailure` find it
      // however fast the user is. It replaces an earlier login to the same endpoint.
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
      // `own` and the records must be cleared together for a client or verifier, or the copy in
      // memory would bring the rejected value back.
      await records.remove(
        ...{ all: ALL_RECORDS, client: ['client'], tokens: ['tokens', 'tokens_meta'], verifier: ['pkce'], discovery: ['discovery'] }[kind] as RecordName[],
      )
    },
    /** The library asks for this first, and only when the server wants a login: only then is a listener needed. */
    async discoveryState() {
      // `explainFailure` reads this flag to tell a failure caused by a missing login from any
      // other.
      isWanted = true
      // An address given at creation is kept, and then no listener is started here.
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
      // `URL.parse` gives null for a missing or malformed address, which is passed on as
      // undefined.
      return completeLogin(provider, { endpoint, records, code, resourceMetadataUrl: URL.parse(resourceMetadataUrl ?? '') ?? undefined })
    },
  }
  return provider
}
