import { stopAllJobs } from '../background/jobs.ts'
import { finishOpenWork } from './onBeforeQuit.ts'
import { useAppRefresh } from './useAppRefresh.ts'

const NAME = 'page-in-use'
/** A reloaded page asks for the lock before the browser has released that of the old page. */
const LEAVING_MS = 1000
/** How long the other page may take to store its open work. */
const REST_LIMIT_MS = 6000

/** The browser must not offer to stay: both pages would write then. */
const leave = () => useAppRefresh().refresh()

/**
 * Answers whether this page got the lock, which it keeps until it closes or another page takes the lock
 * away. A browser that may store nothing refuses the lock, too: then the page may go on, since no other one
 * can write.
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
  // A browser without locks has no private files either.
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
