import type { UpdateCheckOptions } from '#shared/channels/appUpdater.ts'
import type { DesktopArea, NotifyToWindow } from '../channelRegistry.ts'
import type { ConfigStore } from '../configStore.ts'
import type { DesktopLogger } from '../log/desktopLogger.ts'
import type { AppUpdater } from './appUpdater.ts'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { hasAddress } from '#shared/addresses.ts'
import { APP_UPDATER_IPC_CHANNELS } from '#shared/channels/appUpdater.ts'
import { applicationFolder, isDev } from '../identity.ts'
import { releaseKey } from './releaseKey.ts'
import { createSimulatedUpdater } from './simulatedUpdater.ts'

const { APPLY, CHECK, DOWNLOAD, SIMULATE } = APP_UPDATER_IPC_CHANNELS

/** A page that works has asked for updates by then. */
const PAGE_LIMIT_MS = 30_000

/** While the program is being developed there is nothing to fetch, so its updates are played. */
const isSimulated = isDev || process.env.SIMULATE_UPDATES === 'true'

/** A folder under version control: its owner keeps it up to date. */
export const isKeptByOwner = existsSync(join(applicationFolder, '.git'))

/** Whether the page shows anything of updates. */
export const offersUpdates = (): boolean => isSimulated || (hasAddress('assets') && Boolean(releaseKey) && !isKeptByOwner)

interface UpdatesAreaOptions {
  updater: AppUpdater
  store: ConfigStore
  restart: () => void
  notifyToWindow: NotifyToWindow
  log: DesktopLogger
}

export function createUpdatesArea({ updater, store, restart, notifyToWindow, log }: UpdatesAreaOptions): DesktopArea {
  if (!offersUpdates())
    return { register: () => {} }
  if (!isSimulated) {
    let timer: NodeJS.Timeout | undefined
    return {
      register(channels) {
        channels.listen(CHECK, (options) => {
          clearTimeout(timer)
          store.set('updateCheck', options)
          void updater.check(options)
        })
        channels.listen(DOWNLOAD, () => void updater.download())
        channels.listen(APPLY, restart)
      },
      async init() {
        // Checks even if the page never asks: a version whose page does not work could otherwise never be replaced.
        timer = setTimeout(() => void updater.check(store.get<UpdateCheckOptions>('updateCheck', {})), PAGE_LIMIT_MS)
        await updater.init()
      },
      async stop() {
        clearTimeout(timer)
        await updater.stop()
      },
    }
  }
  const simulator = createSimulatedUpdater({ notifyToWindow, log })
  return {
    register(channels) {
      channels.listen(CHECK, simulator.check)
      channels.listen(DOWNLOAD, simulator.download)
      channels.listen(APPLY, simulator.apply)
      channels.listen(SIMULATE, simulator.play)
    },
    init: simulator.init,
    stop: simulator.stop,
  }
}
