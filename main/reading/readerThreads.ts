/*
 * Lends threads to callers, at most `count` turns at a time. `read` waits for a turn, takes a free
 * thread or opens one, runs the work against the caller's signal and the time limit, and passes
 * the turn on. A thread whose work was cut off is closed, others are kept for the next caller
 * until nobody has read for a while.
 */
import type { Thread } from '#main/threads/thread.ts'
import type { ThreadLog } from '#main/threads/threadService.ts'
import type { ReaderFunctions } from './readerService.ts'
import { createThread } from '#main/threads/thread.ts'
import { untilAborted } from '#shared/untilAborted.ts'

type Reader = Thread<ReaderFunctions>

interface ReaderThreadsOptions {
  log: ThreadLog
  count?: number
  /** A large page takes seconds; some would take hours. */
  timeLimitMs?: number
  restAfterMs?: number
}

/** Threads that read one page or video at a time each. One that takes too long, or is called off, is ended. */
export function createReaderThreads({ log, count = 3, timeLimitMs = 60_000, restAfterMs = 60_000 }: ReaderThreadsOptions) {
  const readers = new Set<Reader>()
  const free: Reader[] = []
  const waiting: (() => void)[] = []
  let busy = 0
  let rest: NodeJS.Timeout | undefined

  function open(): Reader {
    const reader: Reader = createThread<ReaderFunctions>({ module: new URL('./readerService.ts', import.meta.url), settings: undefined, log })
    readers.add(reader)
    return reader
  }

  async function close(reader: Reader) {
    await reader.stop()
    readers.delete(reader)
  }

  async function takeTurn() {
    if (busy >= count)
      await new Promise<void>(resolve => waiting.push(resolve))
    else
      busy++
    clearTimeout(rest)
  }

  function endTurn() {
    const next = waiting.shift()
    // The turn goes straight to the one who has waited longest, and `busy` stays as it is. If it
    // were lowered first, a newcomer could take the place before the waiting one resumes.
    if (next)
      return next()
    busy--
    if (busy === 0)
      rest = setTimeout(() => free.splice(0).forEach(reader => void close(reader)), restAfterMs).unref()
  }

  async function read<T>(signal: AbortSignal, work: (reader: Reader) => Promise<T>): Promise<T> {
    await takeTurn()
    try {
      // The caller may have given up while waiting, and then no thread is opened. The time limit
      // starts after the wait, so a long queue does not use it up.
      signal.throwIfAborted()
      const limited = AbortSignal.any([signal, AbortSignal.timeout(timeLimitMs)])
      const reader = free.pop() ?? open()
      try {
        return await untilAborted(work(reader), limited)
      }
      finally {
        // A cut-off thread may still be working on the old page, so it must not become free. Work
        // that merely fails leaves its thread usable.
        if (limited.aborted)
          void close(reader)
        else
          free.push(reader)
      }
    }
    finally {
      endTurn()
    }
  }

  return {
    read,
    async stop() {
      clearTimeout(rest)
      await Promise.all([...readers].map(close))
    },
  }
}

export type ReaderThreads = ReturnType<typeof createReaderThreads>
