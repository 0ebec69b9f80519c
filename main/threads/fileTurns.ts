import promises from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'

/** A part of the threads that read files for the whole program (`fileThreads.ts`). */
const MOST_AT_ONCE = 16

type Ask = (...args: unknown[]) => Promise<unknown>

let running = 0
const waiting: (() => void)[] = []

function inTurn(ask: Ask): Ask {
  return async (...args) => {
    if (running === MOST_AT_ONCE)
      await new Promise<void>(resolve => waiting.push(resolve))
    else
      running++
    try {
      return await ask(...args)
    }
    finally {
      // The latest first: a folder's thousands have time, and somebody may wait for a single file.
      const next = waiting.pop()
      if (next)
        next()
      else
        running--
    }
  }
}

// Whoever watches a folder asks for all its files at once. Others would wait behind them, and for ever when the drive falls silent.
const functions = promises as unknown as Record<string, Ask>
for (const name of ['access', 'lstat', 'open', 'readdir', 'readFile', 'readlink', 'realpath', 'stat'])
  functions[name] = inTurn(functions[name]!)
syncBuiltinESMExports()
