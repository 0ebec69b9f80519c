/*
 * Talks HTTP to the Halyx server: asks for its version, opens a pairing request and revokes a
 * token. Calls go through exchange, which sets a time limit and does not follow redirects, and
 * JSON that comes back is checked against a schema before its values are used. Failures leave as
 * HalyxServiceError with a code. Revocation runs detect first, so the token is not sent to a
 * program that does not identify itself as this server.
 */
import type { RequestInit } from 'undici'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { HalyxVersionInfo, TokenRevocationResult } from '#shared/channels/pairing.ts'
import { outsideFetch } from '#main/shell/outsideFetch.ts'
import { accessToken, errorAnswer, pairingRequest, versionInfo } from './halyxRecords.ts'
import { HalyxServiceError } from './halyxServiceError.ts'

const GREETING_LIMIT_MS = 2000
const REQUEST_LIMIT_MS = 10_000

/** The first version that takes back its own tokens. */
const FIRST_WITH_REVOCATION = '0.5.2'

interface HalyxAnswer { ok: boolean, status: number, body: unknown }

interface PairingOffer { clientName: string, clientId: string, callbackUrl: string, state: string }

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  }
  catch {
    // Text that is no JSON becomes undefined, which then fails the schema check like any other
    // wrong body.
    return undefined
  }
}

/** A redirect would carry the token to somebody else. */
async function exchange(address: string, limitMs: number, init?: RequestInit): Promise<HalyxAnswer> {
  const response = await outsideFetch(address, { ...init, redirect: 'manual', signal: AbortSignal.timeout(limitMs) })
  // The time limit still runs while the body is read, so a server that stalls halfway is cut off
  // too. A redirect arrives here with its 3xx status and ok false.
  return { ok: response.ok, status: response.status, body: parseJson(await response.text()) }
}

/**
 * Prefers the server's own code and message; a body of another shape gets the general code. The
 * status is kept either way.
 */
function rejectionOf({ body, status }: HalyxAnswer): HalyxServiceError {
  const { data } = errorAnswer.safeParse(body)
  return data
    ? new HalyxServiceError(data.error.code, data.error.message, { status })
    : new HalyxServiceError('HALYX_REQUEST_REJECTED', 'Vorn Halyx rejected the connection request.', { status })
}

function canRevoke(version: string): boolean {
  // Takes three numbers, with an optional v before them and a suffix that is ignored. They are
  // compared as numbers: 0.10.0 counts as newer than 0.5.2 because 10 is more than 5, and
  // v0.5.2-rc.1 counts as 0.5.2. A version of another form, such as dev, cannot revoke.
  const numbers = /^v?(\d+\.\d+\.\d+)(?:[-+].*)?$/.exec(version.trim())?.[1]
  return numbers !== undefined && numbers.localeCompare(FIRST_WITH_REVOCATION, 'en', { numeric: true }) >= 0
}

export type HalyxServer = ReturnType<typeof createHalyxServer>

/** What we ask of the server product on this machine. Every base address was checked before. */
export function createHalyxServer({ log }: { log: DesktopLogger }) {
  async function detect(baseUrl: string): Promise<HalyxVersionInfo> {
    const answer = await exchange(`${baseUrl}/version`, GREETING_LIMIT_MS).catch((cause) => {
      throw new HalyxServiceError('HALYX_NOT_FOUND', 'Vorn Halyx was not found.', { cause })
    })
    if (!answer.ok)
      throw new HalyxServiceError('HALYX_NOT_FOUND', 'Vorn Halyx was not found.', { status: answer.status })
    const info = versionInfo.safeParse(answer.body)
    if (!info.success)
      throw new HalyxServiceError('HALYX_INVALID_RESPONSE', 'Vorn Halyx did not return a valid response.')
    // Another program may be using the port.
    if (info.data.object !== 'vorn.halyx.version' || info.data.name !== 'vorn-halyx')
      throw new HalyxServiceError('HALYX_NOT_FOUND', 'Vorn Halyx was not found.')
    return info.data
  }

  return {
    detect,
    async requestPairing(baseUrl: string, offer: PairingOffer) {
      const answer = await exchange(`${baseUrl}/v1/pairing-requests`, REQUEST_LIMIT_MS, {
        method: 'POST',
        headers: { 'content-type': 'application/json' },
        body: JSON.stringify(offer),
      }).catch((cause) => {
        // Covers a call that got no complete answer; a refusal by the server goes through
        // rejectionOf below.
        throw new HalyxServiceError('HALYX_UNAVAILABLE', 'Could not reach Vorn Halyx. Make sure it is open.', { cause })
      })
      if (!answer.ok)
        throw rejectionOf(answer)
      const request = pairingRequest.safeParse(answer.body)
      if (!request.success)
        throw new HalyxServiceError('HALYX_INVALID_PAIRING_RESPONSE', 'Vorn Halyx did not return a valid pairing request.')
      return request.data
    },
    async revoke(baseUrl: string, token: string): Promise<TokenRevocationResult> {
      if (!accessToken.safeParse(token).success)
        throw new HalyxServiceError('HALYX_INVALID_TOKEN', 'Studio does not have a valid Vorn Halyx access token.')
      const { version } = await detect(baseUrl)
      if (!canRevoke(version)) {
        log.warn('Token stays valid, the server cannot revoke it: version=%s', version)
        return { revoked: false, supported: false }
      }
      const answer = await exchange(`${baseUrl}/v1/tokens/self`, REQUEST_LIMIT_MS, { method: 'DELETE', headers: { authorization: `Bearer ${token}` } }).catch(
        (cause) => {
          throw new HalyxServiceError('HALYX_UNAVAILABLE', 'Could not reach Vorn Halyx to disconnect. Make sure it is open.', { cause })
        },
      )
      // A server that answers 401 no longer knows the token.
      if (answer.ok || answer.status === 401)
        return { revoked: true, supported: true }
      log.warn('Token was not revoked: status=%d', answer.status)
      // These statuses are read as a server without this route or method, so the result says
      // unsupported. Another refusal, such as 500, is thrown.
      if ([404, 405, 501].includes(answer.status))
        return { revoked: false, supported: false }
      throw rejectionOf(answer)
    },
  }
}
