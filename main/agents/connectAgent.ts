import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ProcessGuard } from '#main/shell/system/processGuard.ts'
import type { ACPConfigValue } from '#shared/agents/configOptions.ts'
import type { ACPPermissionRequest, ACPSessionNews, ACPStreamUpdate } from '#shared/agents/sessionEvents.ts'
import type { ACPSessionListPage } from '#shared/channels/agents.ts'
import type { AgentSession, SessionHistory } from './session/agentSession.ts'
import type { AgentMcpServer } from './session/mcpServerShapes.ts'
import { stat } from 'node:fs/promises'
import { summarizeACPPlanEntries } from '#shared/agents/planSummary.ts'
import { mapToAgentMode } from '#shared/agents/sessionModes.ts'
import { isRecord } from '#shared/isRecord.ts'
import { ACPError, hasErrorCode, INVALID_PARAMS, METHOD_NOT_FOUND } from './acpError.ts'
import { openAgentConnection } from './connection/agentConnection.ts'
import { buildACPCommandEnv } from './connection/agentEnvironment.ts'
import { applyAnswer, createAgentSession } from './session/agentSession.ts'
import { creditError } from './session/claudeCredit.ts'
import { mcpServerShapes } from './session/mcpServerShapes.ts'
import { createPermissions } from './session/permissions.ts'
import { readSessionList } from './session/readSessionList.ts'
import { readUpdate } from './session/readUpdate.ts'
import { createSessionNews } from './session/sessionNews.ts'
import { setConfigOption, setMode } from './session/sessionSettings.ts'

export interface AgentEvents {
  onUpdate: (update: ACPStreamUpdate) => void
  onPermission: (request: ACPPermissionRequest) => void
  /** The request needs no answer any more. */
  onPermissionEnd: (request: Pick<ACPPermissionRequest, 'sessionId' | 'requestId'>) => void
}

export interface AgentOptions extends AgentEvents {
  command: string
  args?: string[]
  /** Laid over the user's environment. */
  env?: Record<string, string>
  workspacePath: string
  guard: ProcessGuard
  log: DesktopLogger
  /** How long the agent may take for an answer; a prompt may take as long as it wants. */
  answerLimitMs?: number
  /** How long the agent may take to start: its program may have to be downloaded first. */
  startLimitMs?: number
  /** Ends the agent, also while it starts. Its open requests fail with the signal's reason, an `ACPError`. */
  signal?: AbortSignal
}

interface AgentCapabilities {
  loadSession?: boolean
  promptCapabilities?: { image?: boolean, audio?: boolean, embeddedContext?: boolean }
  sessionCapabilities?: Record<string, unknown>
}

interface InitializeAnswer { agentInfo?: { name?: string, version?: string }, agentCapabilities?: AgentCapabilities }

interface PromptAnswer { stopReason?: string, usage?: unknown }
interface Prompt {
  sessionId: string
  text: string
  attachments?: unknown[]
  /** Runs before the prompt is sent. */
  prepare?: () => Promise<void>
}
interface SessionPage { sessions?: unknown, nextCursor?: string | null }
export interface SessionStart { workspacePath: string, mcpServers?: readonly AgentMcpServer[] }

/** After these answers Claude, Gemini and Qwen edit without asking, and may not report that their mode has changed. Other lasting answers permit less than a mode. */
function allowsAllEdits({ name, optionId }: Record<string, unknown>, toolCall: unknown) {
  return name === 'Yes, allow all edits during this session' || (optionId === 'proceed_always' && isRecord(toolCall) && toolCall.kind === 'edit')
}
/** The mode in which Claude, or Gemini and Qwen, edit without asking. */
const EDIT_MODES = ['acceptEdits', 'autoEdit']

/** Nobody waits long for an agent that hangs when its session is over. */
const CLOSE_LIMIT_MS = 5000

/** With thousands of old sessions Claude takes long to list them. */
const RESPONSE_LIMIT_MS = 30_000

export type AgentClient = Awaited<ReturnType<typeof connectAgent>>

async function requireFolder(path: string): Promise<void> {
  // Without this check, the system's error would name the agent's program, not the folder.
  const info = await stat(path).catch(() => undefined)
  if (!info?.isDirectory())
    throw new ACPError('SESSION_ERROR', `The folder "${path}" does not exist`, { recoverable: true })
}

/** Starts a coding agent. One process may have many sessions, which work side by side. */
export async function connectAgent(options: AgentOptions) {
  const { command, args, env: overrides, workspacePath, guard, log, signal, onUpdate, onPermission, onPermissionEnd } = options
  const { answerLimitMs, startLimitMs = answerLimitMs } = options
  await requireFolder(workspacePath)
  const env = await buildACPCommandEnv(log, { ...overrides, ACP_CLIENT: 'vorn' })
  signal?.throwIfAborted()
  const sessions = new Map<string, AgentSession>()
  const { tell, endCalls } = createSessionNews(onUpdate)
  const permissions = createPermissions({ onRequest: onPermission, onEnd: onPermissionEnd })
  const connection = openAgentConnection({ command, args, cwd: workspacePath, env, guard, log, answerLimitMs, onNotification: hear, onRequest: answer })
  signal?.addEventListener('abort', () => void connection.close(signal.reason))
  const { agentInfo, agentCapabilities = {} } = await connection.request<InitializeAnswer>('initialize', {
    protocolVersion: 1,
    // Agents have tools of their own for files and commands.
    clientCapabilities: { fs: { readTextFile: false, writeTextFile: false }, terminal: false },
    clientInfo: { name: 'Vorn Studio', version: '1.0.0' },
  }, startLimitMs).catch(async (error) => {
    signal?.throwIfAborted()
    await connection.close()
    throw error
  })
  log.info(`Connected to ${agentInfo?.name ?? command} ${agentInfo?.version ?? ''}`)

  function hear(method: string, params: unknown) {
    if (method !== 'session/update' || !isRecord(params) || !isRecord(params.update))
      return
    // Some agents tell of a session before they answer that it has begun.
    const session = keep(String(params.sessionId ?? ''), { workspacePath })
    const news = readUpdate(session, params.update)
    if (news?.type === 'plan') {
      log.info(
        `[agentMode:plan] Received plan update: ${news.plan.entries.length} entries`,
        JSON.stringify({ sessionId: session.sessionId, ...summarizeACPPlanEntries(news.plan.entries) }),
      )
    }
    if (news)
      tell(session, news)
  }

  function answer(method: string, params: unknown, request: { id: string, signal: AbortSignal }) {
    if (!['session/request_permission', 'permission/request'].includes(method) || !isRecord(params))
      return undefined
    const session = keep(String(params.sessionId ?? ''), { workspacePath })
    // The agent may not have told of this tool call before.
    const toolCall = session.toolCalls.update(isRecord(params.toolCall) ? params.toolCall : {})
    if (toolCall.toolId)
      tell(session, { type: 'tool_call', toolCall })
    session.callsToTell.flush()
    const answered = permissions.ask(session, toolCall, params, request)
    void answered.then(({ outcome }) => {
      const chosen = outcome.outcome === 'selected' && Array.isArray(params.options)
        && params.options.find(option => isRecord(option) && option.optionId === outcome.optionId)
      // Codex calls a command "pending" that runs as soon as it is allowed, and does not correct that.
      if (chosen && String(chosen.kind).startsWith('allow') && session.toolCalls.isPending(toolCall.toolId))
        tell(session, { type: 'tool_call', toolCall: session.toolCalls.update({ toolCallId: toolCall.toolId, status: 'in_progress' }) })
      if (chosen && allowsAllEdits(chosen, params.toolCall))
        showEditMode(session).catch(error => log.warn('The agent does not say that it edits without asking:', error))
    })
    return answered
  }

  async function showEditMode(session: AgentSession): Promise<void> {
    const modeId = EDIT_MODES.find(id => mapToAgentMode(session.availableModes, id))
    if (!modeId)
      return
    await setMode(connection, session, modeId)
    // Not all agents report the new mode themselves.
    tell(session, { type: 'current_mode_update', modeId: session.currentModeId })
  }

  function keep(sessionId: string, start: SessionStart): AgentSession {
    const session = sessions.get(sessionId) ?? createAgentSession(sessionId, start.workspacePath)
    sessions.set(sessionId, session)
    return session
  }

  function sessionOf(sessionId: string): AgentSession {
    const session = sessions.get(sessionId)
    if (!session)
      throw new ACPError('SESSION_ERROR', 'The session is not open', { recoverable: true })
    return session
  }

  /** Offers the tool servers in one form after the other until the agent takes one. */
  async function begin(
    method: string,
    params: object,
    { workspacePath, mcpServers = [] }: SessionStart,
    onLate?: (begun: unknown) => void,
  ): Promise<Record<string, unknown> | null> {
    await requireFolder(workspacePath)
    const shapes = mcpServerShapes(mcpServers)
    for (const [index, shape] of shapes.entries()) {
      try {
        return await connection.request(method, { ...params, cwd: workspacePath, mcpServers: shape }, undefined, onLate)
      }
      catch (error) {
        if (!hasErrorCode(error, INVALID_PARAMS) || index === shapes.length - 1)
          throw error
        log.warn(`${method}: the agent refuses form ${index + 1} of ${shapes.length} of the tool servers`)
      }
    }
    throw new Error('There is always a last form')
  }

  function remember(session: AgentSession, { workspacePath }: SessionStart, answer: unknown): AgentSession {
    session.workspacePath = workspacePath
    applyAnswer(session, answer)
    return session
  }

  async function createSession(start: SessionStart): Promise<AgentSession> {
    /** Nobody waits for the session any more, and Claude would keep a program of 190 MB for it. */
    function endLate(begun: unknown) {
      if (isRecord(begun) && typeof begun.sessionId === 'string')
        deleteSession(keep(begun.sessionId, start).sessionId).catch(error => log.warn('A session that has begun too late could not be ended:', error))
    }
    const heard = connection.listen()
    const begun = await begin('session/new', {}, start, endLate).catch(async (error) => {
      throw (error.type === 'TIMEOUT' && creditError({ command, args, env }, await heard(), 'start')) || error
    })
    const sessionId = begun?.sessionId
    if (typeof sessionId !== 'string' || !sessionId)
      throw new ACPError('SESSION_ERROR', 'The agent has not begun a session', { recoverable: true })
    return remember(keep(sessionId, start), start, begun)
  }

  /** While it loads, the agent repeats the session's history, which is passed on only with a `replayRequestId`. */
  async function loadSession({ sessionId, replayRequestId, askedFor, ...start }: SessionStart & SessionHistory & { sessionId: string }): Promise<AgentSession> {
    if (!agentCapabilities.loadSession)
      throw new ACPError('SESSION_ERROR', 'This agent cannot load sessions', { recoverable: true })
    const isKnown = sessions.has(sessionId)
    const session = keep(sessionId, start)
    session.toolCalls.clear()
    session.isLoading = true
    session.history = { replayRequestId, askedFor }
    try {
      const loaded = await begin('session/load', { sessionId }, start)
      endCalls(session)
      return remember(session, start, loaded)
    }
    catch (error) {
      if (!isKnown)
        sessions.delete(sessionId)
      throw error
    }
    finally {
      session.isLoading = false
    }
  }

  async function listSessions({ cwd, cursor }: { cwd?: string, cursor?: string }): Promise<ACPSessionListPage> {
    const page = await connection.request<SessionPage | null>('session/list', { ...cwd && { cwd }, ...cursor && { cursor } }).catch((error) => {
      if (hasErrorCode(error, METHOD_NOT_FOUND))
        return null
      throw error
    })
    return { sessions: readSessionList(page?.sessions), nextCursor: page?.nextCursor ?? null }
  }

  /** Whether the agent answers at all, whatever its sessions wait for. */
  const isResponsive = (): Promise<boolean> =>
    connection.request('session/list', { cwd: workspacePath }, RESPONSE_LIMIT_MS).then(() => true, error => error.type !== 'TIMEOUT')

  /** Opens a copy that knows all that was said so far. */
  async function forkSession({ sessionId, ...start }: SessionStart & { sessionId: string }): Promise<AgentSession> {
    const forked = await begin('session/fork', { sessionId }, start)
    const copyId = forked?.sessionId
    if (typeof copyId !== 'string' || !copyId || copyId === sessionId)
      throw new ACPError('SESSION_ERROR', 'The agent has not copied the session', { recoverable: true })
    return remember(keep(copyId, start), start, forked)
  }

  /** Closes a session; its history stays with the agent. */
  async function closeSession(sessionId: string): Promise<void> {
    permissions.cancelAll(sessionId)
    try {
      if (sessions.has(sessionId) && agentCapabilities.sessionCapabilities?.close)
        await connection.request('session/close', { sessionId }, CLOSE_LIMIT_MS)
    }
    finally {
      sessions.delete(sessionId)
    }
  }

  /** Deletes the session's history, too. False when the agent cannot delete sessions. */
  async function deleteSession(sessionId: string): Promise<boolean> {
    await closeSession(sessionId)
    if (!agentCapabilities.sessionCapabilities?.delete)
      return false
    await connection.request('session/delete', { sessionId })
    return true
  }

  /** Answers when the agent's turn has ended. */
  async function prompt({ sessionId, text, attachments = [], prepare }: Prompt): Promise<PromptAnswer> {
    const session = sessionOf(sessionId)
    const turn = { isCancelled: false }
    session.turn = turn
    session.told.begin()
    // Also before the waits below: what earlier calls print meanwhile would stand in the new reply.
    session.toolCalls.clear()
    let end: Extract<ACPSessionNews, { type: 'turn_end' }> = { type: 'turn_end', stopReason: 'cancelled' }
    try {
      await prepare?.()
      await session.lastChange
      // Some agents would create a renamed folder anew, and work there.
      await requireFolder(session.workspacePath)
      // The agent would not connect an earlier "cancel" with this prompt.
      if (turn.isCancelled)
        return { stopReason: 'cancelled' }
      session.history = undefined
      session.toolCalls.clear()
      // What the agent has asked while no page had the session open would block the prompt.
      permissions.cancelAll(sessionId)
      const heard = connection.listen()
      const answer = await connection.request<PromptAnswer | null>('session/prompt', { sessionId, prompt: [{ type: 'text', text }, ...attachments] }, Infinity)
      const failure = creditError({ command, args, env }, await heard(), 'prompt')
      if (failure)
        throw failure
      end = { type: 'turn_end', stopReason: answer?.stopReason ?? null }
      return answer ?? {}
    }
    catch (error) {
      end = { type: 'turn_end', stopReason: null, errorMessage: (error as Error).message }
      throw error
    }
    finally {
      // A turn that was given up may end during the next one.
      if (session.turn === turn) {
        session.turn = undefined
        permissions.cancelAll(sessionId)
        endCalls(session, end.errorMessage === undefined && end.stopReason !== 'cancelled')
        tell(session, end)
      }
    }
  }

  /** Only asks the agent to stop: the turn ends when the agent answers the prompt. */
  function cancel(sessionId: string): void {
    const turn = sessions.get(sessionId)?.turn
    if (turn)
      turn.isCancelled = true
    connection.notify('session/cancel', { sessionId })
    permissions.cancelAll(sessionId)
  }

  return {
    version: agentInfo?.version,
    capabilities: agentCapabilities,
    /** Resolves when the agent has ended, with the reason. */
    ended: connection.ended,
    disconnect: () => connection.close(),
    isResponsive,
    session: (sessionId: string) => sessions.get(sessionId),
    createSession,
    loadSession,
    listSessions,
    forkSession,
    closeSession,
    deleteSession,
    prompt,
    cancel,
    setMode: async ({ sessionId, modeId }: { sessionId: string, modeId: string }) => setMode(connection, sessionOf(sessionId), modeId),
    setConfigOption: async ({ sessionId, ...choice }: { sessionId: string, configId: string, value: ACPConfigValue }) =>
      setConfigOption(connection, sessionOf(sessionId), choice),
    openPermissions: permissions.openOf,
    respondToPermission: permissions.respond,
  }
}
