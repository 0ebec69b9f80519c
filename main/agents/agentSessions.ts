import type { ACPAgentId } from '#shared/agents/agentIds.ts'
import type { ACPPermissionRequest } from '#shared/agents/sessionEvents.ts'
import type { ACPSessionInfo, ACPSessionListPage, CreateSessionRequest, LoadSessionRequest, RestoreCheckpointRequest, SendPromptAnswer, SendPromptRequest, SessionStart } from '#shared/channels/agents.ts'
import type { OpenSessionsOptions } from './openSessions.ts'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { canChangeFolder, isLocalAgentId, supportsACPSessionHistory } from '#shared/agents/agentIds.ts'
import { untilAborted } from '#shared/untilAborted.ts'
import { ACPError, asGone } from './acpError.ts'
import { createCheckpoints } from './checkpoints.ts'
import { loadAnywhere } from './loadAnywhere.ts'
import { createOpenSessions } from './openSessions.ts'
import { createOwnSessions } from './ownSessions.ts'
import { createSpareSessions } from './spareSessions.ts'
import { adapterOf, startKeyOf } from './startAgent.ts'
import { findUnusedCodexCopies } from './unusedCodexCopies.ts'

/** How long a cancelled turn may go on before the user gets the session back. */
const STOP_LIMIT_MS = 3000
/** OpenCode may send the last piece of its reply just after it has ended the turn. */
const LAST_PIECE_MS = 300
/** How long an agent goes on after it has listed its sessions: the user often opens one of them. */
const KEPT_MS = 60_000
/** How long a page that is loaded anew may take to take up the session that it shows. */
const NEXT_PAGE_MS = 15_000

const unawaited = () => new ACPError('CANCELLED', 'Nobody waits for the session any more', { recoverable: true })

export function createAgentSessions(options: OpenSessionsOptions) {
  const open = createOpenSessions(options)
  const own = createOwnSessions({ path: join(options.folder, 'own-sessions.json'), log: options.log })
  const spares = createSpareSessions({ open, own })
  const checkpoints = createCheckpoints({ open, own })
  const loads = new Map<string, Promise<unknown>>()
  /** The sessions for which chats wait, each with a controller that ends the waiting. */
  const awaited = new Map<SessionStart, AbortController>()

  async function whileAwaited<Result>(request: SessionStart, begin: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
    const stopper = new AbortController()
    awaited.set(request, stopper)
    try {
      return await begin(stopper.signal)
    }
    finally {
      awaited.delete(request)
    }
  }

  async function stopStart({ startId }: { startId: string }): Promise<void> {
    const [request, stopper] = [...awaited].find(([request]) => request.startId === startId) ?? []
    if (!request)
      return
    awaited.delete(request)
    if (![...awaited.keys()].some(other => startKeyOf(other) === startKeyOf(request)))
      await open.stopStart(request)
    await spares.letGo(request)
    stopper!.abort(unawaited())
  }

  /** One of the user's hooks may delay a session. After a stop, neither the user nor the next prompt waits for it. */
  function createSession(request: CreateSessionRequest, signal: AbortSignal): Promise<ACPSessionInfo> {
    const begun = beginSession(request)
    begun.then(({ id }) => signal.aborted ? spares.keep(id) : undefined, () => {})
    return untilAborted(begun, signal)
  }

  async function beginSession(request: CreateSessionRequest): Promise<ACPSessionInfo> {
    // A spare session has no memory tool, and an agent learns of its tools only when a session begins.
    const spare = request.userPersonaMemory ? undefined : await spares.take(request)
    if (spare) {
      await open.choose(spare, request)
      return open.infoOf(spare)
    }
    // `stopStart` was called while this waited for the spare session.
    if (!awaited.has(request))
      throw unawaited()
    return open.begin(request, (client, start) => client.createSession(start))
  }

  /** A page that was loaded anew may ask again while the session is still being loaded. */
  function loadSession(request: LoadSessionRequest): Promise<ACPSessionInfo> {
    const { sessionId } = request
    const load = () => loadNext(request)
    const info = (loads.get(sessionId) ?? Promise.resolve()).then(load, load)
    loads.set(sessionId, info)
    const forget = () => void (loads.get(sessionId) === info && loads.delete(sessionId))
    info.then(forget, forget)
    return info
  }

  async function loadNext(request: LoadSessionRequest): Promise<ACPSessionInfo> {
    const { sessionId, agentId, replayRequestId } = request
    const known = open.lookUp(sessionId)
    const isMoved = known && known.client.session(sessionId)!.workspacePath !== await open.folderFor(request)
    if (known?.agentId === agentId && !isMoved && replayRequestId === undefined) {
      if (known.giveUp)
        return open.infoOf(sessionId)
      // The user may have chosen another model meanwhile, for which the agent must start anew.
      if (await open.fits(sessionId, request)) {
        await open.choose(sessionId, request)
        return open.infoOf(sessionId)
      }
    }
    if (known?.giveUp)
      throw new ACPError('SESSION_ERROR', 'The agent is still at work', { recoverable: true })
    if (isMoved && !canChangeFolder(agentId))
      throw new ACPError('SESSION_ERROR', `${known.agentName} cannot go on in another folder. Begin a new session there.`, { recoverable: true })
    const info = await open.begin(request, async (client, start) => {
      // Agents load no session that is open; some would go on in the old folder.
      if (open.lookUp(sessionId))
        await open.leave(sessionId)
      return loadAnywhere(client, { ...start, sessionId, replayRequestId })
    }).catch(asGone)
    if (info.id === sessionId)
      return info
    await own.add(info.id, { kind: 'unused' })
    open.get(info.id).sourceSessionId = sessionId
    return open.infoOf(info.id)
  }

  async function listSessions(
    { agentId, workspacePath, cursor }: { agentId: ACPAgentId, workspacePath?: string, cursor?: string },
  ): Promise<ACPSessionListPage> {
    if (!supportsACPSessionHistory(agentId))
      throw new ACPError('SESSION_ERROR', 'Session listing is not supported for this agent', { recoverable: true })
    // Local models are asked through Claude's program, which remembers all sessions together.
    const page = await open.ask(isLocalAgentId(agentId) ? 'claude' : agentId, client => client.listSessions({ cwd: workspacePath, cursor }), {
      keepsAgentMs: KEPT_MS,
    })
    const isHidden = await own.isHidden()
    const copies = agentId === 'codex' ? await findUnusedCodexCopies(page.sessions.map(({ sessionId }) => sessionId)) : undefined
    return { ...page, sessions: page.sessions.filter(({ sessionId }) => !isHidden(sessionId) && !copies?.has(sessionId)) }
  }

  /** The page's signal tells when it is gone. */
  async function sendPrompt({ sessionId, prompt, attachments, userPersonaMemory }: SendPromptRequest, page: AbortSignal): Promise<SendPromptAnswer> {
    const session = open.get(sessionId)
    if (session.modeProblem)
      throw new ACPError('SESSION_ERROR', session.modeProblem, { recoverable: true })
    if (session.giveUp)
      throw new ACPError('SESSION_ERROR', 'The agent is still at work', { recoverable: true })
    const givenUp = new Promise<SendPromptAnswer>((resolve) => {
      session.giveUp = () => resolve({ stopReason: 'cancelled' })
    })
    const turn = new AbortController()
    let shownIn: AbortSignal
    session.showIn = (page) => {
      shownIn = page
      // When no other page follows, nobody would see what the agent does and asks.
      const stop = async () => !turn.signal.aborted && shownIn === page && cancelGeneration(sessionId)
      const stopLater = () =>
        setTimeout(() => void stop().catch(error => options.log.warn('A turn that nobody sees could not be stopped:', error)), NEXT_PAGE_MS).unref()
      page.addEventListener('abort', stopLater, { signal: turn.signal })
    }
    session.showIn(page)
    async function prepare() {
      await session.memory?.write(userPersonaMemory ?? { detailsById: {} })
      await own.use(sessionId)
    }
    try {
      const { stopReason = null, usage } = await open.pool.run(
        session.agent,
        client => Promise.race([client.prompt({ sessionId, text: prompt, attachments, prepare }), givenUp]),
      )
      if (session.agentId === 'opencode')
        await wait(LAST_PIECE_MS)
      return { stopReason, ...usage !== undefined && { usage } }
    }
    finally {
      turn.abort()
      session.giveUp = session.showIn = undefined
      session.usedAt = Date.now()
    }
  }

  /** Only asks the agent to stop: the turn has ended when `sendPrompt` answers. */
  function cancelGeneration(sessionId: string): void {
    const session = open.get(sessionId)
    const { giveUp } = session
    session.client.cancel(sessionId)
    if (!giveUp)
      return
    setTimeout(() => {
      if (session.giveUp !== giveUp)
        return
      // An agent that does not stop is ended, unless other sessions are at work in it.
      const isAlone = session.agent.tasks === 1
      giveUp()
      if (isAlone)
        void open.pool.end(session.agent)
    }, STOP_LIMIT_MS).unref()
  }

  function respondToPermission({ optionId, ...request }: Pick<ACPPermissionRequest, 'sessionId' | 'requestId'> & { optionId: string }): void {
    if (!open.get(request.sessionId).client.respondToPermission(request, optionId))
      throw new ACPError('SESSION_ERROR', 'Permission request not found or already resolved', { recoverable: true })
  }

  async function setSessionMode({ sessionId, modeId }: { sessionId: string, modeId: string }): Promise<ACPSessionInfo> {
    const session = open.get(sessionId)
    await session.client.setMode({ sessionId, modeId })
    session.modeProblem = undefined
    return open.infoOf(sessionId)
  }

  async function terminateSession({ sessionId, isSplitDeleted }: { sessionId: string, isSplitDeleted?: boolean }): Promise<void> {
    // The agent stops at once, whatever becomes of the checkpoints.
    await Promise.all([
      open.lookUp(sessionId) && open.leave(sessionId),
      isSplitDeleted && checkpoints.removeOf(sessionId),
    ])
  }

  /** Answers how many sessions keep adapters from being renewed, after it has ended them if that is allowed. */
  async function endAdapted({ isAllowed }: { isAllowed: boolean }): Promise<number> {
    await spares.endAll()
    const adapted = open.all().filter(({ agentId }) => adapterOf(agentId))
    if (!isAllowed)
      return adapted.length
    await Promise.all([...new Set(adapted.map(({ agent }) => agent))].map(open.pool.end))
    return 0
  }

  return {
    createSession: (request: CreateSessionRequest) => whileAwaited(request, signal => createSession(request, signal)),
    readOffer: spares.readOffer,
    loadSession: (request: LoadSessionRequest) => whileAwaited(request, () => loadSession(request)),
    stopStart,
    listSessions,
    createCheckpoint: checkpoints.create,
    restoreCheckpoint: (request: RestoreCheckpointRequest) => whileAwaited(request, () => checkpoints.restore(request)),
    sendPrompt,
    cancelGeneration,
    respondToPermission,
    setSessionMode,
    setSessionModel: open.setModel,
    /** The session as it is now, if it is open. */
    findSession: (sessionId: string) => open.lookUp(sessionId) && open.infoOf(sessionId),
    /** For a page that was loaded anew: the session, with what the agent has told and asked meanwhile. */
    takeUpSession({ sessionId, since = Infinity }: { sessionId: string, since?: number }, page: AbortSignal) {
      const session = open.lookUp(sessionId)
      session?.showIn?.(page)
      return session
        && {
          ...open.infoOf(sessionId),
          permissionRequests: session.client.openPermissions(sessionId),
          told: session.client.session(sessionId)!.told.since(since),
        }
    },
    terminateSession,
    endAdapted,
    endIdle: open.pool.endIdle,
    endAll: open.pool.endAll,
  }
}
