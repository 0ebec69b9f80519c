import type { NotifyToWindow } from '#main/shell/channelRegistry.ts'
import type { ThreadMessage, ThreadRequest, ThreadStart } from './threadMessages.ts'
import type { ThreadLog } from './threadService.ts'
import { setTimeout as sleep } from 'node:timers/promises'
import { SHARE_ENV, Worker } from 'node:worker_threads'
import { findMovableMemory } from './threadMessages.ts'
import { startProcess } from './threadProcess.ts'

/** How long a service may take to bring its work to rest. */
const STOP_MS = 3000
/** How long its thread may then take to end: a running SQLite statement is finished first. */
const END_MS = 1000

/**
 * Ends the process by a signal: `process.exit` would wait for each thread that is within a long statement,
 * or reads from a drive that does not answer. Whoever started us takes SIGTERM for a good end, and SIGKILL for a crash.
 */
export function exitProcess(signal: 'SIGTERM' | 'SIGKILL' = 'SIGTERM'): void {
  process.removeAllListeners(signal)
  process.kill(process.pid, signal)
}

export interface ThreadOptions<Settings = undefined> {
  /** The file that exports `createService`, as `new URL('./storeService.ts', import.meta.url)`. */
  module: URL
  /** What the service has to know: `createService` gets a copy. */
  settings: Settings
  log: ThreadLog
  notifyToWindow?: NotifyToWindow
  /** Runs the service as a process, for files on a drive that may fall silent. */
  isProcess?: boolean
}

export interface Thread<Functions> {
  /** Calls a function of the service. Bytes of a megabyte and more are moved there: the caller has them no longer. */
  ask: <Name extends keyof Functions & string>(name: Name, ...args: ArgsOf<Functions[Name]>) => Promise<AnswerOf<Functions[Name]>>
  /** Starts the thread ahead of the first call, which then need not wait. */
  start: () => void
  stop: () => Promise<void>
}

/** A worker, or a process in its place. */
interface RunningThread {
  on: (event: 'message' | 'error' | 'exit', listener: (value: any) => void) => unknown
  postMessage: (message: unknown, moved: ArrayBuffer[]) => void
  terminate: () => Promise<unknown>
}

type ArgsOf<Function> = Function extends (...args: infer Args) => unknown ? Args : never
type AnswerOf<Function> = Function extends (...args: never) => infer Answer ? Awaited<Answer> : never

/**
 * Runs a service in a thread of its own, where its long work holds up nothing else. Its calls begin in the
 * order in which they were made. The first call starts the thread, and so does the next one after a crash.
 */
export function createThread<Functions, Settings = undefined>(
  { module, settings, log, notifyToWindow, isProcess }: ThreadOptions<Settings>,
): Thread<Functions> {
  const waiting = new Map<number, { resolve: (value: never) => void, reject: (error: Error) => void }>()
  let worker: RunningThread | undefined
  let lastId = 0

  function receive(message: ThreadMessage): void {
    if (message[0] === 'log')
      return log[message[1]](message[2])
    if (message[0] === 'event')
      return notifyToWindow?.(message[1], message[2])
    const call = waiting.get(message[1])
    waiting.delete(message[1])
    if (message[0] === 'answer')
      call?.resolve(message[2] as never)
    else
      call?.reject(new Error(message[2]))
  }

  function startWorker(): RunningThread {
    // The environment is shared, since the proxy settings in it may change while the thread runs.
    const start: ThreadStart = { module: module.href, settings }
    const started: RunningThread = isProcess
      ? startProcess(start)
      : new Worker(new URL('./threadStart.mjs', import.meta.url), { env: SHARE_ENV, workerData: start })
    let reason = new Error('The work was ended')
    started.on('message', receive)
    started.on('error', (error: Error) => {
      log.error(`The thread of ${module.pathname} broke:`, error)
      reason = error
    })
    started.on('exit', () => {
      if (worker === started)
        worker = undefined
      waiting.forEach(({ reject }) => reject(reason))
      waiting.clear()
    })
    return started
  }

  function call(name: string, args: unknown[]): Promise<never> {
    return new Promise((resolve, reject) => {
      const id = ++lastId
      worker ??= startWorker()
      worker.postMessage([id, name, args] satisfies ThreadRequest, findMovableMemory(args))
      waiting.set(id, { resolve, reject })
    })
  }

  return {
    ask: (name, ...args) => call(name, args),
    start: () => void (worker ??= startWorker()),
    async stop() {
      if (!worker)
        return
      await Promise.race([call('stop', []), sleep(STOP_MS, undefined, { ref: false })])
        .catch(error => log.warn(`The thread of ${module.pathname} did not end properly:`, error))
      await Promise.race([worker?.terminate(), sleep(END_MS, undefined, { ref: false })])
    },
  }
}
