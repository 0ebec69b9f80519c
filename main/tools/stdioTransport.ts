/*
 * Runs a server as a child process and exchanges JSON-RPC messages with it, one line of JSON each,
 * over its standard input and output. `start` has to come first, since `send` rejects without a
 * child whose input is writable. Output passes from `read`, which cuts it into lines, to
 * `receive`, which hands valid messages to `onmessage`. The first cause found for the end is kept
 * in `reason`, and later sends fail with it.
 */
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import type { JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js'
import type { ChildProcess } from 'node:child_process'
import type { ProcessGuard } from '#main/shell/system/processGuard.ts'
import { homedir } from 'node:os'
import { setTimeout as wait } from 'node:timers/promises'
import { JSONRPCMessageSchema } from '@modelcontextprotocol/sdk/types.js'
import spawn from 'cross-spawn'
import { causeInOutput } from '#main/shell/system/causeInOutput.ts'
import { endServerProcess } from '#main/shell/system/processGuard.ts'
import { MESSAGE_LIMIT_BYTES } from './guardedAnswer.ts'

const ERROR_OUTPUT_LIMIT = 4000
const REASON_LIMIT_MS = 1000

interface StdioTransportOptions {
  command: string
  args: string[]
  env: NodeJS.ProcessEnv
  guard: ProcessGuard
  log: { debug: (...details: unknown[]) => void }
}

interface StdioTransport extends Transport {
  /** Why the server is gone, as far as it said so. */
  reason: () => string | undefined
}

/** Starts a server's program and speaks with it in lines. */
export function createStdioTransport({ command, args, env, guard, log }: StdioTransportOptions): StdioTransport {
  let child: ChildProcess | undefined
  let reason: string | undefined
  let errorOutput = ''
  // Pieces of a line whose end has not come yet. They stay bytes until then, because a chunk may
  // end in the middle of a UTF-8 character.
  let line: Buffer[] = []
  let lineLength = 0
  const ended = Promise.withResolvers<void>()

  const transport: StdioTransport = { start, send, close, reason: () => reason }

  function start(): Promise<void> {
    return new Promise((resolve, reject) => {
      // Outside Windows, `detached` makes the child lead its own process group, which the guard
      // and `endServerProcess` need to signal it together with what it started.
      const started = spawn(command, args, { env, cwd: homedir(), stdio: 'pipe', windowsHide: true, detached: process.platform !== 'win32' })
      child = started
      guard.watch(started)
      started.once('spawn', resolve)
      started.once('error', (error: NodeJS.ErrnoException) => {
        reason = error.code === 'ENOENT' ? `The command "${command}" was not found` : error.message
        reject(new Error(reason))
      })
      // Unlike `exit`, `close` waits until the output streams have ended, so `errorOutput` is
      // complete when the cause is looked up in it.
      started.once('close', (code, signal) => {
        reason ??= [`The server has ended (${signal ?? `exit code ${code}`})`, causeInOutput(errorOutput)].filter(Boolean).join(': ')
        ended.resolve()
        transport.onclose?.()
      })
      started.stdin!.on('error', error => transport.onerror?.(error))
      started.stdout!.on('data', read)
      started.stderr!.on('data', (chunk: Buffer) => errorOutput = (errorOutput + chunk).slice(-ERROR_OUTPUT_LIMIT))
    })
  }

  function read(chunk: Buffer) {
    let rest = chunk
    // With `A\nB\nC`, A and B are received in this loop and C waits in `line` for the next chunk.
    for (let end = rest.indexOf(10); end >= 0; end = rest.indexOf(10)) {
      receive(Buffer.concat([...line, rest.subarray(0, end)]).toString('utf8').trim())
      line = []
      lineLength = 0
      rest = rest.subarray(end + 1)
    }
    line.push(rest)
    lineLength += rest.length
    // Measured after the complete lines are taken off, so many small messages in one chunk do not
    // add up.
    if (lineLength > MESSAGE_LIMIT_BYTES) {
      line = []
      lineLength = 0
      // Set before closing, so that the `close` handler's `??=` does not replace it with the bare
      // signal or exit code.
      reason = `The server sent an answer of more than ${MESSAGE_LIMIT_BYTES / 1024 / 1024} MB and was ended`
      void close()
    }
  }

  function receive(text: string) {
    if (!text)
      return
    let message: JSONRPCMessage
    try {
      message = JSONRPCMessageSchema.parse(JSON.parse(text))
    }
    catch {
      // Many servers print a greeting. It may hold secrets, so only its length is logged.
      log.debug(`A server printed a line of ${text.length} characters that is no message`)
      return
    }
    transport.onmessage?.(message)
  }

  function send(message: JSONRPCMessage): Promise<void> {
    return new Promise((resolve, reject) => {
      if (!child?.stdin?.writable)
        return reject(new Error(reason ?? 'The server has ended'))
      child.stdin.write(`${JSON.stringify(message)}\n`, (error) => {
        if (!error)
          return resolve()
        // A server that takes no more input is about to end, and tells why.
        void Promise.race([ended.promise, wait(REASON_LIMIT_MS)]).then(() => reject(error))
      })
    })
  }

  async function close() {
    // No more messages are read from here on, but the output still has to flow: a full pipe could
    // block the server while it ends, and unread output would hold back the `close` event.
    child?.stdout?.removeListener('data', read).resume()
    if (child)
      await endServerProcess(child)
  }

  return transport
}
