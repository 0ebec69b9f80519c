import type { Tool } from '@modelcontextprotocol/sdk/types.js'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { McpServerCatalog, McpToolUseRequest, McpToolUseResult, SessionServerConfig } from '#shared/channels/tools.ts'
import type { ServerConnection } from './connectServer.ts'
import type { ServerLogin } from './logins/logins.ts'
import { CallToolResultSchema, ErrorCode, ListPromptsResultSchema, ListResourcesResultSchema, ListToolsResultSchema, McpError, ResultSchema } from '@modelcontextprotocol/sdk/types.js'
import { contentOf } from '#shared/tools/contentOf.ts'
import { describeError, isTimeout } from '#shared/tools/describeError.ts'
import { hasForgottenUs } from '#shared/tools/hasForgottenUs.ts'
import { readPages } from '#shared/tools/readPages.ts'
import { untilAborted } from '#shared/untilAborted.ts'

/** A longer answer fits into no model and would hold up the page. */
const ANSWER_LIMIT = 32 * 1024 * 1024

const LONGEST_TIMER_MS = 2 ** 31 - 1

interface OpenServerOptions {
  config: SessionServerConfig
  connection: ServerConnection
  login?: ServerLogin
  log: DesktopLogger
  times: { connect: number, connectLate: number, call: number }
  /** Aborted when the chat that uses the server has ended. */
  signal: AbortSignal
  close: () => void
}

export type OpenServer = ReturnType<typeof createOpenServer>

/** A tool server that has started: its calls, one after the other, and whether it can still be used. */
export function createOpenServer({ config, connection: { client, isGone, explain }, login, log, times, signal: ends, close }: OpenServerOptions) {
  let catalog: McpServerCatalog | undefined
  let lastCall = Promise.resolve()
  let callCount = 0
  /** A call did not get through: the server may have been restarted. */
  let isInDoubt = false
  /** A call was stopped, which may still keep the server busy. */
  let wasStopped = false
  /** Nobody holds the server any more; it ends after its last call. */
  let isRetired = false

  /** Throws when a server is stuck: a call would wait for as long as it may take. */
  async function assertAnswers(signal: AbortSignal): Promise<void> {
    wasStopped = false
    try {
      // An error is an answer, too.
      await client.request({ method: 'ping' }, ResultSchema, { signal, timeout: times.connectLate })
    }
    catch (error) {
      wasStopped ||= signal.aborted
      signal.throwIfAborted()
      if (!isServersOwnError(error))
        throw error
    }
  }

  /** After a stopped call, a server that still answers keeps what it holds, such as the pages of a browser. */
  async function isUsable(signal: AbortSignal): Promise<boolean> {
    if (wasStopped)
      await assertAnswers(signal).catch(() => isInDoubt ||= !signal.aborted)
    return !isGone() && !isInDoubt
  }

  /** When a server is stuck, answers what it offered last. */
  async function refreshCatalog(signal: AbortSignal): Promise<McpServerCatalog> {
    const known = catalog!
    const reading = readCatalog(ends)
    const limit = AbortSignal.timeout(times.connectLate)
    try {
      return await untilAborted(reading, AbortSignal.any([signal, limit]))
    }
    catch (error) {
      if (signal.aborted || !limit.aborted)
        throw error
      log.warn('Server %s does not list its tools in time', config.toolId)
      reading.catch(failure => isInDoubt ||= !isServersOwnError(failure))
      return known
    }
  }

  async function readCatalog(signal: AbortSignal): Promise<McpServerCatalog> {
    const capabilities = client.getServerCapabilities() ?? {}
    const mayChange = [capabilities.tools, capabilities.prompts, capabilities.resources].some(list => list?.listChanged)
    if (catalog && !mayChange)
      return catalog

    const options = { signal, timeout: times.connect }
    /** The server's tools are of use without its prompts and resources. */
    const orNone = <T>(list: Promise<T[]>) => list.catch((error) => {
      log.warn('A list of server %s could not be read: %s', config.toolId, withoutSecrets(describeError(error), config))
      return []
    })
    const [tools, prompts, resources] = await Promise.all([
      capabilities.tools
        ? readPages(params => client.request({ method: 'tools/list', params }, ListToolsResultSchema, options), answer => answer.tools as Tool[])
        : [],
      capabilities.prompts
        ? orNone(readPages(params => client.request({ method: 'prompts/list', params }, ListPromptsResultSchema, options), answer => answer.prompts))
        : [],
      capabilities.resources
        ? orNone(readPages(params => client.request({ method: 'resources/list', params }, ListResourcesResultSchema, options), answer => answer.resources))
        : [],
    ])
    return catalog = { toolId: config.toolId, tools, prompts, resources }
  }

  /** Many a server cannot take a second call while it works on one. */
  async function inTurn<T>(signal: AbortSignal, call: () => Promise<T>): Promise<T> {
    const previous = lastCall
    const turn = Promise.withResolvers<void>()
    lastCall = previous.then(() => turn.promise)
    callCount++
    try {
      signal.throwIfAborted()
      await untilAborted(previous, signal)
      return await call()
    }
    finally {
      turn.resolve()
      if (--callCount === 0 && isRetired)
        close()
    }
  }

  async function call({ functionName, toolArgs }: Pick<McpToolUseRequest, 'functionName' | 'toolArgs'>, signal: AbortSignal): Promise<McpToolUseResult> {
    try {
      const result = await inTurn(signal, async () => {
        if (wasStopped || isInDoubt)
          await assertAnswers(signal)
        return withTimeLimit(times.call, signal, either => client.request(
          { method: 'tools/call', params: { name: functionName, arguments: toolArgs } },
          CallToolResultSchema,
          { signal: either, timeout: LONGEST_TIMER_MS },
        ))
      })
      isInDoubt = false
      const content = contentOf(result)
      if (JSON.stringify(content).length <= ANSWER_LIMIT)
        return { status: 200, body: content, isError: result.isError }
      const error = `The tool answered with more than ${ANSWER_LIMIT / 1024 / 1024} MB`
      log.error(error)
      return { status: 500, error }
    }
    catch (error) {
      if (signal.aborted) {
        wasStopped = true
        return { status: 500, error: 'The call was stopped' }
      }
      isInDoubt = !isServersOwnError(error)
      const message = explain(error)
      log.error('Error calling tool %s: %s', functionName, withoutSecrets(message, config))
      return { status: hasForgottenUs(error) ? 404 : 500, error: (await login?.explainFailure(message))?.message ?? message }
    }
  }

  function retire(): void {
    isRetired = true
    if (callCount === 0)
      close()
  }

  return { isGone, explain, isUsable, readCatalog, refreshCatalog, call, retire, close }
}

/** Some systems' timers go on while the computer sleeps. That uses up only one of the steps, and an answer that has come is read before the next. */
async function withTimeLimit<T>(ms: number, signal: AbortSignal, work: (either: AbortSignal) => Promise<T>): Promise<T> {
  const limit = new AbortController()
  let steps = 10
  const timer = setInterval(() => --steps === 0 && limit.abort(new McpError(ErrorCode.RequestTimeout, 'Request timed out')), ms / steps)
  try {
    return await work(AbortSignal.any([signal, limit.signal]))
  }
  finally {
    clearInterval(timer)
  }
}

/** An answer of the server, as opposed to a connection that broke. */
export const isServersOwnError = (error: unknown) => error instanceof McpError && error.code !== ErrorCode.ConnectionClosed && !isTimeout(error)

/** Servers like to repeat in their errors what they were given. */
export function withoutSecrets(text: string, { env = {}, headers = {}, auth }: SessionServerConfig): string {
  const secrets = [...Object.values(env), ...Object.values(headers), auth?.token, auth?.clientSecret].filter(value => value && value.length >= 6)
  return secrets.reduce<string>((clean, secret) => clean.replaceAll(secret!, '…'), text)
}
