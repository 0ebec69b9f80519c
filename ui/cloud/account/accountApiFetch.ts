/*
 * Sends one request to the account service through the desktop's fetch, with a bearer token when
 * somebody is signed in. The reply comes back as parsed JSON that nobody has checked yet, so
 * callers put their own zod schema over it. A status outside 200 to 299 becomes an
 * AccountApiError, which carries the status and the service's text for callers to tell cases
 * apart.
 */
import { addressOf } from '#shared/addresses.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { getDesktopFetch } from '#ui/core/network/desktopFetch.ts'
import { getAccountAuthHeaders } from './accountSessionStore.ts'

const TIMEOUT_MS = 30_000

interface AccountRequest {
  method?: 'GET' | 'POST' | 'PATCH' | 'PUT' | 'DELETE'
  /** Sent as JSON. */
  body?: unknown
  signal?: AbortSignal
}

export class AccountApiError extends Error {
  override name = 'AccountApiError'
  status: number
  data: { statusMessage?: string }

  constructor(status: number, statusMessage?: string) {
    super(statusMessage || `The account service answered ${status}`)
    this.status = status
    this.data = { statusMessage }
  }
}

/** Asks the account service as the signed-in user. Answers its JSON, or nothing when the answer is empty. */
export async function accountApiFetch(path: string, { method = 'GET', body, signal }: AccountRequest = {}): Promise<unknown> {
  // The clock starts here, so waiting for the session's token below uses up part of the time.
  const timeout = AbortSignal.timeout(TIMEOUT_MS)
  const response = await getDesktopFetch()!(`${addressOf('accountApi')}/${path.replace(/^\/+/, '')}`, {
    method,
    headers: { ...body !== undefined && { 'Content-Type': 'application/json' }, ...await getAccountAuthHeaders() },
    body: body === undefined ? undefined : JSON.stringify(body),
    signal: signal ? AbortSignal.any([timeout, signal]) : timeout,
  })
  // Read before the status is checked, because a refusal carries its reason in the body too.
  const answer = tryParseJson(await response.text())
  if (response.ok)
    return answer ?? undefined
  const { statusMessage, message } = (answer ?? {}) as Record<string, unknown>
  throw new AccountApiError(response.status, [statusMessage, message].find(text => typeof text === 'string'))
}
