import type { DesktopLogger } from './log/desktopLogger.ts'

interface ShutdownOptions {
  log: Pick<DesktopLogger, 'info'>
  /** Lets the page store its open work. */
  restPage: () => Promise<void>
  releaseShortcuts: () => Promise<void>
  removeChannels: () => void
  /** What each service needs to end; they run together. */
  stops: (() => Promise<void> | undefined)[]
  exit: () => void
}

/** Every way of quitting leads through one orderly run, and only once. */
export function createShutdown({ log, restPage, releaseShortcuts, removeChannels, stops, exit }: ShutdownOptions) {
  let running: Promise<void> | undefined

  async function run() {
    // The page still needs the channels to bring its work to rest.
    await restPage()
    log.info('App is quitting...')
    await releaseShortcuts().catch(() => {})
    removeChannels()
    await Promise.allSettled(stops.map(async stop => stop()))
    exit()
  }

  return { quit: () => running ??= run() }
}
