/*
 * Answers the page's requests about pairing with the Halyx server, from finding it to saving and
 * revoking tokens. Handlers give back a result object instead of throwing, and all but detection
 * also log the failure. A new token comes from CREATE_PAIRING_REQUEST, then FINISH_PAIRING, then
 * SET_ACCESS_TOKEN; between the last two it stands in unkept, and is revoked if the page goes
 * away. Server and sessions are loaded at first use and then shared by the handlers.
 */
import type { DesktopArea } from '#main/shell/channelRegistry.ts'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { SecureStore } from '#main/shell/secureStore.ts'
import type { PairingRequests } from '#shared/channels/pairing.ts'
import { handleAll } from '#main/shell/channelRegistry.ts'
import { HALYX_IPC_CHANNELS } from '#shared/channels/pairing.ts'
import { normalizeHalyxBaseUrl } from './halyxBaseUrl.ts'
import { asHalyxIpcResult } from './halyxServiceError.ts'
import { createHalyxTokens } from './halyxTokens.ts'

interface PairingAreaOptions {
  secrets: SecureStore
  createLog: (scope: string) => DesktopLogger
}

/** Acts when the page is gone: nobody else would store the new token, or could ever revoke it. */
function whenGone(gone: AbortSignal, act: () => void): void {
  // An aborted signal does not fire again, so the listener below would never run for a page that
  // is already gone.
  if (gone.aborted)
    act()
  gone.addEventListener('abort', act, { once: true })
}

type Handlers = { [C in keyof PairingRequests]?: (...args: Parameters<PairingRequests[C]>) => Promise<ReturnType<PairingRequests[C]>> }

/** Pairing with the server product on this machine. */
export function createPairingArea({ secrets, createLog }: PairingAreaOptions): DesktopArea {
  const log = createLog('halyx')
  const tokens = createHalyxTokens(secrets)
  /** Granted tokens until the page has them saved. */
  const unkept = new Set<string>()

  // Loaded when needed: most days nobody pairs.
  let loading: ReturnType<typeof load> | undefined
  // The promise itself is kept, so calls that overlap share one set of sessions; a second set
  // would not know the ids handed out by the first.
  const services = () => loading ??= load()
  async function load() {
    const [{ createHalyxServer }, { createPairingSessions }] = await Promise.all([import('./halyxServer.ts'), import('./pairingSessions.ts')])
    const server = createHalyxServer({ log })
    return { server, sessions: createPairingSessions({ server, log }) }
  }

  function answer<T>(task: string, work: () => Promise<T>) {
    return asHalyxIpcResult(async () => {
      try {
        return await work()
      }
      catch (error) {
        // Thrown again so that asHalyxIpcResult outside can turn it into the page's result.
        log.warn('%s failed:', task, error)
        throw error
      }
    })
  }

  /** A server that is closed keeps its tokens; nobody waits for it. */
  async function revokeUnwaited(token: string, baseUrl?: string): Promise<void> {
    try {
      // Without a base address the usual one is taken. Errors from loading or from a bad address
      // are caught as well, so callers may drop the promise.
      await (await services()).server.revoke(normalizeHalyxBaseUrl(baseUrl), token)
    }
    catch (error) {
      log.warn('Revocation failed:', error)
    }
  }

  const handlers: Handlers = {
    [HALYX_IPC_CHANNELS.DETECT_RUNTIME]: baseUrl => asHalyxIpcResult(async () => (await services()).server.detect(normalizeHalyxBaseUrl(baseUrl))),
    [HALYX_IPC_CHANNELS.CANCEL_PAIRING]: sessionId => answer('Cancelling', async () => (await services()).sessions.cancel(sessionId)),
    [HALYX_IPC_CHANNELS.GET_ACCESS_TOKEN]: scope => answer('Reading the token', () => tokens.read(scope)),
    [HALYX_IPC_CHANNELS.SET_ACCESS_TOKEN]: ({ token, baseUrl, ...scope }) => answer('Saving the token', async () => {
      // Comes first: the page has handed the token over for saving, and its leaving during the
      // save must not revoke it.
      unkept.delete(token)
      // Has to be read before the save overwrites it. If reading fails, the new token is saved all
      // the same.
      const replaced = await tokens.read(scope).catch(() => undefined)
      await tokens.save(scope, token)
      // A page that was left right after pairing has stored a token without a provider. Nothing else would revoke it.
      if (replaced && replaced !== token)
        void revokeUnwaited(replaced, baseUrl)
    }),
    [HALYX_IPC_CHANNELS.CLEAR_ACCESS_TOKEN]: scope => answer('Forgetting the token', () => tokens.forget(scope)),
    [HALYX_IPC_CHANNELS.REVOKE_ACCESS_TOKEN]: ({ token, baseUrl, ...scope }) => answer('Revocation', async () => {
      // A token handed over by the page goes before the saved one. The saved entry stays until
      // CLEAR_ACCESS_TOKEN removes it.
      const revoked = token?.trim() || await tokens.read(scope)
      // Every deleted workspace asks for this, and most were never paired.
      return revoked ? (await services()).server.revoke(normalizeHalyxBaseUrl(baseUrl), revoked) : { revoked: true, supported: true }
    }),
  }

  async function endAllPairings(): Promise<void> {
    // Read before the deletion, as revoking needs the tokens. Revocations run side by side, and
    // one that fails does not keep the local entries from being deleted.
    const granted = await tokens.readAll()
    await Promise.all(granted.map(token => revokeUnwaited(token)))
    await tokens.forgetAll()
  }

  return {
    register(channels) {
      handleAll(channels, handlers)
      channels.handleFrom(HALYX_IPC_CHANNELS.CREATE_PAIRING_REQUEST, ({ gone }, options) => answer('Pairing request', async () => {
        const { baseUrl, workspaceName } = typeof options === 'string' ? { baseUrl: options } : options
        const { sessions } = await services()
        const request = await sessions.begin({ baseUrl: normalizeHalyxBaseUrl(baseUrl), workspaceName })
        whenGone(gone, () => sessions.cancel(request.sessionId))
        return request
      }))
      channels.handleFrom(HALYX_IPC_CHANNELS.FINISH_PAIRING, ({ gone }, sessionId) => answer('Pairing', async () => {
        const { sessions } = await services()
        const grant = await sessions.finish(sessionId)
        // Must precede whenGone, which acts at once if the page left during the wait and then
        // looks for the token here.
        unkept.add(grant.token)
        whenGone(gone, () => {
          // Once SET_ACCESS_TOKEN has taken the token out, delete returns false and the saved
          // token stays valid.
          if (unkept.delete(grant.token))
            void revokeUnwaited(grant.token, grant.runtimeBaseUrl)
        })
        return grant
      }))
    },
    clearData: endAllPairings,
    // Awaits a load that has begun, but does not start one just to cancel nothing.
    stop: async () => (await loading)?.sessions.cancelAll(),
  }
}
