import type { DesktopLogger } from './log/desktopLogger.ts'

const PAGE_ANSWER_MS = 5000

interface ShutdownOptions {
  log: Pick<DesktopLogger, 'info'>
  /** Tells the page that the program ends; false when there is no page to wait for. */
  askPage: () => boolean
  releaseShortcuts: () => Promise<void>
  removeChannels: () => void
  /** What each service needs to end; they run together. */
  stops: (() => Promise<void> | undefined)[]
  exit: () => void
}

/** Every way of quitting leads through one orderly run, and only once. */
export function createShutdown({ log, askPage, releaseShortcuts, removeChannels, stops, exit }: ShutdownOptions) {
  let running: Promise<void> | undefined
  let pageAnswered: (() => void) | undefined

  function waitForPage(): Promise<void> {
    return new Promise((resolve) => {
      const timer = setTimeout(resolve, PAGE_ANSWER_MS)
      pageAnswered = () => {
        clearTimeout(timer)
        resolve()
      }
      if (!askPage())
        pageAnswered()
    })
  }

  async function run() {
    // The page still needs the channels to bring its work to rest.
    await waitForPage()
    log.info('App is quitting...')
    await releaseShortcuts().catch(() => {})
    removeChannels()
    await Promise.allSettled(stops.map(async stop => stop()))
    exit()
  }

  return {
    quit: () => running ??= run(),
    confirmPage: () => pageAnswered?.(),
  }
}
