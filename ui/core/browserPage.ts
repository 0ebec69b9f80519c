import { stopAllJobs } from './jobs.ts'
import { finishOpenWork } from './onBeforeQuit.ts'
import { useAppRefresh } from './useAppRefresh.ts'

const NAME = 'page-in-use'
/** A page that is loaded anew asks before the browser has let go of the old one. */
const LEAVING_MS = 1000
/** How long the other page may take to store its open work. */
const REST_LIMIT_MS = 6000

/** The browser must not offer to stay: both pages would write then. */
const leave = () => useAppRefresh().refresh()

/**
 * Answers whether this page got the lock. It keeps it until it closes or another one takes it away.
 * Where the browser may store nothing it refuses the lock, too, and no other page can write.
 */
function holdLock(options: LockOptions): Promise<boolean> {
  return new Promise((resolve) => {
    let isHeld = false
    navigator.locks.request(NAME, options, () => {
      isHeld = true
      resolve(true)
      return new Promise(() => {})
    }).catch((error: Error) => isHeld ? leave() : resolve(error.name === 'SecurityError'))
  })
}

/** In a browser alone the lock is what the desktop process is elsewhere: it admits one page at a time. */
export async function enterInBrowser({ takesOver }: { takesOver: boolean }): Promise<boolean> {
  // Without it there are no private files either.
  if (!navigator.locks)
    return true
  if (!takesOver)
    return holdLock({ signal: AbortSignal.timeout(LEAVING_MS) })
  const others = new BroadcastChannel(NAME)
  others.postMessage('leave')
  others.close()
  return await holdLock({ signal: AbortSignal.timeout(REST_LIMIT_MS) }) || holdLock({ steal: true })
}

/** Gives way to another page once the open work is stored. */
export function giveWayInBrowser(): void {
  new BroadcastChannel(NAME).onmessage = async () => {
    await stopAllJobs()
    await finishOpenWork()
    leave()
  }
}
