/*
 * Trades the code from the browser for tokens, then asks the server itself whether it accepts
 * them, since an exchange that succeeds does not yet prove access. The answer becomes a
 * `Completion`, which `callbackPage` turns into the page for the browser. Where the server wants
 * more scope, `askForMore` drops the tokens and sends the same provider through a new login, so
 * one completed login can lead straight into the next.
 */
import type { OAuthClientProvider } from '@modelcontextprotocol/sdk/client/auth.js'
import type { Access } from '../serverAccess.ts'
import type { CallbackPage } from './loginListener.ts'
import type { LoginRecords } from './loginRecords.ts'
import { auth } from '@modelcontextprotocol/sdk/client/auth.js'
import { askForAccess } from '../serverAccess.ts'
import { serverFetch } from '../serverFetch.ts'
import { failed } from './loginListener.ts'
import { markPending } from './loginRecords.ts'
import { loginTexts } from './loginTexts.ts'

export type Completion = { kind: 'authorized' } | { kind: 'redirect' | 'denied' | 'unverified', message: string }

interface LoginDetails { endpoint: string, records: LoginRecords, resourceMetadataUrl?: URL }

/** Exchanges the code with which the user's browser comes back, and sees whether the server takes the login. */
export async function completeLogin(
  provider: OAuthClientProvider,
  { endpoint, records, code, resourceMetadataUrl }: LoginDetails & { code: string },
): Promise<Completion> {
  await auth(provider, { serverUrl: endpoint, authorizationCode: code, resourceMetadataUrl, fetchFn: serverFetch(endpoint) })
  const access = await askForAccess(endpoint, records)
  if (access.kind === 'authorized')
    return { kind: 'authorized' }
  if (access.kind === 'denied')
    return { kind: 'denied', message: loginTexts.denied }
  if (access.kind === 'indeterminate')
    return { kind: 'unverified', message: loginTexts.unverifiedHelp }
  // `askForMore` passes on the library's result: `REDIRECT` means that the user must go through
  // the browser again, anything else that the login is already settled.
  return await askForMore(provider, { endpoint, records, access, resourceMetadataUrl }) === 'REDIRECT'
    ? { kind: 'redirect', message: loginTexts.moreHelp }
    : { kind: 'authorized' }
}

/** Begins another login, for the permissions that this one misses. */
export async function askForMore(
  provider: OAuthClientProvider,
  { endpoint, records, access, resourceMetadataUrl }: LoginDetails & { access: Extract<Access, { kind: 'needsScope' }> },
) {
  // With a refresh token in the store, `auth` would try to renew the old login instead of asking
  // the user for the wider scope. The registration in `client` stays and is used again.
  await records.remove('tokens', 'tokens_meta')
  // From here on a session that finds no tokens reports an unfinished login instead of starting
  // its own.
  await markPending(records)
  return auth(provider, {
    serverUrl: endpoint,
    scope: access.scope,
    resourceMetadataUrl: access.resourceMetadataUrl ?? resourceMetadataUrl,
    fetchFn: serverFetch(endpoint),
  })
}

export function callbackPage(result: Completion): CallbackPage {
  switch (result.kind) {
    case 'authorized': return { status: 200, title: loginTexts.complete, message: loginTexts.close }
    case 'redirect': return { status: 200, title: loginTexts.more, message: result.message }
    case 'denied': return failed(403, result.message)
    case 'unverified': return { status: 202, title: loginTexts.unverified, message: result.message }
  }
}
