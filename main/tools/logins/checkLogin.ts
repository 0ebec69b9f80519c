/*
 * Reports how far a login has come from its kept records and, when there are tokens, from the
 * server's reaction to them. Tokens outrank traces of an unfinished login, which decide the state
 * only when no tokens are kept. The check also writes: it clears leftovers beside tokens, marks a
 * stalled login incomplete, and may renew a refused token. For HTTP servers, unreadable records
 * are answered with status 200 too.
 */
import type { OAuthClientProvider } from '@modelcontextprotocol/sdk/client/auth.js'
import type { OAuthTokens } from '@modelcontextprotocol/sdk/shared/auth.js'
import type { OAuthCheck } from '#shared/channels/tools.ts'
import type { McpServerConfig } from '#shared/tools/mcpServerConfig.ts'
import type { LoginBasics } from './loginBasics.ts'
import type { LoginRecords } from './loginRecords.ts'
import { auth } from '@modelcontextprotocol/sdk/client/auth.js'
import { describeError } from '#shared/tools/describeError.ts'
import { isHttpServer } from '../connectServer.ts'
import { greet } from '../serverAccess.ts'
import { serverFetch } from '../serverFetch.ts'
import { createLoginProvider } from './loginProvider.ts'
import { endpointOf, isPending, markIncomplete, readFlow, recordsOf } from './loginRecords.ts'

/** Whether the server takes a token; nothing when it cannot say so now. */
async function isTokenTaken(endpoint: string, token: string, timeoutMs: number): Promise<boolean | undefined> {
  // A timeout or network error becomes undefined, so an outage is not mistaken for a refusal.
  const response = await greet(endpoint, token, AbortSignal.timeout(timeoutMs)).catch(() => undefined)
  if (response?.ok)
    return true
  // Only 401 and 403 count as a refusal. A 503, for instance, gives undefined, which stateOfTokens
  // reports as authorized but unverified, without a refresh.
  return response && [401, 403].includes(response.status) ? false : undefined
}

/**
 * Tells only whether renewal worked; the caller reads the new token from the records afterwards.
 */
async function refresh(basics: LoginBasics, config: McpServerConfig, endpoint: string, records: LoginRecords): Promise<boolean> {
  const provider = createLoginProvider(basics, config)
  // Without a refresh token or a known client, auth would move on to a new authorization or a
  // registration, so the attempt ends here.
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
    // If the SDK falls back to a new authorization, the silenced redirect does nothing and the
    // result is 'REDIRECT', which counts as not refreshed.
    return await auth(quiet, { serverUrl: endpoint, fetchFn: serverFetch(endpoint) }) === 'AUTHORIZED'
  }
  catch (error) {
    basics.log.warn('OAuth token refresh failed during status check for %s: %s', endpoint, describeError(error))
    return false
  }
}

async function stateOfTokens(
  basics: LoginBasics,
  config: McpServerConfig,
  endpoint: string,
  records: LoginRecords,
): Promise<Pick<OAuthCheck, 'state' | 'verified'>> {
  const stored = await records.read<OAuthTokens>('tokens')
  if (!stored)
    return { state: 'authorized' }
  if (!stored.access_token)
    return { state: 'incomplete' }

  const { verify } = basics.times
  let isTaken = await isTokenTaken(endpoint, stored.access_token, verify)
  // Strictly false, since undefined says nothing against the token. A token answered with 401,
  // then renewed and answered with 200, ends as authorized with `verified` true; if the refresh
  // fails, `isTaken` stays false and the state is unauthorized.
  if (isTaken === false && await refresh(basics, config, endpoint, records)) {
    const renewed = (await records.read<OAuthTokens>('tokens'))?.access_token
    isTaken = renewed ? await isTokenTaken(endpoint, renewed, verify) : false
  }
  return { state: isTaken === false ? 'unauthorized' : 'authorized', verified: isTaken }
}

/** How far a login is, and whether the server still takes it. */
export async function checkLogin(basics: LoginBasics, config: McpServerConfig): Promise<{ status: number, body: OAuthCheck }> {
  if (!isHttpServer(config))
    return { status: 400, body: { state: 'unauthorized', hasTokens: false, hasVerifier: false } }
  const endpoint = endpointOf(config)
  const records = recordsOf(basics.secrets, endpoint)
  // One failing read makes the whole result undefined, which is then answered like a login that
  // was never begun.
  const kept = await Promise.all([records.get('lastAuthUrl'), records.get('pkce'), records.get('tokens'), readFlow(records)]).catch((error) => {
    basics.log.warn('The login for %s cannot be read: %s', endpoint, describeError(error))
  })
  if (!kept)
    return { status: 200, body: { state: 'unauthorized', hasTokens: false, hasVerifier: false } }
  const [lastAuthUrl, verifier, tokens, flow] = kept
  const isBegun = !!(flow || verifier || lastAuthUrl)
  // The spread comes last, so each case can override the defaults.
  const answer = (body: Partial<OAuthCheck> & Pick<OAuthCheck, 'state'>) => ({ status: 200, body: { hasTokens: !!tokens, hasVerifier: false, ...body } })

  if (tokens) {
    // The values were read before this removal, so this answer can still show a verifier that the
    // next check no longer finds.
    if (isBegun)
      await records.remove('pkce', 'lastAuthUrl', 'flow')
    return answer({ hasVerifier: !!verifier, lastAuthUrl, ...await stateOfTokens(basics, config, endpoint, records) })
  }
  // Tested before the marking below, so that a login still counted as pending is not marked
  // incomplete.
  if (isPending(flow, basics.times.pending))
    return answer({ state: 'in_flight', hasVerifier: !!verifier, lastAuthUrl })
  // A flow with another status and no verifier or address needs no new mark, yet it is still
  // answered as incomplete, because `isBegun` counts any flow.
  if (flow?.status === 'pending' || verifier || lastAuthUrl)
    await markIncomplete(records)
  return answer({ state: isBegun ? 'incomplete' : 'unauthorized' })
}
