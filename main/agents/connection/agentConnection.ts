import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ProcessGuard } from '#main/shell/system/processGuard.ts'
import type { WireMessage } from './readMessages.ts'
import { once } from 'node:events'
import { setImmediate as nextTurn, setTimeout as wait } from 'node:timers/promises'
import spawn from 'cross-spawn'
import { causeInOutput } from '#main/shell/system/causeInOutput.ts'
import { commandOnSearchPath } from '#main/shell/system/commandOnSearchPath.ts'
import { endServerProcess } from '#main/shell/system/processGuard.ts'
import { ACPError, errorFromAgent, METHOD_NOT_FOUND } from '../acpError.ts'
import { parseMessage, readLines } from './readMessages.ts'

const ANSWER_LIMIT_MS = 60_000
const OUTPUT_LIMIT = 16_000
/** Prompts may be long; the beginning tells what the agent was asked. */
const LOGGED_LENGTH = 500
/** A dead agent's last words may still be on their way. */
const LAST_WORDS_MS = 500

const TIMEOUT_REASONS: Record<string, string> = {
  'initialize': 'Agent failed to respond during initialization. Check if the agent is properly installed and authenticated.',
  'session/new': 'Failed to create session - agent not responding. Try restarting the agent.',
  'session/load': 'Failed to load session - agent not responding. The session may no longer exist.',
}

interface AgentConnectionOptions {
  command: string
  args?: string[]
  cwd: string
  env: NodeJS.ProcessEnv
  guard: ProcessGuard
  log: DesktopLogger
  onNotification: (method: string, params: unknown) => void
  /** Answers what the agent asks; undefined when there is no such method. The signal aborts when the agent withdraws its question. */
  onRequest: (method: string, params: unknown, request: { id: string, signal: AbortSignal }) => Promise<unknown> | undefined
  answerLimitMs?: number
}

/** Writes all that agents say and are told into the log, to find out why one behaves oddly. Only then, since it may hold prompts. */
const logsMessages = /^(?:1|true|yes|on)$/i.test(process.env.VORN_ACP_LOG_SESSION_UPDATES?.trim() ?? '')

interface OpenRequest { resolve: (result: unknown) => void, reject: (error: Error) => void, timer?: NodeJS.Timeout }

/** Starts an agent's program and speaks with it: JSON-RPC, one message a line. */
export function openAgentConnection(
  { command, args = [], cwd, env, guard, log, onNotification, onRequest, answerLimitMs = ANSWER_LIMIT_MS }: AgentConnectionOptions,
) {
  const child = spawn(commandOnSearchPath(command, env), args, { cwd, env, stdio: 'pipe', windowsHide: true, detached: process.platform !== 'win32' })
  const openRequests = new Map<unknown, OpenRequest>()
  const askedByAgent = new Map<unknown, AbortController>()
  const ended = Promise.withResolvers<ACPError>()
  let lastId = 0
  let end: ACPError | undefined
  /** What the agent has printed besides its messages: the end of it, and how much there was. */
  let output = ''
  let outputLength = 0
  /** How much output there was when the agent was last asked something: what it printed before is about other things. */
  let lengthWhenAsked = 0

  guard.watch(child)
  child.once('error', (error: NodeJS.ErrnoException) => {
    finish(new ACPError('CONNECTION_FAILED', error.code === 'ENOENT' ? `The command "${command}" was not found` : error.message, { originalError: error }))
  })
  child.once('exit', async (code, signal) => {
    await Promise.race([once(child, 'close'), wait(LAST_WORDS_MS)])
    const how = code === null ? 'Agent process exited' : `Agent process exited with code ${code}`
    finish(
      new ACPError('CONNECTION_FAILED', [how, causeInOutput(outputSince(lengthWhenAsked))].filter(Boolean).join(': '), { originalError: { code, signal } }),
    )
  })
  // Writing to an agent that has ended fails; its exit tells why.
  child.stdin!.on('error', () => {})
  child.stderr!.setEncoding('utf8').on('data', keepOutput)
  void read()

  const isAlive = () => !end && child.exitCode === null && child.signalCode === null

  const outputSince = (start: number) => output.slice(Math.max(0, output.length - (outputLength - start)))

  function keepOutput(text: string) {
    if (logsMessages)
      log.debug(`${command} prints:`, text.trimEnd())
    output = (output + text).slice(-OUTPUT_LIMIT)
    outputLength += text.length
  }

  function finish(error: ACPError) {
    if (end)
      return
    end = error
    for (const { reject, timer } of openRequests.values()) {
      clearTimeout(timer)
      reject(error)
    }
    openRequests.clear()
    askedByAgent.forEach(question => question.abort())
    ended.resolve(error)
  }

  async function read() {
    try {
      for await (const line of readLines(child.stdout!)) {
        const message = parseMessage(line)
        if (message)
          await receive(message)
        else if (line)
          keepOutput(`${line}\n`)
      }
      // An agent that exits also closes its output; its exit tells more.
      await wait(LAST_WORDS_MS)
      if (isAlive())
        void close('The agent has closed its output')
    }
    catch (error) {
      if (isAlive())
        void close((error as Error).message)
    }
  }

  async function receive(message: WireMessage) {
    const { id, method, params } = message
    if (logsMessages)
      log.debug(`${command} says:`, JSON.stringify(message))
    try {
      if (id !== undefined && ('result' in message || 'error' in message)) {
        settle(message)
        // Lets the caller act on the answer before the next message is read.
        await nextTurn()
      }
      else if (method && id !== undefined) {
        void answer(id, method, params)
      }
      else if (method === '$/cancel_request') {
        askedByAgent.get((params as { requestId?: unknown } | undefined)?.requestId)?.abort()
      }
      else if (method) {
        onNotification(method, params)
      }
    }
    catch (error) {
      log.warn(`A message of "${command}" (${method ?? 'an answer'}) could not be handled:`, error)
    }
  }

  function settle({ id, result, error }: WireMessage) {
    const request = openRequests.get(id)
    if (!request)
      return log.warn(`"${command}" answered a request that is not open: ${id}`)
    openRequests.delete(id)
    clearTimeout(request.timer)
    if (error)
      request.reject(errorFromAgent(error))
    else
      request.resolve(result)
  }

  async function answer(id: NonNullable<WireMessage['id']> | null, method: string, params: unknown) {
    const question = new AbortController()
    askedByAgent.set(id, question)
    try {
      const result = onRequest(method, params, { id: String(id), signal: question.signal })
      write(result ? { id, result: await result } : { id, error: { code: METHOD_NOT_FOUND, message: `Method not found: ${method}` } })
    }
    catch (error) {
      log.warn(`A question of "${command}" (${method}) could not be answered:`, error)
      write({ id, error: { code: -32603, message: (error as Error).message } })
    }
    finally {
      askedByAgent.delete(id)
    }
  }

  function write(message: object) {
    if (end || !child.stdin!.writable)
      return
    const line = JSON.stringify({ jsonrpc: '2.0', ...message })
    if (logsMessages)
      log.debug(`${command} is told:`, line.slice(0, LOGGED_LENGTH))
    child.stdin!.write(`${line}\n`)
  }

  /** With `Infinity` the answer may take as long as the agent lives. An answer after the limit goes to `onLate`. */
  function request<Result>(method: string, params: object, limitMs: number | undefined = answerLimitMs, onLate?: (result: unknown) => void): Promise<Result> {
    if (end)
      return Promise.reject(end)
    const id = ++lastId
    const { promise, resolve, reject } = Promise.withResolvers<unknown>()
    const timer = limitMs === Infinity
      ? undefined
      : setTimeout(() => {
          if (onLate)
            openRequests.set(id, { resolve: onLate, reject() {} })
          else
            openRequests.delete(id)
          const reason = TIMEOUT_REASONS[method] ?? `Request ${method} timed out after ${limitMs}ms. The agent may be unresponsive.`
          reject(
            new ACPError('TIMEOUT', [reason, causeInOutput(outputSince(lengthWhenAsked))].filter(Boolean).join('\n\n'), {
              recoverable: true,
              originalError: { method, limitMs },
            }),
          )
        }, limitMs)
    openRequests.set(id, { resolve, reject, timer })
    log.debug(`${command}: ${method}`)
    lengthWhenAsked = outputLength
    write({ id, method, params })
    return promise as Promise<Result>
  }

  function notify(method: string, params: object) {
    log.debug(`${command}: ${method}`)
    write({ method, params })
  }

  /** Ends the agent and all that it has started. */
  async function close(reason: string | ACPError = 'Connection closed') {
    finish(typeof reason === 'string' ? new ACPError('CONNECTION_FAILED', reason) : reason)
    await endServerProcess(child)
  }

  return {
    request,
    notify,
    close,
    /** Resolves when the agent has ended, with the reason. */
    ended: ended.promise,
    /** Answers what the agent has printed beside its messages since this call. */
    listen() {
      const start = outputLength
      return async () => {
        // What the agent prints comes through a pipe of its own, and may be read after an answer that was sent later.
        await nextTurn()
        return outputSince(start)
      }
    },
  }
}
