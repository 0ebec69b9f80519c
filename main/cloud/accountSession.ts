import type { AccountSession } from '#shared/channels/signIn.ts'
import type { SecureStore } from '../shell/secrets/secureStore.ts'
import { z } from 'zod'
import { addressOf } from '#shared/addresses.ts'
import { outsideFetch } from '../shell/outsideFetch.ts'

const KEY = 'account.session'
const TIME_LIMIT_MS = 30_000

const accountSession = z.object({ accessToken: z.string().min(1), role: z.string() })
const failure = z.object({ message: z.unknown(), error: z.unknown(), statusMessage: z.unknown() }).partial()

/** What proves to the account service that this program began the sign-in. */
export interface SsoExchangePayload { code: string, codeVerifier: string, redirectUri: string, email: string, nonce: string }

/** The service redeems the code with the identity provider; we never see that one's tokens. */
async function exchangeCode(payload: SsoExchangePayload): Promise<AccountSession> {
  const response = await outsideFetch(`${addressOf('accountApi')}/auth/sso`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(payload),
    signal: AbortSignal.timeout(TIME_LIMIT_MS),
  })
  const body: unknown = await response.json().catch(() => undefined)
  if (!response.ok) {
    const { message, error, statusMessage } = failure.safeParse(body).data ?? {}
    throw new Error(String(message || error || statusMessage || response.statusText || 'Failed to send SSO login code'))
  }
  const session = accountSession.safeParse(body)
  if (!session.success)
    throw new Error('The account service did not return a valid answer.')
  return session.data
}

/** Who is signed in on this device, among its secrets. */
export function createAccountSession(secrets: SecureStore) {
  return {
    async begin(payload: SsoExchangePayload): Promise<AccountSession> {
      const session = await exchangeCode(payload)
      await secrets.set(KEY, JSON.stringify(session))
      return session
    },
    async read(): Promise<AccountSession | undefined> {
      const stored = await secrets.get(KEY)
      return stored === undefined ? undefined : accountSession.parse(JSON.parse(stored))
    },
    end: () => secrets.del(KEY),
  }
}
