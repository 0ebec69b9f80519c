import { AsyncLocalStorage } from 'node:async_hooks'
import promises from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'

/** A part of the threads that read files for the whole program (`fileThreads.ts`). */
const MOST_AT_ONCE = 32
/** A request whose drive falls silent leaves the other turns to others. */
const MOST_OF_A_REQUEST = 4

type Ask = (...args: unknown[]) => Promise<unknown>

function createTurns(most: number) {
  let running = 0
  const waiting: (() => void)[] = []
  return async (ask: () => Promise<unknown>): Promise<unknown> => {
    if (running === most)
      await new Promise<void>(resolve => waiting.push(resolve))
    else
      running++
    try {
      return await ask()
    }
    finally {
      // The latest request comes first: a folder's thousands of files have time, and somebody may wait for a single file.
      const next = waiting.pop()
      if (next)
        next()
      else
        running--
    }
  }
}

const inTurn = createTurns(MOST_AT_ONCE)
const turnsOfRequest = new AsyncLocalStorage<typeof inTurn>()

/** Runs a request to this thread. What it leaves running, such as a watch, keeps to its turns. */
export const withOwnTurns = <T>(request: () => T): T => turnsOfRequest.run(createTurns(MOST_OF_A_REQUEST), request)

// Watching a folder reads all its files at once. Without turns all other requests would wait behind them, and for ever when the drive falls silent.
const functions = promises as unknown as Record<string, Ask>
for (const name of ['access', 'lstat', 'open', 'readdir', 'readFile', 'readlink', 'realpath', 'stat']) {
  const ask = functions[name]!
  functions[name] = (...args) => {
    const work = () => inTurn(() => ask(...args))
    return turnsOfRequest.getStore()?.(work) ?? work()
  }
}
syncBuiltinESMExports()
