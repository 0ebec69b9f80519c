import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { McpListRequest, McpServerCatalog, McpServerFailure, McpToolsListResult, McpToolUseRequest, McpToolUseResult, SessionServerConfig } from '#shared/channels/tools.ts'
import type { ToolCommandPath } from '#shared/tools/toolCommandPath.ts'
import type { ServerConnection } from './connectServer.ts'
import type { Logins } from './logins/logins.ts'
import type { OpenServer } from './openServer.ts'
import { fullCommandFinder } from '#main/shell/system/commandPaths.ts'
import { createProcessGuard } from '#main/shell/system/processGuard.ts'
import { describeError } from '#shared/tools/describeError.ts'
import { untilAborted } from '#shared/untilAborted.ts'
import { connectServer, isHttpServer, withoutQuery } from './connectServer.ts'
import { createOpenServer, isServersOwnError, withoutSecrets } from './openServer.ts'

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

interface StartingServer {
  fingerprint: string
  catalog: Promise<McpServerCatalog>
  /** Until then listings wait for the server; later ones hardly do. */
  awaitedUntil: number
  giveUp: () => void
}

type HeldServer = OpenServer & { fingerprint: string }

interface ServerListing { commandPaths?: ToolCommandPath[], patience?: number, signal: AbortSignal }

interface Session {
  servers: Map<string, HeldServer>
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

  async function listTools(
    { serverConfigs, commandPaths, sessionId: given, keepsOthers, patience }: McpListRequest,
    { signal, owner }: { signal?: AbortSignal, owner?: AbortSignal } = {},
  ): Promise<McpToolsListResult> {
    const sessionId = given || crypto.randomUUID()
    log.debug('Listing tools', { sessionId, servers: serverConfigs.map(summaryOf) })
    const session = openSession(sessionId, owner)
    const ends = AbortSignal.any([session.end.signal, ...signal ? [signal] : []])

    // Two listings at once would start each server twice.
    const listing = session.lastListing.then(async () => {
      const configs = [...new Map(serverConfigs.map(config => [config.toolId, config])).values()]
      const isLeftOut = (toolId: string) => !keepsOthers && !configs.some(config => config.toolId === toolId)
      session.servers.forEach((_, toolId) => isLeftOut(toolId) && retire(session, toolId))
      session.starting.forEach(({ giveUp }, toolId) => isLeftOut(toolId) && giveUp())
      return Promise.all(configs.map(config =>
        listServer(session, config, { commandPaths, patience, signal: ends }).then(
          catalog => ({ catalog }),
          (error: ListingError): { failure: McpServerFailure } => ({
            failure: { toolId: config.toolId, message: describeError(error), needsLogin: error.needsLogin, isStarting: error.isStarting },
          }),
        ),
      ))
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
    const session: Session = sessions.get(sessionId)
      ?? { servers: new Map(), starting: new Map(), lastListing: Promise.resolve(), lastActive: Date.now(), runningCount: 0, end: new AbortController() }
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

  async function listServer(
    session: Session,
    config: SessionServerConfig,
    { commandPaths, patience = Infinity, signal }: ServerListing,
  ): Promise<McpServerCatalog> {
    const fingerprint = fingerprintOf(config, commandPaths)
    const open = session.servers.get(config.toolId)
    // Without an open server nothing may wait between here and the look into `starting`: a server that has just started would be missed in both.
    const isUsable = open && await open.isUsable(signal)
    signal.throwIfAborted()
    if (open && isUsable && open.fingerprint === fingerprint) {
      log.debug('Server already prepared. Reusing the same connection for tool %s', config.toolId)
      try {
        return await open.refreshCatalog(signal)
      }
      catch (error) {
        // Any other error means that the server was restarted: connect anew.
        if (signal.aborted || isServersOwnError(error))
          throw error
      }
    }
    if (open) {
      log.info('Server args changed or its connection has ended. Creating a new connection for tool %s', config.toolId)
      retire(session, config.toolId)
    }

    let start = session.starting.get(config.toolId)
    if (start?.fingerprint !== fingerprint) {
      start?.giveUp()
      start = startServer(session, config, fingerprint, commandPaths)
    }
    const timeLeft = Math.max(times.connectLate, start.awaitedUntil - Date.now())
    const limit = AbortSignal.timeout(Math.min(patience, timeLeft))
    try {
      return await untilAborted(start.catalog, AbortSignal.any([signal, limit]))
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
        server = createOpenServer({ config, connection, login, log, times, signal: session.end.signal, close: () => close(config.toolId, connection) })
        const catalog = await server.readCatalog(signal)
        signal.throwIfAborted()
        silent.delete(config.url ?? '')
        session.servers.set(config.toolId, { ...server, fingerprint })
        return catalog
      }
      catch (error) {
        server?.close()
        const message = server?.explain(error) ?? describeError(error)
        log.warn('Error connecting to server %s: %s', config.toolId, withoutSecrets(message, config))
        const wish = signal.aborted ? undefined : await login?.explainFailure(message)
        throw Object.assign(new Error(wish?.message ?? message), { needsLogin: wish?.needsLogin })
      }
    }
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

    return whileActive(session, () => server.call({ functionName, toolArgs }, signal))
  }

  function retire(session: Session, toolId: string) {
    session.servers.get(toolId)?.retire()
    session.servers.delete(toolId)
  }

  function close(toolId: string, connection: ServerConnection) {
    log.debug('Closing session %s...', toolId)
    const closed = connection.close().catch(() => {}).finally(() => closing.delete(closed))
    closing.add(closed)
  }

  /** Also ends servers during a call: nobody waits for its answer any more. */
  function endSession(sessionId: string) {
    const session = sessions.get(sessionId)
    sessions.delete(sessionId)
    session?.end.abort()
    session?.servers.forEach(server => server.close())
  }

  function endServersOf(ids: string[]) {
    const isOfThem = (toolId: string) => toolId.split(':').some(id => ids.includes(id))
    for (const session of sessions.values()) {
      session.servers.forEach((_, toolId) => isOfThem(toolId) && retire(session, toolId))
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

type ListingError = Error & Pick<McpServerFailure, 'needsLogin' | 'isStarting'>

const summaryOf = ({ toolId, transport, url, command }: SessionServerConfig) => ({ toolId, transport, target: url ? withoutQuery(url) : command })

/** A server whose fingerprint has changed needs a new connection. */
function fingerprintOf({ command, args = [], env = {}, url, headers = {}, auth, ...config }: SessionServerConfig, commandPaths?: ToolCommandPath[]): string {
  return JSON.stringify(isHttpServer(config) ? [url, headers, auth] : [command && fullCommandFinder(command, commandPaths), args, env])
}
