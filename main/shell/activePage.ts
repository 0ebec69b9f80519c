import type { Caller, ChannelRouter, NotifyToWindow } from './channelRegistry.ts'
import { once } from 'node:events'
import { ACTIVE_PAGE_CHANNELS, APP_LIFECYCLE_IPC_CHANNELS } from '#shared/channels/shell.ts'

/** How long a page may take to store its open work. */
const REST_LIMIT_MS = 5000
/** A reloaded page may ask before its old connection has ended. */
const LEAVING_MS = 1000

/**
 * The program is used in one page at a time, since two would overwrite what the other one stores.
 * Only the active page is served; another may take its place once the first has stored its work.
 */
export function createActivePage(channels: ChannelRouter) {
  let active: Caller | undefined
  let resting: { page: Caller, hasEnded: Promise<void>, end: () => void } | undefined

  /** Asks the page to bring its work to rest, and waits until it has, is gone or takes too long. */
  function rest(page: Caller): Promise<void> {
    if (resting?.page === page)
      return resting.hasEnded
    const { promise: hasEnded, resolve: end } = Promise.withResolvers<void>()
    resting = { page, hasEnded, end }
    const timer = setTimeout(end, REST_LIMIT_MS)
    page.gone.addEventListener('abort', () => end())
    if (page.gone.aborted)
      end()
    page.send(APP_LIFECYCLE_IPC_CHANNELS.BEFORE_QUIT, undefined)
    return hasEnded.finally(() => {
      clearTimeout(timer)
      resting = undefined
    })
  }

  /** False when another page is active and shall stay so. */
  async function activate(page: Caller, takesOver: boolean): Promise<boolean> {
    while (active && active !== page && !active.gone.aborted) {
      const previous = active
      if (!takesOver) {
        await Promise.race([once(previous.gone, 'abort'), new Promise(resolve => setTimeout(resolve, LEAVING_MS))])
        if (active === previous && !previous.gone.aborted)
          return false
        continue
      }
      await rest(previous)
      if (active === previous) {
        active = undefined
        previous.send(ACTIVE_PAGE_CHANNELS.LOST, undefined)
      }
    }
    active = page
    return true
  }

  const notify: NotifyToWindow = (channel, payload) => active?.send(channel, payload)

  const router: ChannelRouter = {
    answer(caller, channel, args) {
      if (channel === ACTIVE_PAGE_CHANNELS.TAKE)
        return activate(caller, (args[0] as { takesOver?: unknown } | undefined)?.takesOver === true)
      if (caller !== active)
        throw new Error('The program is in use in another window')
      return channels.answer(caller, channel, args)
    },
    deliver(caller, channel, args) {
      if (caller !== active)
        return
      if (channel === APP_LIFECYCLE_IPC_CHANNELS.BEFORE_QUIT_ACK)
        resting?.end()
      else
        channels.deliver(caller, channel, args)
    },
  }

  return {
    router,
    notify,
    /** Lets the active page store its open work before the program ends. */
    rest: async () => active && rest(active),
  }
}
