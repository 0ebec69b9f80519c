/**
 * Lets statements through at once, and holds them while someone needs the database alone.
 * Everything runs in the order in which it was asked for.
 */
export function createDatabaseGate() {
  let lastHold: Promise<unknown> | undefined
  const statements = new Set<Promise<unknown>>()

  function pass<T>(statement: () => Promise<T>): Promise<T> {
    const running = lastHold ? lastHold.then(statement) : statement()
    statements.add(running)
    const forget = () => void statements.delete(running)
    running.then(forget, forget)
    return running
  }

  function hold<T>(work: () => Promise<T>): Promise<T> {
    const earlier = [lastHold, ...statements]
    const held = Promise.allSettled(earlier).then(work)
    const ended: Promise<unknown> = held.then(() => {}, () => {}).then(() => {
      if (lastHold === ended)
        lastHold = undefined
    })
    lastHold = ended
    return held
  }

  return { pass, hold }
}

export type DatabaseGate = ReturnType<typeof createDatabaseGate>
