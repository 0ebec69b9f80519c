import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { LoginListener } from './loginListener.ts'
import type { LoginRecords } from './loginRecords.ts'
import { startLoginListener } from './loginListener.ts'

/** Services that want "localhost" in the address to which the browser returns after a login. */
const WANT_LOCALHOST = ['slack.com']

export function loopbackFor(endpoint: string): string {
  const { hostname } = new URL(endpoint)
  return WANT_LOCALHOST.some(domain => hostname === domain || hostname.endsWith(`.${domain}`)) ? 'localhost' : '127.0.0.1'
}

/** One listener for each server: a later login keeps the address that the service knows, and an earlier tab still finds us. */
export function listenForLogins(log: DesktopLogger) {
  const listeners = new Map<string, Promise<LoginListener>>()

  async function start(endpoint: string, records: LoginRecords): Promise<LoginListener> {
    const client = await records.read<{ redirect_uris?: string[] }>('client')
    const registered = URL.parse(client?.redirect_uris?.[0] ?? '')
    const port = registered && ['127.0.0.1', 'localhost'].includes(registered.hostname) ? Number(registered.port) : 0
    try {
      return await startLoginListener({ hostname: loopbackFor(endpoint), port, log })
    }
    catch (error) {
      if (!port)
        throw error
      // Another program uses the registered port now: the next login registers anew.
      await records.remove('client')
      return startLoginListener({ hostname: loopbackFor(endpoint), log })
    }
  }

  return {
    listenFor(endpoint: string, records: LoginRecords): Promise<LoginListener> {
      const listener = listeners.get(endpoint) ?? start(endpoint, records).catch((error) => {
        listeners.delete(endpoint)
        throw error
      })
      listeners.set(endpoint, listener)
      return listener
    },
    async stop() {
      for (const listener of listeners.values())
        await listener.then(({ stop }) => stop(), () => {})
    },
  }
}
