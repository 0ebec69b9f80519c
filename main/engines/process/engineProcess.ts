import type { ChildProcess } from 'node:child_process'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ProcessGuard } from '#main/shell/system/processGuard.ts'
import { spawn } from 'node:child_process'
import { dirname } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { endServerProcess } from '#main/shell/system/processGuard.ts'
import { isPortFree } from './freePorts.ts'
import { withoutSecrets } from './withoutSecrets.ts'

const HEALTH_INTERVAL_MS = 100
const HEALTH_PATIENCE_MS = 15_000
const END_PATIENCE_MS = 5000
/** What is kept of an engine's words, to say why it has ended. */
const LAST_WORDS_LENGTH = 1000

export class PortTakenError extends Error {}

export interface EngineStart {
  program: string
  args: string[]
  env: NodeJS.ProcessEnv
  port: number
  isHealthy: () => Promise<boolean>
  /** How long the engine may take to become healthy. */
  patienceMs?: number
  /** Writes the engine's output into the log. */
  captureLogs?: boolean
  signal: AbortSignal
}

interface EngineProcessOptions {
  /** The engine's name for users. */
  name: string
  /** Whether users can give it another port. */
  hasPortSetting?: boolean
  startsWithProgram?: boolean
  guard: ProcessGuard
  log: DesktopLogger
}

/** The one process of an engine, which may start others; they all end together. */
export function createEngineProcess({ name, hasPortSetting, startsWithProgram = false, guard, log }: EngineProcessOptions) {
  let running: ChildProcess | undefined
  /** Prompts for the engine wait meanwhile. */
  let isStarting = startsWithProgram

  async function start({ program, args, env, port, isHealthy, patienceMs = HEALTH_PATIENCE_MS, captureLogs, signal }: EngineStart): Promise<void> {
    await stop()
    if (!await isPortFree(port)) {
      const advice = hasPortSetting ? `or choose a different ${name} port` : `and start ${name} again`
      throw new PortTakenError(`Port ${port} is already in use by another application. Stop that application ${advice}.`)
    }
    signal.throwIfAborted()

    const child = spawn(program, args, {
      env,
      cwd: dirname(program),
      detached: process.platform !== 'win32',
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    running = child
    guard.watch(child)
    let lastWords = ''
    for (const stream of [child.stdout, child.stderr]) {
      stream.setEncoding('utf8').on('data', (text: string) => {
        lastWords = (lastWords + text).slice(-LAST_WORDS_LENGTH)
        if (captureLogs && text.trim())
          log.info(withoutSecrets(text.trim()))
      })
    }
    let ending: string | undefined
    const end = new Promise<void>((resolve) => {
      const finish = (reason: string) => {
        if (ending !== undefined)
          return
        // The last line may only point to the program's help; the error stands before it.
        const said = lastWords.trim().split('\n').filter(line => !/\busage\b|--help/i.test(line)).at(-1)
        ending = [reason, said && withoutSecrets(said)].filter(Boolean).join(': ')
        if (running === child) {
          running = undefined
          log.error(`${name} has ended by itself (${ending})`)
        }
        resolve()
      }
      child.once('error', error => finish(error.message))
      // The last output may come after the exit; processes that the engine has started may keep it open for ever.
      const outputEnd = new Promise(resolve => child.once('close', resolve))
      child.once('exit', (code, killedBy) => void Promise.race([outputEnd, wait(HEALTH_INTERVAL_MS)]).then(() => finish(killedBy ?? `exit code ${code}`)))
    })

    const deadline = performance.now() + patienceMs
    try {
      while (true) {
        const isReady = await isHealthy()
        if (ending !== undefined)
          throw new Error(`${name} has ended at once (${ending})`)
        if (isReady)
          return
        if (performance.now() > deadline)
          throw new Error(`${name} Service did not become healthy on port ${port}`)
        await Promise.race([end, wait(HEALTH_INTERVAL_MS, undefined, { signal })])
      }
    }
    catch (error) {
      await stop()
      throw error
    }
  }

  /** Returns when no process of the engine holds its port or its files any more. */
  async function stop(): Promise<void> {
    const child = running
    if (!child)
      return
    running = undefined
    await endServerProcess(child, END_PATIENCE_MS)
    await untilGroupEnds(child.pid)
  }

  async function endStarting<T>(work: () => Promise<T>): Promise<T> {
    try {
      return await work()
    }
    finally {
      isStarting = false
    }
  }

  return {
    start,
    stop,
    /** All that is done with the engine when the program starts. */
    atProgramStart: endStarting,
    whileStarting<T>(work: () => Promise<T>): Promise<T> {
      isStarting = true
      return endStarting(work)
    },
    /** A failed installation may have stopped the engine already. Then the earlier version is back in its place, and is started again. */
    async whileInstalling<T>(install: () => Promise<T>, startAgain: () => Promise<unknown>): Promise<T> {
      const wasRunning = running !== undefined
      try {
        return await install()
      }
      catch (error) {
        if (wasRunning && !running)
          await startAgain().catch((problem: Error) => log.warn(`The earlier ${name} does not start:`, problem))
        throw error
      }
    },
    /** Stops the engine for a newer version, for which prompts wait. */
    async makeWay(): Promise<void> {
      isStarting ||= running !== undefined
      await stop()
    },
    get isStarting() {
      return isStarting
    },
    get isRunning() {
      return running !== undefined
    },
  }
}

/** The guard ends what is left of the group; the system takes a moment for it. */
async function untilGroupEnds(pid: number | undefined): Promise<void> {
  if (!pid || process.platform === 'win32')
    return
  for (const deadline = performance.now() + 2000; performance.now() < deadline; await wait(50)) {
    try {
      process.kill(-pid, 0)
    }
    catch {
      return
    }
  }
}
