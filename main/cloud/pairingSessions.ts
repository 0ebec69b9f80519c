/*
 * Runs attempts to pair, each with its own listener for the server's callback. begin opens the
 * listener, asks the server for a request and hands back its code; finish then waits for the
 * approval under the same session id. An attempt is closed through end, which stops timer and
 * listener and drops the entry from the shared map, so a later call for that id finds nothing.
 */
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { PairingGrant, PairingStart } from '#shared/channels/pairing.ts'
import type { ApprovalListener } from './approvalListener.ts'
import type { HalyxServer } from './halyxServer.ts'
import { compactUuid, listenForApproval } from './approvalListener.ts'
import { HalyxServiceError } from './halyxServiceError.ts'

const CLIENT_NAME = 'Vorn Studio'
const CLIENT_ID = 'ZideZarezi'
const MAX_CLIENT_NAME_BYTES = 80

const pairingTimes = { session: 5 * 60_000, callbackBody: 10_000 }

interface PairingSession {
  listener: ApprovalListener
  timer?: NodeJS.Timeout
  isFinishing: boolean
}

interface PairingSessionsOptions {
  server: HalyxServer
  log: DesktopLogger
  times?: typeof pairingTimes
}

/** What the server's window calls us: a name of whole characters that it accepts. */
export function pairingClientName(workspaceName = ''): string {
  const name = workspaceName.replace(/[\p{Cc}\s]+/gu, ' ').trim()
  const full = name ? `${CLIENT_NAME} — ${name}` : CLIENT_NAME
  // Cuts to 80 bytes of UTF-8 without splitting a character, as read tells how many UTF-16 units
  // fitted. The fixed start takes 16 bytes, three of them for the dash, so of a name with 70 ASCII
  // letters 64 remain and the cut falls at 78 units.
  return full.slice(0, new TextEncoder().encodeInto(full, new Uint8Array(MAX_CLIENT_NAME_BYTES)).read)
}

const expired = () => new HalyxServiceError('HALYX_PAIRING_EXPIRED', 'The Halyx connection request expired. Try again.')

/** Attempts to pair. Each ends with the server's answer, after some minutes, or when it is cancelled. */
export function createPairingSessions({ server, log, times = pairingTimes }: PairingSessionsOptions) {
  const sessions = new Map<string, PairingSession>()

  function end(id: string, reason?: HalyxServiceError): void {
    const session = sessions.get(id)
    if (!session)
      return
    // The listener gets the reason before it is stopped. finish and a failed begin pass none, as
    // they have their own outcome.
    if (reason)
      session.listener.fail(reason)
    clearTimeout(session.timer)
    session.listener.stop()
    sessions.delete(id)
  }

  function expireAfter(id: string, session: PairingSession, limitMs: number): void {
    clearTimeout(session.timer)
    session.timer = setTimeout(() => end(id, expired()), limitMs)
  }

  const cancel = (id: string): void => end(id, new HalyxServiceError('HALYX_PAIRING_CANCELLED', 'The Halyx connection request was cancelled.'))

  return {
    async begin({ baseUrl, workspaceName }: { baseUrl: string, workspaceName?: string }): Promise<PairingStart> {
      const sessionId = compactUuid()
      const listener = await listenForApproval({ bodyLimitMs: times.callbackBody })
      const session: PairingSession = { listener, isFinishing: false }
      // Entered with a timer before the server is asked, so that expiry and cancelAll reach an
      // attempt still waiting for that answer.
      sessions.set(sessionId, session)
      expireAfter(sessionId, session, times.session)
      try {
        const { id: requestId, code, expiresAt } = await server.requestPairing(baseUrl, {
          clientName: pairingClientName(workspaceName),
          clientId: CLIENT_ID,
          callbackUrl: listener.callbackUrl,
          state: listener.state,
        })
        // Expiry or cancelAll may have ended the attempt during the request, and its listener is
        // stopped by then.
        if (!sessions.has(sessionId))
          throw expired()
        listener.expect(requestId)
        // The sooner of the session limit and the server's expiry counts: with the default limit,
        // three minutes away gives 180000 ms and eight give 300000. An expiry that has just passed
        // gives 1.
        expireAfter(sessionId, session, Math.max(1, Math.min(times.session, Date.parse(expiresAt) - Date.now())))
        log.info('Waiting for approval: sessionId=%s requestId=%s expiresAt=%s', sessionId, requestId, expiresAt)
        return { sessionId, requestId, code, expiresAt, baseUrl }
      }
      catch (error) {
        end(sessionId)
        throw error
      }
    },
    /** Waits for the user to agree in the server's window. */
    async finish(id: string): Promise<PairingGrant> {
      const session = sessions.get(id)
      if (!session)
        throw expired()
      // Checked outside the try, so a refused second call does not run end on the session that the
      // first one still waits for.
      if (session.isFinishing)
        throw new HalyxServiceError('HALYX_PAIRING_ALREADY_WAITING', 'The Halyx connection request is already waiting.')
      session.isFinishing = true
      try {
        const grant = await session.listener.approval
        log.info('Approved: sessionId=%s runtimeBaseUrl=%s scope=%s', id, grant.runtimeBaseUrl, grant.scope)
        return grant
      }
      finally {
        end(id)
      }
    },
    cancel,
    // Each cancel removes its entry during the walk, which a Map iterator allows.
    cancelAll: () => sessions.keys().forEach(cancel),
  }
}
