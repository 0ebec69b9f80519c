import type { FSWatcher } from 'chokidar'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ZivuCLIProxyAuthService } from '#shared/engines/cliProxy.ts'
import { watch } from 'chokidar'
import { createOrder } from '#shared/createOrder.ts'
import { findCredentials } from './credentialFiles.ts'

interface SignedInServicesOptions {
  folder: () => string
  onChange: (services: ZivuCLIProxyAuthService[]) => void
  log: DesktopLogger
}

/** Tells who is signed in whenever that changes. */
export function createSignedInServices({ folder, onChange, log }: SignedInServicesOptions) {
  let watcher: FSWatcher | undefined
  let told: string | undefined
  /** One look at a time, so that the last one tells how things are now. */
  const inOrder = createOrder()

  function look(isNews: boolean): Promise<void> {
    return inOrder(async () => {
      const services = await findCredentials(folder())
      const text = JSON.stringify(services)
      // The proxy rewrites its files all the time, mostly without a change.
      if (isNews || text !== told)
        onChange(services)
      told = text
    }).catch(error => log.warn('Failed to tell who is signed in:', error))
  }

  async function stop(): Promise<void> {
    await watcher?.close()
    watcher = undefined
  }

  return {
    list: () => findCredentials(folder()),
    /** Tells who is signed in even if nothing has changed, since somebody waits for it. */
    announce: () => look(true),
    stop,
    async watch(): Promise<void> {
      await stop()
      watcher = watch(folder(), { depth: 0, ignoreInitial: true })
        .on('all', () => void look(false))
        .on('error', error => log.warn('Sign-ins are no longer followed:', error))
      await look(false)
    },
  }
}
