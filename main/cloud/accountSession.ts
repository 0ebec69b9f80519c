import type { SecureStore } from '#main/shell/secureStore.ts'
import type { AccountSession } from '#shared/channels/signIn.ts'
import pLimit from 'p-limit'
import { z } from 'zod'
import { outsideFetch } from '#main/shell/outsideFetch.ts'
import { addressOf } from '#shared/addresses.ts'

const KEY_START = 'account.'
const KEY = `${KEY_START}session`
const ANSWERS_KEY = `${KEY_START}answers`
const TIME_LIMIT_MS = 30_000

const accountSession = z.object({ accessToken: z.string().min(1), role: z.string() })
const failure = z.object({ message: z.unknown(), error: z.unknown(), statusMessage: z.unknown() }).partial()

/** What proves to the account service that this program began the sign-in. */
export interface SsoExchangePayload { code: string, codeVerifier: string, redirectUri: string, email: string, nonce: string }

/** The service redeems the code with the identity provider; we never see that one's tokens. */
async function exchangeCode(payload: SsoExchangePayload, signal: AbortSignal): Promise<AccountSession> {
  const response = await outsideFetch(`${addressOf('accountApi')}/auth/sso`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(payload),
    signal: AbortSignal.any([signal, AbortSignal.timeout(TIME_LIMIT_MS)]),
  }).catch((cause) => {
    throw new Error('The account service does not answer.', { cause })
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
  // Nothing may be stored for a session that has ended meanwhile.
  const inTurn = pLimit(1)

  async function read(): Promise<AccountSession | undefined> {
    const stored = await secrets.get(KEY)
    return stored === undefined ? undefined : accountSession.parse(JSON.parse(stored))
  }

  return {
    /** Once the user has given up, a later answer no longer signs them in. */
    async begin(payload: SsoExchangePayload, signal: AbortSignal): Promise<AccountSession> {
      const session = await exchangeCode(payload, signal)
      await inTurn(async () => {
        signal.throwIfAborted()
        await secrets.del(ANSWERS_KEY)
        await secrets.set(KEY, JSON.stringify(session))
      })
      return session
    },
    read,
    readAnswers: async (): Promise<Record<string, unknown>> => JSON.parse(await secrets.get(ANSWERS_KEY) ?? '{}'),
    /** Stores nothing when the session is over: the page may send its answers late. */
    keepAnswers: ({ accessToken, answers }: { accessToken: string, answers: Record<string, unknown> }): Promise<void> => inTurn(async () => {
      if ((await read())?.accessToken === accessToken)
        await secrets.set(ANSWERS_KEY, JSON.stringify(answers))
    }),
    end: (): Promise<void> => inTurn(() => secrets.delBelow(KEY_START)),
  }
}
