import type { Thread, ThreadOptions } from './thread.ts'
import { createThread } from './thread.ts'

/** A thread that ends when nobody has asked it for a while, and gives back all its memory. The next call starts it anew. */
export function createRestingThread<Functions, Settings = undefined>(
  { restsAfterMs, ...options }: ThreadOptions<Settings> & { restsAfterMs: number },
): Pick<Thread<Functions>, 'ask' | 'stop'> {
  const thread = createThread<Functions, Settings>(options)
  let running = 0
  let rest: NodeJS.Timeout | undefined
  let stopping = Promise.resolve()
  const stop = () => stopping = stopping.then(thread.stop)

  return {
    async ask(name, ...args) {
      clearTimeout(rest)
      running++
      try {
        await stopping
        return await thread.ask(name, ...args)
      }
      finally {
        running--
        clearTimeout(rest)
        if (running === 0)
          rest = setTimeout(stop, restsAfterMs).unref()
      }
    },
    stop() {
      clearTimeout(rest)
      return stop()
    },
  }
}
