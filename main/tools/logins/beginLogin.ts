/*
 * Starts an OAuth login for an HTTP tool server and answers with a status and a message. A
 * greeting without a token shows what the server asks for, and the address of its resource
 * metadata comes from that reply or from well-known paths. Kept records are wiped only once
 * discovery has found something, then the new context and the pending mark are stored before the
 * SDK's auth runs. Errors on the way are logged and turned into advice for the user.
 */
import type { FetchLike } from '@modelcontextprotocol/sdk/shared/transport.js'
import type { OAuthAnswer } from '#shared/channels/tools.ts'
import type { McpServerConfig } from '#shared/tools/mcpServerConfig.ts'
import type { LoginBasics } from './loginBasics.ts'
import type { LoginContext, LoginRecords } from './loginRecords.ts'
import { auth, discoverAuthorizationServerMetadata, extractWWWAuthenticateParams } from '@modelcontextprotocol/sdk/client/auth.js'
import { OAuthError } from '@modelcontextprotocol/sdk/server/auth/errors.js'
import { describeError } from '#shared/tools/describeError.ts'
import { isHttpServer } from '../connectServer.ts'
import { greet } from '../serverAccess.ts'
import { serverFetch } from '../serverFetch.ts'
import { createLoginProvider } from './loginProvider.ts'
import { ALL_RECORDS, endpointOf, markPending, recordsOf } from './loginRecords.ts'

const STARTED = 'Authorization flow started. Complete it in your browser.'

/**
 * Tries the path-specific address first, then the one for the whole host. An endpoint path of
 * `/mcp/` gives the suffixes `/mcp` and an empty one; for `/` both are empty, and the Set leaves a
 * single request.
 */
async function findResourceMetadata(endpoint: string, request: FetchLike): Promise<URL | undefined> {
  const { pathname, origin } = new URL(endpoint)
  for (const path of new Set([pathname.replace(/\/$/, ''), ''])) {
    const address = new URL(`/.well-known/oauth-protected-resource${path}`, origin)
    // A failed request counts as not found, so the next address still gets its turn.
    const response = await request(address, { headers: { Accept: 'application/json' } }).catch(() => undefined)
    // Only the status matters here, so the unread body is cancelled to free the connection.
    await response?.body?.cancel()
    if (response?.ok)
      return address
  }
}

function explainRefusal(error: unknown): string {
  const message = describeError(error)
  // Must come before the broader test below, which would catch a message that also contains
  // 'registration' and give other advice.
  if (error instanceof OAuthError && error.errorCode === 'invalid_client_metadata' && message.includes('token_endpoint_auth_method none'))
    return 'This server requires "Public client". Select it under Advanced compatibility, save, and retry.'
  if (['[object Response]', 'Invalid OAuth error response', '403', 'Forbidden', 'registration'].some(sign => message.includes(sign)))
    return 'Dynamic OAuth registration failed. This server requires pre-registered OAuth credentials. Switch to "OAuth 2.0" mode and provide your client ID and secret from the server\'s developer settings.'
  return message || 'Authorization failed'
}

/** Begins a login anew, whatever is kept of an earlier one, and opens it in the user's browser. */
export async function beginLogin(basics: LoginBasics, config: McpServerConfig): Promise<OAuthAnswer> {
  const { secrets, log, times, running } = basics
  if (!isHttpServer(config))
    return { status: 400, message: 'Only HTTP tools support OAuth authorization' }
  // Stays undefined until discovery has succeeded, so a failure before that leaves the records of
  // an earlier login untouched.
  let records: LoginRecords | undefined
  try {
    const endpoint = endpointOf(config)
    // Has a time limit, since the user waits for the browser to open.
    const promptFetch: FetchLike = (address, init) => serverFetch(endpoint)(address, { ...init, signal: AbortSignal.timeout(times.begin) })
    const response = await greet(endpoint, undefined, AbortSignal.timeout(times.begin))
    // Only a 401 is read for a challenge. After other statuses `asked` is empty, and the
    // well-known lookup has to find the metadata.
    const asked = response.status === 401 ? extractWWWAuthenticateParams(response) : {}
    const resourceMetadataUrl = asked.resourceMetadataUrl ?? await findResourceMetadata(endpoint, promptFetch)
    // Older servers describe their login only at the root of their host.
    if (!resourceMetadataUrl && !await discoverAuthorizationServerMetadata(new URL('/', endpoint), { fetchFn: promptFetch }).catch(() => undefined)) {
      return {
        status: 500,
        message: 'Failed to discover protected resource metadata (RFC9728). Server did not provide WWW-Authenticate resource_metadata and well-known discovery failed.',
      }
    }

    records = recordsOf(secrets, endpoint)
    running.delete(endpoint)
    // Wiping comes before the writes below, so that it cannot take the new context or the pending
    // mark with it.
    await records.remove(...ALL_RECORDS)
    await records.set('ctx', { resourceMetadataUrl: resourceMetadataUrl?.href, scope: asked.scope } satisfies LoginContext)
    await markPending(records)
    const provider = createLoginProvider(basics, config, { scope: asked.scope || config.auth?.scope })
    const result = await auth(provider, { serverUrl: endpoint, resourceMetadataUrl, scope: asked.scope, fetchFn: promptFetch })
    // Status 200 with 'REDIRECT' means only that the login has begun; the user still has to finish
    // it in the browser.
    return { status: 200, message: result === 'REDIRECT' ? STARTED : 'Authorization completed without opening a browser.' }
  }
  catch (error) {
    // Without this, checkLogin would take the leftovers for a login that was begun. A failing
    // cleanup is swallowed so that the first error is the one reported.
    await records?.remove('pkce', 'lastAuthUrl', 'flow').catch(() => {})
    log.warn('OAuth authorization failed: %s', describeError(error))
    return { status: 500, message: explainRefusal(error) }
  }
}
