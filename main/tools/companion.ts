import type { Host } from '#main/host/host.ts'
import type { ConfigStore } from '#main/shell/configStore.ts'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { RemoteConnection, RemoteConnectorAnswer, RemoteConnectorFailure, RemoteConnectorRequest } from '#shared/channels/tools.ts'
import type { startCompanionServer } from './companionServer.ts'
import type { Tunnel } from './tunnel.ts'
import { setTimeout as wait } from 'node:timers/promises'
import { createOrder } from '#shared/createOrder.ts'

const RECORD = 'remoteConnector'

/** The least time from one opening of a tunnel to the next. */
export const TUNNEL_PAUSE_MS = 60_000

/** The stored token is encrypted, one character for each byte. */
type StoredConnection = Partial<RemoteConnection>

interface CompanionOptions {
  store: ConfigStore
  encryption: Pick<Host['encryption'], 'encrypt' | 'decrypt'>
  startServer: (access: { token: string, webPage?: string }) => ReturnType<typeof startCompanionServer>
  openTunnel: (port: number, signal: AbortSignal) => Promise<Tunnel>
  /** The servers that browsers have opened end with the companion, the desktop's own stay. */
  endSessions: () => Promise<void>
  log: DesktopLogger
}

export type Companion = ReturnType<typeof createCompanion>

/** Starts and stops the server for the program in a browser, and remembers whether it shall run. */
export function createCompanion({ store, encryption, startServer, openTunnel, endSessions, log }: CompanionOptions) {
  let server: Awaited<ReturnType<typeof startServer>> | undefined
  let tunnel: Tunnel | undefined
  let live: RemoteConnection | undefined
  /** Why the last start failed: nobody watches when the service starts with the program. */
  let failure: RemoteConnectorFailure | undefined
  /** A start and a stop at the same time could leave a server running that nothing stops. */
  const inOrder = createOrder()
  /** Ends the opening of a tunnel, whose program may have to be fetched first: nobody who turns the service off waits for that. */
  let opening = new AbortController()

  function withSignal<T>(work: (signal: AbortSignal) => Promise<T>): Promise<T> {
    const { signal } = opening
    return inOrder(() => work(signal))
  }

  function stopOpening() {
    opening.abort()
    opening = new AbortController()
  }

  async function end() {
    const [endingServer, endingTunnel] = [server, tunnel]
    server = tunnel = live = failure = undefined
    await endingServer?.stop()
    await Promise.all([endingTunnel?.stop(), endingServer && endSessions()])
  }

  /**
   * When the tunnel's program ends, opens another tunnel, which has another address. Does not wait in
   * `inOrder`, where it would block the settings.
   */
  async function keepTunnel(opened: Tunnel, lender: NonNullable<typeof server>, signal: AbortSignal): Promise<void> {
    const isWanted = () => server === lender && !signal.aborted
    const show = (next?: Tunnel) => {
      tunnel = next
      live = live && { ...live, tunnelUrl: next?.url }
    }
    let openedAt = Date.now()
    let current: Tunnel | undefined = opened
    while (true) {
      await current?.ended
      if (!isWanted())
        return
      if (current)
        log.warn('The tunnel has ended')
      show()
      await wait(Math.max(0, openedAt + TUNNEL_PAUSE_MS - Date.now()), undefined, { signal, ref: false }).catch(() => {})
      if (!isWanted())
        return
      openedAt = Date.now()
      current = await openTunnel(lender.port, signal).catch((error: Error) => void log.warn('No new tunnel could be opened:', error.message))
      // The service may have been turned off or restarted meanwhile.
      if (!isWanted())
        return current?.stop()
      show(current)
    }
  }

  async function become({ token, rememberToken, enableTunneling, webPage }: RemoteConnectorRequest, signal: AbortSignal): Promise<RemoteConnectorAnswer> {
    log.info('Becoming remote connector with...', { rememberToken, enableTunneling })
    const fail = (errorType: 'service' | 'tunneling', error: unknown): RemoteConnectorAnswer => {
      const message = (error as Error).message || 'Failed to start remote connector server'
      log.error(errorType === 'service' ? 'Failed to start remote connector server' : 'Failed to enable tunneling', message)
      return failure = { status: 500, message, errorType }
    }
    if (!token.trim())
      return fail('service', new Error('The companion needs a token'))

    let kept: StoredConnection
    try {
      await end()
      kept = {
        enableTunneling,
        autoConnect: true,
        ...webPage && { webPage },
        ...rememberToken && { token: Buffer.from(await encryption.encrypt(token)).toString('latin1') },
      }
      // Stored before the start: should this start fail, the program tries again at its next one.
      if (rememberToken)
        store.set(RECORD, kept)
      else
        store.delete(RECORD)
      server = await startServer({ token, webPage })
    }
    catch (error) {
      return fail('service', error)
    }
    const { localUrl, port } = server
    if (enableTunneling) {
      try {
        tunnel = await openTunnel(port, signal)
      }
      catch (error) {
        await end()
        return fail('tunneling', error)
      }
    }
    const running = { localUrl, startedAt: new Date().toISOString(), ...tunnel && { tunnelUrl: tunnel.url } }
    store.set(RECORD, { ...kept, ...running })
    live = { ...running, token, enableTunneling, autoConnect: rememberToken, webPage }
    if (tunnel)
      void keepTunnel(tunnel, server, signal)
    return { status: 200, data: { localUrl, port, token, tunnelUrl: tunnel?.url } }
  }

  return {
    become: (request: RemoteConnectorRequest) => withSignal(signal => become(request, signal)),
    /** Waits for a start that is under way: a page that thinks the service is off would start another, with another token. */
    connectionInfo: () => inOrder(async () => live ? { status: 200 as const, data: live } : { status: 404 as const, failure }),
    /** Stops the service for good: the next start of the program leaves it off. */
    leave() {
      stopOpening()
      return inOrder(async () => {
        try {
          await end()
          store.delete(RECORD)
          return { status: 200, message: 'Remote connector server stopped successfully' }
        }
        catch (error) {
          log.error('Failed to stop remote connector', (error as Error).message)
          return { status: 500, message: 'Failed to stop remote connector server' }
        }
      })
    },
    async init() {
      const { token, enableTunneling = false, webPage } = store.get<StoredConnection>(RECORD, {})
      if (token) {
        await withSignal(async signal =>
          become({ token: await encryption.decrypt(Buffer.from(token, 'latin1')), rememberToken: true, enableTunneling, webPage }, signal),
        )
      }
    },
    stop() {
      stopOpening()
      return inOrder(end)
    },
  }
}
