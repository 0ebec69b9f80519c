import type { ThreadMessage, ThreadRequest, ThreadStart } from './threadMessages.ts'
import type { ThreadLog, ThreadService, ThreadSurroundings } from './threadService.ts'
import { format } from 'node:util'
import { parentPort, workerData } from 'node:worker_threads'
import { overrideAddresses, readAddressOverrides } from '#shared/addresses.ts'
import { withOwnTurns } from './fileTurns.ts'
import { findMovableMemory } from './threadMessages.ts'

/** Runs in the thread: loads its module and answers with what that offers. */
type CreateService = (surroundings: ThreadSurroundings<unknown>) => ThreadService<Record<string, (...args: unknown[]) => unknown>>

const send = (message: ThreadMessage) => parentPort ? parentPort.postMessage(message, findMovableMemory(message)) : process.send!(message)
const writer = (level: keyof ThreadLog) => (...args: unknown[]) => send(['log', level, format(...args)])
const log: ThreadLog = { debug: writer('debug'), info: writer('info'), warn: writer('warn'), error: writer('error') }

process.on('unhandledRejection', reason => log.error('A task failed unnoticed:', reason))
overrideAddresses(readAddressOverrides(process.env))

if (!parentPort) {
  // Ctrl+C reaches every process of a terminal. This process has to outlast the program, which may still store something.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'])
    process.on(signal, () => {})
  process.on('disconnect', () => process.exit())
}

const { module, settings } = (parentPort ? workerData : JSON.parse(process.argv[2]!)) as ThreadStart
const { createService } = await import(module) as { createService: CreateService }
const service = createService({ settings, log, notifyToWindow: (channel, payload) => send(['event', channel, payload as never]) })

const port = parentPort ?? process
port.on('message', async ([id, name, args]: ThreadRequest) => {
  try {
    const value = withOwnTurns(() => name === 'stop' ? service.stop?.() : service[name]!(...args))
    // Only promises are awaited, so that immediate answers keep the order of their requests.
    send(['answer', id, value instanceof Promise ? await value : value])
  }
  catch (error) {
    send(['failure', id, error instanceof Error ? error.message : String(error)])
  }
})
