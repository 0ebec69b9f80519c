import type { UpdateCheckOptions, UpdateInfo } from '#shared/channels/appUpdater.ts'
import type { NotifyToWindow } from '../channelRegistry.ts'
import type { DesktopLogger } from '../log/desktopLogger.ts'
import { APP_UPDATER_IPC_CHANNELS } from '#shared/channels/appUpdater.ts'

const { ON_AVAILABLE, ON_DOWNLOADED, ON_ERROR, ON_NOT_AVAILABLE, ON_PROGRESS } = APP_UPDATER_IPC_CHANNELS
const MEGABYTE = 1024 * 1024
const TOTAL = 150 * MEGABYTE

type Outcome = 'available' | 'not-available'

/** Plays updates for the screens that show them, without a server and without installing anything. */
export function createSimulatedUpdater({ notifyToWindow, log }: { notifyToWindow: NotifyToWindow, log: Pick<DesktopLogger, 'info' | 'warn'> }) {
  let next: Outcome | undefined
  let timer: NodeJS.Timeout | undefined

  const info = (): UpdateInfo => ({ version: '9.9.9', releaseDate: new Date().toISOString() })

  /** Only one action waits at a time: a new one replaces it. */
  function after(delay: number, action: () => void) {
    clearTimeout(timer)
    timer = setTimeout(action, delay)
  }

  function announce(outcome: Outcome) {
    next = outcome
    if (outcome === 'available')
      notifyToWindow(ON_AVAILABLE, info())
    else
      notifyToWindow(ON_NOT_AVAILABLE, undefined)
  }

  const complete = () => notifyToWindow(ON_DOWNLOADED, info())

  function downloadFrom(percent: number, { interval, step, megabytes }: { interval: number, step: () => number, megabytes: number }) {
    after(interval, () => {
      const reached = Math.min(100, percent + step())
      notifyToWindow(ON_PROGRESS, { percent: reached, transferred: reached / 100 * TOTAL, total: TOTAL, bytesPerSecond: megabytes * MEGABYTE })
      if (reached < 100)
        downloadFrom(reached, { interval, step, megabytes })
      else
        after(500, complete)
    })
  }
  const download = () => downloadFrom(0, { interval: 300, step: () => Math.random() * 10, megabytes: 5 })

  const scenarios: Record<string, () => void> = {
    'available': () => announce('available'),
    'available-manual': () => void (next = 'available'),
    'not-available': () => announce('not-available'),
    'error': () => notifyToWindow(ON_ERROR, { message: 'Network error: Unable to connect to update server', metadata: {} }),
    'full-flow': () => {
      announce('available')
      after(2000, download)
    },
    'slow-download': () => {
      announce('available')
      downloadFrom(0, { interval: 1000, step: () => 2, megabytes: 3 })
    },
    'download-complete': complete,
    'reset': () => announce('not-available'),
  }

  return {
    init: async () => log.info('Updates are simulated. Play one from the page\'s console: desktopApi.send(\'appUpdater:simulate\', \'full-flow\')'),
    check({ autoDownload = true }: UpdateCheckOptions = {}) {
      const outcome = next ?? (Math.random() < 0.5 ? 'available' : 'not-available')
      after(1000, () => {
        announce(outcome)
        if (outcome === 'available' && autoDownload)
          after(2000, download)
      })
    },
    download,
    apply: () => after(300, () => {
      next = undefined
      notifyToWindow(ON_NOT_AVAILABLE, undefined)
    }),
    play(scenario: string) {
      const action = scenarios[scenario]
      if (!action)
        return log.warn('Unknown simulation scenario:', scenario)
      clearTimeout(timer)
      action()
    },
    stop: async () => clearTimeout(timer),
  }
}
