import type { FetchLike } from '@modelcontextprotocol/sdk/shared/transport.js'
import { outsideFetch } from '#main/shell/outsideFetch.ts'
import { guardedAnswer } from './guardedAnswer.ts'

/** For each step of a login: calls wait for it, and so does the server's next start. */
const LOGIN_LIMIT_MS = 30_000

/** How long a chat whose old login was refused still gets the renewed one. */
const RENEWAL_KEPT_MS = 60_000

const renewals = new Map<string, Promise<Response>>()

/** The protocol's library reads the errors of a login only from the runtime's own kind of response. */
async function send(address: string | URL, init: RequestInit | undefined, namedBy: string): Promise<Response> {
  const response = await outsideFetch(String(address), { ...init as object, namedBy })
  const { status, statusText, headers } = response
  return new Response(guardedAnswer(response, init?.body), { status, statusText, headers: [...headers] })
}

/** Reads the whole answer, so that a connection that breaks fails for all who share it. */
const whole = async (response: Response) => new Response(await response.text() || null, response)

/**
 * The web's way to the server that the user named, and to where that sends us for its login, by the
 * system's proxy and without a limit for long calls. Many services take a refresh token only once:
 * two chats that renew the same login at once get the same answer.
 */
export function serverFetch(endpoint: string): FetchLike {
  return async (address, init) => {
    if (URL.parse(String(address))?.href === URL.parse(endpoint)?.href)
      return send(address, init, endpoint)

    const limited = { ...init, signal: init?.signal ?? AbortSignal.timeout(LOGIN_LIMIT_MS) }
    const form = init?.body instanceof URLSearchParams ? init.body : undefined
    const refreshToken = form?.get('grant_type') === 'refresh_token' && form.get('refresh_token')
    if (!refreshToken)
      return send(address, limited, endpoint)

    const key = `${address} ${refreshToken}`
    const renewal = renewals.get(key) ?? send(address, limited, endpoint).then(whole)
    renewals.set(key, renewal)
    const response = await renewal.catch((error) => {
      renewals.delete(key)
      throw error
    })
    if (response.ok)
      setTimeout(() => renewals.delete(key), RENEWAL_KEPT_MS).unref()
    else
      renewals.delete(key)
    return response.clone()
  }
}
