/*
 * Asks a server whether it still takes the login stored for it, by sending the first request of a
 * session and judging the reply. The stored access token goes out with `greet`, and `askForAccess`
 * sorts the status, and for a 403 also the WWW-Authenticate header, into an `Access`.
 */
import type { OAuthTokens } from '@modelcontextprotocol/sdk/shared/auth.js'
import type { LoginRecords } from './logins/loginRecords.ts'
import { extractWWWAuthenticateParams } from '@modelcontextprotocol/sdk/client/auth.js'
import { applicationName, applicationVersion } from '#main/shell/identity.ts'
import { serverFetch } from './serverFetch.ts'

export type Access = { kind: 'authorized' } | { kind: 'indeterminate' } | { kind: 'denied' } | { kind: 'needsScope', scope: string, resourceMetadataUrl?: URL }

/** Begins a session as a client does, only to see whether the server lets us in. */
export async function greet(endpoint: string, token?: string, signal?: AbortSignal): Promise<Response> {
  const response = await serverFetch(endpoint)(endpoint, {
    method: 'POST',
    headers: { 'Accept': 'application/json, text/event-stream', 'Content-Type': 'application/json', ...token && { Authorization: `Bearer ${token}` } },
    body: JSON.stringify({
      jsonrpc: '2.0',
      id: 1,
      method: 'initialize',
      params: { protocolVersion: '2025-03-26', capabilities: {}, clientInfo: { name: applicationName, version: applicationVersion } },
    }),
    signal,
  })
  // The body may be an event stream that stays open. Cancelling it frees the connection, so
  // callers can use only the status and the headers.
  await response.body?.cancel()
  return response
}

/** Whether the server takes the stored login, and what it misses. */
export async function askForAccess(endpoint: string, records: LoginRecords): Promise<Access> {
  const token = (await records.read<OAuthTokens>('tokens'))?.access_token
  const response = token ? await greet(endpoint, token).catch(() => undefined) : undefined
  if (response?.ok)
    return { kind: 'authorized' }
  // No token, a failed request, a 401 and a 500 all end here, as none of them proves that the
  // login lacks a right.
  if (response?.status !== 403)
    return { kind: 'indeterminate' }
  const { error, scope, resourceMetadataUrl } = extractWWWAuthenticateParams(response)
  if (error !== 'insufficient_scope')
    return { kind: 'indeterminate' }
  return scope ? { kind: 'needsScope', scope, resourceMetadataUrl } : { kind: 'denied' }
}
