import type { Tool } from '@modelcontextprotocol/sdk/types.js'
import type { McpListRequest, McpServerCatalog, McpServerFailure, McpToolsListResult, McpToolUseRequest, McpToolUseResult, SessionServerConfig } from '#shared/channels/tools.ts'
import type { ToolCommandPath } from '#shared/tools/toolCommandPath.ts'
import type { DesktopLogger } from '../shell/log/desktopLogger.ts'
import type { ServerConnection } from './connectServer.ts'
import type { Logins, ServerLogin } from './logins/logins.ts'
import { CallToolResultSchema, ErrorCode, ListPromptsResultSchema, ListResourcesResultSchema, ListToolsResultSchema, McpError, ResultSchema } from '@modelcontextprotocol/sdk/types.js'
import { contentOf } from '#shared/tools/contentOf.ts'
import { describeError, isTimeout } from '#shared/tools/describeError.ts'
import { hasForgottenUs } from '#shared/tools/hasForgottenUs.ts'
import { fullCommandFinder } from '../shell/system/commandPaths.ts'
import { createProcessGuard } from '../shell/system/processGuard.ts'
import { connectServer, isHttpServer, withoutQuery } from './connectServer.ts'

export const sessionTimes = {
  /** Without a listing or a call for so long, a session ends. */
  idle: 60 * 60_000,
  idleCheck: 30_000,
  /** How long listings wait for a server after its start, and for its answers. */
  connect: 60_000,
  /** How long later listings wait for such a server, and for an open one to list its tools anew. */
  connectLate: 3000,
  /** So long a remote server that did not answer gets only `connectLate` from new sessions, too. */
  silence: 5 * 60_000,
  /** A package may be downloaded before its server starts. That goes on without the listing. */
  start: 10 * 60_000,
  call: 10 * 60_000,
}

/** A longer answer fits into no model and would hold up the page. */
const ANSWER_LIMIT = 32 * 1024 * 1024

const LONGEST_TIMER_MS = 2 ** 31 - 1

/** Against servers whose lists never end. */
const PAGE_LIMIT = 100

interface OpenServer extends ServerConnection {
  config: SessionServerConfig
  fingerprint: string
  login?: ServerLogin
  catalog?: McpServerCatalog
  lastCall: Promise<void>
  callCount: number
  /** A call did not get through: the server may have been restarted. */
  isInDoubt?: boolean
  /** A call was stopped, which may still keep the server busy. */
  wasStopped?: boolean
  /** No session holds it any more; it ends after its last call. */
  isRetired?: boolean
}

interface StartingServer {
  fingerprint: string
  catalog: Promise<McpServerCatalog>
  /** Until then listings wait for the server; later ones hardly do. */
  awaitedUntil: number
  giveUp: () => void
}

interface ServerListing { commandPaths?: ToolCommandPath[], patience?: number, signal: AbortSignal }

interface Session {
  servers: Map<string, OpenServer>
  starting: Map<string, StartingServer>
  lastListing: Promise<unknown>
  lastActive: number
  /** Listings and calls under way. */
  runningCount: number
  end: AbortController
  /** Ends the session together with the page that uses it. */
  owner?: AbortSignal
}

interface McpSessionsOptions {
  logins: Pick<Logins, 'providerFor'>
  log: DesktopLogger
  times?: typeof sessionTimes
}

export type McpSessions = ReturnType<typeof createMcpSessions>

/** The open servers of each chat. They stay open from one message to the next. */
export function createMcpSessions({ logins, log, times = sessionTimes }: McpSessionsOptions) {
  const sessions = new Map<string, Session>()
  const guard = createProcessGuard()
  const closing = new Set<Promise<void>>()
  /** Addresses of servers that did not answer, and until when that is remembered. */
  const silent = new Map<string, number>()
  const idleCheck = setInterval(closeIdle, times.idleCheck)
  idleCheck.unref()

  async function listTools({ serverConfigs, commandPaths, sessionId: given, keepsOthers, patience }: McpListRequest, { signal, owner }: { signal?: AbortSignal, owner?: AbortSignal } = {}): Promise<McpToolsListResult> {
    const sessionId = given || crypto.randomUUID()
    log.debug('Listing tools', { sessionId, servers: serverConfigs.map(summaryOf) })
    const session = openSession(sessionId, owner)
    const ends = AbortSignal.any([session.end.signal, ...signal ? [signal] : []])

    // Two listings at once would start each server twice.
    const listing = session.lastListing.then(async () => {
      const configs = [...new Map(serverConfigs.map(config => [config.toolId, config])).values()]
      const isLeftOut = (toolId: string) => !keepsOthers && !configs.some(config => config.toolId === toolId)
      session.servers.forEach((server, toolId) => isLeftOut(toolId) && retire(session, server))
      session.starting.forEach(({ giveUp }, toolId) => isLeftOut(toolId) && giveUp())
      return Promise.all(configs.map(config => listServer(session, config, { commandPaths, patience, signal: ends }).then(
        catalog => ({ catalog }),
        (error: ListingError): { failure: McpServerFailure } => ({ failure: { toolId: config.toolId, message: describeError(error), needsLogin: error.needsLogin, isStarting: error.isStarting } }),
      )))
    })
    session.lastListing = listing
    const outcomes = await whileActive(session, () => listing)
    const wasStopped = ends.aborted
    // The caller never learns the id of a new session whose listing was stopped.
    const isUseless = session.servers.size + session.starting.size === 0 || (wasStopped && !given)
    if (isUseless && session.lastListing === listing && sessions.get(sessionId) === session)
      endSession(sessionId)

    if (wasStopped)
      return { status: 500, sessionId, servers: [], message: 'The listing was stopped' }
    return {
      status: 200,
      sessionId,
      servers: outcomes.flatMap(outcome => 'catalog' in outcome ? outcome.catalog : []),
      failures: outcomes.flatMap(outcome => 'failure' in outcome ? outcome.failure : []),
    }
  }

  function openSession(sessionId: string, owner?: AbortSignal): Session {
    const session: Session = sessions.get(sessionId) ?? { servers: new Map(), starting: new Map(), lastListing: Promise.resolve(), lastActive: Date.now(), runningCount: 0, end: new AbortController() }
    sessions.set(sessionId, session)
    if (owner && session.owner !== owner) {
      session.owner = owner
      owner.addEventListener('abort', () => {
        if (session.owner === owner && sessions.get(sessionId) === session)
          endSession(sessionId)
      }, { once: true, signal: session.end.signal })
    }
    return session
  }

  async function whileActive<T>(session: Session, work: () => Promise<T>): Promise<T> {
    session.runningCount++
    try {
      return await work()
    }
    finally {
      session.runningCount--
      session.lastActive = Date.now()
    }
  }

  async function listServer(session: Session, config: SessionServerConfig, { commandPaths, patience = Infinity, signal }: ServerListing): Promise<McpServerCatalog> {
    const fingerprint = fingerprintOf(config, commandPaths)
    const open = session.servers.get(config.toolId)
    // After a stopped call, a server that still answers keeps what it holds, such as the pages of a browser.
    if (open?.wasStopped)
      await assertAnswers(open, signal).catch(() => open.isInDoubt ||= !signal.aborted)
    signal.throwIfAborted()
    if (open && open.fingerprint === fingerprint && !open.isGone() && !open.isInDoubt) {
      log.debug('Server already prepared. Reusing the same connection for tool %s', config.toolId)
      try {
        return await refreshCatalog(session, open, signal)
      }
      catch (error) {
        // Any other error means that the server was restarted: connect anew.
        if (signal.aborted || isServersOwnError(error))
          throw error
      }
    }
    if (open) {
      log.info('Server args changed or its connection has ended. Creating a new connection for tool %s', config.toolId)
      retire(session, open)
    }

    let start = session.starting.get(config.toolId)
    if (start?.fingerprint !== fingerprint) {
      start?.giveUp()
      start = startServer(session, config, fingerprint, commandPaths)
    }
    const timeLeft = Math.max(times.connectLate, start.awaitedUntil - Date.now())
    const limit = AbortSignal.timeout(Math.min(patience, timeLeft))
    try {
      return await Promise.race([start.catalog, whenAborted(signal), whenAborted(limit)])
    }
    catch (error) {
      if (signal.aborted || !limit.aborted)
        throw error
      const isStarting = patience < timeLeft || undefined
      if (!isStarting) {
        log.warn('Server %s did not answer in time', config.toolId)
        // A server on this machine may still be loading its package.
        if (isHttpServer(config))
          silent.set(config.url!, Date.now() + times.silence)
      }
      throw Object.assign(new Error('The server did not answer in time', { cause: error }), { isStarting })
    }
  }

  /** Throws when a server is stuck: a call would wait for as long as it may take. */
  async function assertAnswers(server: OpenServer, signal: AbortSignal): Promise<void> {
    server.wasStopped = false
    try {
      // An error is an answer, too.
      await server.client.request({ method: 'ping' }, ResultSchema, { signal, timeout: times.connectLate })
    }
    catch (error) {
      server.wasStopped ||= signal.aborted
      signal.throwIfAborted()
      if (!isServersOwnError(error))
        throw error
    }
  }

  /** The server joins the session once it has started, even when no listing waits for it any more. */
  function startServer(session: Session, config: SessionServerConfig, fingerprint: string, commandPaths: ToolCommandPath[] | undefined): StartingServer {
    const end = new AbortController()
    const signal = AbortSignal.any([end.signal, session.end.signal])
    const isKnownSilent = (silent.get(config.url ?? '') ?? 0) > Date.now()
    const start: StartingServer = { fingerprint, catalog: connect(), awaitedUntil: Date.now() + (isKnownSilent ? times.connectLate : times.connect), giveUp }
    session.starting.set(config.toolId, start)
    start.catalog.then(forget, forget)
    return start

    function forget() {
      if (session.starting.get(config.toolId) === start)
        session.starting.delete(config.toolId)
    }

    function giveUp() {
      forget()
      end.abort()
    }

    async function connect(): Promise<McpServerCatalog> {
      const login = isHttpServer(config) ? await logins.providerFor(config) : undefined
      let server: OpenServer | undefined
      try {
        const connection = await connectServer({ config, commandPaths, authProvider: login?.provider, guard, log, signal, timeout: times.start })
        server = { ...connection, config, fingerprint, login, lastCall: Promise.resolve(), callCount: 0 }
        const catalog = await readCatalog(server, signal)
        signal.throwIfAborted()
        silent.delete(config.url ?? '')
        session.servers.set(config.toolId, server)
        return catalog
      }
      catch (error) {
        if (server)
          close(server)
        const message = server?.explain(error) ?? describeError(error)
        log.warn('Error connecting to server %s: %s', config.toolId, withoutSecrets(message, config))
        const wish = signal.aborted ? undefined : await login?.explainFailure(message)
        throw Object.assign(new Error(wish?.message ?? message), { needsLogin: wish?.needsLogin })
      }
    }
  }

  /** When a server is stuck, answers what it offered last. */
  async function refreshCatalog(session: Session, server: OpenServer, signal: AbortSignal): Promise<McpServerCatalog> {
    const known = server.catalog!
    const reading = readCatalog(server, session.end.signal)
    const limit = AbortSignal.timeout(times.connectLate)
    try {
      return await Promise.race([reading, whenAborted(signal), whenAborted(limit)])
    }
    catch (error) {
      if (signal.aborted || !limit.aborted)
        throw error
      log.warn('Server %s does not list its tools in time', server.config.toolId)
      reading.catch(failure => server.isInDoubt ||= !isServersOwnError(failure))
      return known
    }
  }

  async function readCatalog(server: OpenServer, signal: AbortSignal): Promise<McpServerCatalog> {
    const { client, config: { toolId } } = server
    const capabilities = client.getServerCapabilities() ?? {}
    const mayChange = [capabilities.tools, capabilities.prompts, capabilities.resources].some(list => list?.listChanged)
    if (server.catalog && !mayChange)
      return server.catalog

    const options = { signal, timeout: times.connect }
    /** The server's tools are of use without its prompts and resources. */
    const orNone = <T>(list: Promise<T[]>) => list.catch((error) => {
      log.warn('A list of server %s could not be read: %s', toolId, withoutSecrets(describeError(error), server.config))
      return []
    })
    const [tools, prompts, resources] = await Promise.all([
      capabilities.tools ? readPages(params => client.request({ method: 'tools/list', params }, ListToolsResultSchema, options), answer => answer.tools as Tool[]) : [],
      capabilities.prompts ? orNone(readPages(params => client.request({ method: 'prompts/list', params }, ListPromptsResultSchema, options), answer => answer.prompts)) : [],
      capabilities.resources ? orNone(readPages(params => client.request({ method: 'resources/list', params }, ListResourcesResultSchema, options), answer => answer.resources)) : [],
    ])
    return server.catalog = { toolId, tools, prompts, resources }
  }

  async function useTool({ sessionId, toolId, functionName, toolArgs }: McpToolUseRequest, signal = new AbortController().signal): Promise<McpToolUseResult> {
    log.info('Using remote MCP tool', { sessionId, toolId, functionName })
    const refuse = (status: number, error: string) => {
      log.error(error)
      return { status, error }
    }
    if (!sessionId)
      return refuse(400, 'Session ID is required')
    if (!toolId)
      return refuse(400, 'Tool ID is required')
    const session = sessions.get(sessionId)
    const server = session?.servers.get(toolId)
    if (!session || !server || server.isGone())
      return refuse(404, 'Tool not found in session')

    try {
      const result = await whileActive(session, () => inTurn(server, signal, async () => {
        if (server.wasStopped || server.isInDoubt)
          await assertAnswers(server, signal)
        return withTimeLimit(times.call, signal, either => server.client.request(
          { method: 'tools/call', params: { name: functionName, arguments: toolArgs } },
          CallToolResultSchema,
          { signal: either, timeout: LONGEST_TIMER_MS },
        ))
      }))
      server.isInDoubt = false
      const content = contentOf(result)
      if (JSON.stringify(content).length > ANSWER_LIMIT)
        return refuse(500, `The tool answered with more than ${ANSWER_LIMIT / 1024 / 1024} MB`)
      return { status: 200, body: content, isError: result.isError }
    }
    catch (error) {
      if (signal.aborted) {
        server.wasStopped = true
        return { status: 500, error: 'The call was stopped' }
      }
      server.isInDoubt = !isServersOwnError(error)
      const message = server.explain(error)
      log.error('Error calling tool %s: %s', functionName, withoutSecrets(message, server.config))
      return { status: hasForgottenUs(error) ? 404 : 500, error: (await server.login?.explainFailure(message))?.message ?? message }
    }
  }

  /** Many a server cannot take a second call while it works on one. */
  async function inTurn<T>(server: OpenServer, signal: AbortSignal, call: () => Promise<T>): Promise<T> {
    const previous = server.lastCall
    const turn = Promise.withResolvers<void>()
    server.lastCall = previous.then(() => turn.promise)
    server.callCount++
    try {
      signal.throwIfAborted()
      await Promise.race([previous, whenAborted(signal)])
      return await call()
    }
    finally {
      turn.resolve()
      if (--server.callCount === 0 && server.isRetired)
        close(server)
    }
  }

  function retire(session: Session, server: OpenServer) {
    session.servers.delete(server.config.toolId)
    server.isRetired = true
    if (server.callCount === 0)
      close(server)
  }

  function close(server: OpenServer) {
    log.debug('Closing session %s...', server.config.toolId)
    const closed = server.close().catch(() => {}).finally(() => closing.delete(closed))
    closing.add(closed)
  }

  /** Also ends servers during a call: nobody waits for its answer any more. */
  function endSession(sessionId: string) {
    const session = sessions.get(sessionId)
    sessions.delete(sessionId)
    session?.end.abort()
    session?.servers.forEach(close)
  }

  function endServersOf(ids: string[]) {
    const isOfThem = (toolId: string) => toolId.split(':').some(id => ids.includes(id))
    for (const session of sessions.values()) {
      session.servers.forEach((server, toolId) => isOfThem(toolId) && retire(session, server))
      session.starting.forEach(({ giveUp }, toolId) => isOfThem(toolId) && giveUp())
    }
  }

  function closeIdle() {
    const limit = Date.now() - times.idle
    for (const [sessionId, { lastActive, runningCount }] of sessions) {
      if (lastActive < limit && runningCount === 0) {
        log.info('Closing expired session', sessionId)
        endSession(sessionId)
      }
    }
  }

  return {
    listTools,
    useTool,
    endSession,
    endServersOf,
    async stop() {
      log.info('Stopping tool servers')
      clearInterval(idleCheck)
      ;[...sessions.keys()].forEach(endSession)
      await Promise.all(closing)
      guard.stop()
    },
  }
}

const whenAborted = (signal: AbortSignal) => new Promise<never>((_, reject) => signal.addEventListener('abort', () => reject(signal.reason), { once: true }))

type ListingError = Error & Pick<McpServerFailure, 'needsLogin' | 'isStarting'>

async function readPages<Page extends { nextCursor?: string }, Item>(readPage: (params?: { cursor: string }) => Promise<Page>, itemsOf: (page: Page) => Item[]): Promise<Item[]> {
  const items: Item[] = []
  let cursor: string | undefined
  for (let count = 0; count < PAGE_LIMIT; count++) {
    const page = await readPage(cursor ? { cursor } : undefined)
    // Servers that take no notice of the cursor send their first page again.
    if (cursor && page.nextCursor === cursor)
      break
    items.push(...itemsOf(page))
    cursor = page.nextCursor
    if (!cursor)
      break
  }
  return items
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
const isServersOwnError = (error: unknown) => error instanceof McpError && error.code !== ErrorCode.ConnectionClosed && !isTimeout(error)

const summaryOf = ({ toolId, transport, url, command }: SessionServerConfig) => ({ toolId, transport, target: url ? withoutQuery(url) : command })

/** A server whose fingerprint has changed needs a new connection. */
function fingerprintOf({ command, args = [], env = {}, url, headers = {}, auth, ...config }: SessionServerConfig, commandPaths?: ToolCommandPath[]): string {
  return JSON.stringify(isHttpServer(config) ? [url, headers, auth] : [command && fullCommandFinder(command, commandPaths), args, env])
}

/** Servers like to repeat in their errors what they were given. */
function withoutSecrets(text: string, { env = {}, headers = {}, auth }: SessionServerConfig): string {
  const secrets = [...Object.values(env), ...Object.values(headers), auth?.token, auth?.clientSecret].filter(value => value && value.length >= 6)
  return secrets.reduce<string>((clean, secret) => clean.replaceAll(secret!, '…'), text)
}
