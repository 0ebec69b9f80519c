import type { DesktopLogger } from './log/desktopLogger.ts'
import { once } from '#shared/once.ts'

/** A drive, server or keyring that does not answer must not keep the program from ending. */
const STOP_LIMIT_MS = 10_000

interface ShutdownOptions {
  log: Pick<DesktopLogger, 'info'>
  /** Lets the page store its open work. */
  restPage: () => Promise<void>
  releaseShortcuts: () => Promise<void>
  removeChannels: () => void
  /** What each service needs to end; they run together. */
  stops: (() => Promise<void> | void)[]
  exit: () => void
}

/** Every way of quitting leads through one orderly run, and only once. */
export function createShutdown({ log, restPage, releaseShortcuts, removeChannels, stops, exit }: ShutdownOptions) {
  async function run() {
    // The page still needs the channels to bring its work to rest.
    await restPage()
    log.info('App is quitting...')
    const hasReleased = releaseShortcuts()
    removeChannels()
    const haveEnded = Promise.allSettled([hasReleased, ...stops.map(async stop => stop())])
    await Promise.race([haveEnded, new Promise(resolve => setTimeout(resolve, STOP_LIMIT_MS))])
    exit()
  }

  return { quit: once(run) }
}
