import { logWarn } from '#ui/core/log/log.ts'

const LONG_HOLD_MS = 10_000

/**
 * Lets statements through at once, and holds them while someone needs the database alone.
 * Everything runs in the order in which it was asked for.
 */
export function createDatabaseGate() {
  let lastHold: Promise<unknown> | undefined
  const statements = new Set<Promise<unknown>>()
  let closed: Error | undefined

  const run = <T>(work: () => Promise<T>): Promise<T> => closed ? Promise.reject(closed) : work()

  /** For statements that only read: `hold` does not wait for their end. */
  const passUnseen = <T>(statement: () => Promise<T>): Promise<T> => lastHold ? lastHold.then(() => run(statement)) : run(statement)

  function pass<T>(statement: () => Promise<T>): Promise<T> {
    const running = passUnseen(statement)
    statements.add(running)
    const forget = () => void statements.delete(running)
    running.then(forget, forget)
    return running
  }

  function hold<T>(work: () => Promise<T>): Promise<T> {
    const earlier = [lastHold, ...statements]
    const held = Promise.allSettled(earlier).then(async () => {
      const timer = setTimeout(warnOfWaiting, LONG_HOLD_MS)
      try {
        return await run(work)
      }
      finally {
        clearTimeout(timer)
      }
    })
    const ended: Promise<unknown> = held.then(() => {}, () => {}).then(() => {
      if (lastHold === ended)
        lastHold = undefined
    })
    lastHold = ended
    return held
  }

  function warnOfWaiting(): void {
    if (statements.size > 0) {
      logWarn(
        `${statements.size} statements wait for a transaction that has run for 10 seconds. If it waits for one of them it never ends: inside a transaction use only what it gives you.`,
      )
    }
  }

  /** Refuses all further statements, also those that wait. */
  const close = (reason: Error) => void (closed = reason)

  return { pass, passUnseen, hold, close }
}

export type DatabaseGate = ReturnType<typeof createDatabaseGate>
