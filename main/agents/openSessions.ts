import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ProcessGuard } from '#main/shell/system/processGuard.ts'
import type { ACPAgentId } from '#shared/agents/agentIds.ts'
import type { ACPSessionEndedEvent, ACPSessionInfo, CreateSessionRequest } from '#shared/channels/agents.ts'
import type { Adapters } from './adapters/adapters.ts'
import type { PooledAgent } from './agentPool.ts'
import type { AgentClient, AgentEvents, SessionStart } from './connectAgent.ts'
import type { LocalProviderProbe } from './detection/localProviders.ts'
import type { LocalModels } from './localModels.ts'
import type { SessionMemory } from './memory/sessionMemory.ts'
import type { AgentSession } from './session/agentSession.ts'
import { mkdir, rm } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { isInside } from '#main/shell/system/zipLinks.ts'
import { isLocalAgentId } from '#shared/agents/agentIds.ts'
import { parseLegacyCodexRuntimeModelId } from '#shared/agents/reasoningLevels.ts'
import { ACPError, SessionGoneError } from './acpError.ts'
import { byUse, createAgentPool } from './agentPool.ts'
import { conversationFolder, sessionsFolder } from './conversationFolders.ts'
import { chooseLocalModel, withLocalModels } from './localModels.ts'
import { createSessionMemory } from './memory/sessionMemory.ts'
import { chooseFirstMode, setOption } from './session/sessionChoices.ts'
import { adapterOf, agentNameOf, startAgent, startKeyOf } from './startAgent.ts'

interface OpenSession {
  agentId: ACPAgentId
  agentName: string
  agent: PooledAgent
  client: AgentClient
  createdAt: number
  /** When a turn last ended, or the agent last sent something. */
  usedAt: number
  /** A command that was started in the session may still run. */
  leavesSomething?: boolean
  /** The session that was asked for, when this is a copy of it. */
  sourceSessionId?: string
  localModels?: LocalModels
  /** What its agent was started with: see `startKeyOf`. */
  startKey: string
  memory?: SessionMemory
  hasMemoryTool: boolean
  modeProblem?: string
  /** Ends a turn although the agent does not. */
  giveUp?: () => void
  /** While a turn goes on: another page shows it now, until its signal tells that it is gone. */
  showIn?: (page: AbortSignal) => void
}

export interface OpenSessionsOptions extends AgentEvents {
  /** All that the program keeps for agents. */
  folder: string
  adapters: Adapters
  probe: LocalProviderProbe
  guard: ProcessGuard
  log: DesktopLogger
  onSessionEnd: (event: ACPSessionEndedEvent) => void
}

/** Some agents run a program of up to 190 MB for each session. A closed session goes on with its next prompt. */
const MOST_SESSIONS = 8

type Place = Pick<CreateSessionRequest, 'agentId' | 'workspacePath' | 'conversationId'>
export interface ModelChoice { sessionId: string, modelId?: string, reasoning?: string }

/** The open sessions, and the agents' processes. */
export function createOpenSessions({ folder, adapters, probe, guard, log, onSessionEnd, onUpdate, ...others }: OpenSessionsOptions) {
  const sessions = new Map<string, OpenSession>()
  const events: AgentEvents = {
    ...others,
    onUpdate(update) {
      // Some agents go on without a prompt; a session at work is closed last.
      const session = sessions.get(update.sessionId)
      if (session)
        session.usedAt = session.agent.usedAt = Date.now()
      if (session && update.type === 'tool_call' && (update.toolCall.mayGoOn || update.toolCall.isLeftRunning))
        session.leavesSomething = session.agent.leavesSomething = true
      onUpdate(update)
    },
  }
  // When the last run of the program was killed, its memories are still there.
  const memoriesFolder = join(folder, 'memories')
  const isTidy = rm(memoriesFolder, { recursive: true, force: true }).catch(error => log.warn('Old memories could not be removed:', error))
  const pool = createAgentPool({
    onSessionEnd(event) {
      const session = sessions.get(event.sessionId)
      session?.giveUp?.()
      void session?.memory?.remove()
      sessions.delete(event.sessionId)
      onSessionEnd(event)
    },
  })

  function get(sessionId: string): OpenSession {
    const session = sessions.get(sessionId)
    if (!session)
      throw new SessionGoneError('No active session')
    return session
  }

  function infoOf(sessionId: string): ACPSessionInfo {
    const { agentId, agentName, client, createdAt, sourceSessionId, localModels, hasMemoryTool, modeProblem } = get(sessionId)
    const { workspacePath, configOptions, availableModes, currentModeId, availableCommands } = client.session(sessionId)!
    return {
      id: sessionId,
      agentId,
      agentName,
      workspacePath,
      createdAt,
      ...sourceSessionId && { sourceSessionId },
      promptCapabilities: client.capabilities.promptCapabilities,
      configOptions: localModels ? withLocalModels(configOptions, localModels) : configOptions,
      modeState: { availableModes, currentModeId },
      availableCommands,
      ...modeProblem && { modeProblem },
      hasMemoryTool,
    }
  }

  /** Without a folder of the user's, each conversation gets one of the program's. That one is made anew when it is gone, as after "Clear Data". */
  async function folderFor({ agentId, workspacePath, conversationId }: Place): Promise<string> {
    const path = workspacePath?.trim() ? resolve(workspacePath.trim()) : conversationFolder(folder, agentId, conversationId)
    if (isInside(path, sessionsFolder(folder)))
      await mkdir(path, { recursive: true })
    return path
  }

  /** Lets the agent do something for which it needs no session of the user's. */
  async function ask<Result>(agentId: ACPAgentId, task: (client: AgentClient) => Promise<Result>, { keepsAgentMs = 0 } = {}): Promise<Result> {
    const workspacePath = await folderFor({ agentId })
    const agent = pool.get(startKeyOf({ agentId }), signal => startAgent({ agentId }, { workspacePath, adapters, guard, log, signal, ...events }))
    try {
      return await pool.run(agent, task)
    }
    finally {
      setTimeout(() => void pool.endIfUnused(agent), keepsAgentMs).unref()
    }
  }

  async function findStart({ agentId, localProvider, model }: CreateSessionRequest) {
    const localModels = localProvider && isLocalAgentId(agentId) ? chooseLocalModel(model, localProvider, (await probe(localProvider)).models) : undefined
    const start = { agentId, localProvider, model: localModels?.current ?? model }
    return { localModels, start, startKey: startKeyOf(start) }
  }

  /** Opens a session by `openSession`, and then sets all that was chosen for it. */
  async function begin(
    request: CreateSessionRequest,
    openSession: (client: AgentClient, start: SessionStart) => Promise<AgentSession>,
  ): Promise<ACPSessionInfo> {
    const { agentId, userPersonaMemory } = request
    const agentName = agentNameOf(request)
    const workspacePath = await folderFor(request)
    const { localModels, start, startKey } = await findStart(request)
    const adapter = adapterOf(agentId)
    const agent = pool.get(startKey, signal => startAgent(start, { workspacePath, adapters, guard, log, signal, ...events }))
    const failures = agent.earlierFailures ??= adapter ? adapters.failuresOf(adapter) : 0
    let memory: SessionMemory | undefined
    try {
      return await pool.run(agent, async (client) => {
        await isTidy
        memory = userPersonaMemory && await createSessionMemory(memoriesFolder, userPersonaMemory)
        const { sessionId } = await openSession(client, { workspacePath, mcpServers: memory ? [memory.server] : [] })
        agent.sessionIds.add(sessionId)
        sessions.set(sessionId, {
          agentId,
          agentName,
          agent,
          client,
          createdAt: Date.now(),
          usedAt: Date.now(),
          localModels,
          startKey,
          memory,
          hasMemoryTool: false,
        })
        await choose(sessionId, request)
        void closeOldest(agent, sessionId)
        // Gemini starts only when its tool servers are ready, and uses none in a folder that it does not trust.
        get(sessionId).hasMemoryTool = await memory?.isKnownToAgent({ waits: agentId !== 'gemini' }) ?? false
        return infoOf(sessionId)
      })
    }
    catch (error) {
      await memory?.remove()
      // All who wait for this agent begin again with the new adapter.
      if (adapter && agent.sessionIds.size === 0 && adapters.noteFailure(adapter, error as Error, failures)) {
        await pool.end(agent)
        return begin(request, openSession)
      }
      await pool.endIfUnused(agent)
      throw error
    }
  }

  /** Ends an agent that does not start or begins no session. What npx fetches for it meanwhile is needed by the next start, too. */
  async function stopStart(request: CreateSessionRequest): Promise<void> {
    const { start } = await findStart(request)
    const adapter = adapterOf(request.agentId)
    if (adapter && !adapters.isThere(adapter))
      return
    // Since the start a proxy may have come or gone.
    for (const hasProxy of [true, false])
      pool.stopStart(startKeyOf(start, hasProxy))
  }

  async function closeOldest({ sessionIds }: PooledAgent, newId: string): Promise<void> {
    // Sorts anew each time: while one session closes, a turn may begin in the next.
    while (sessionIds.size > MOST_SESSIONS) {
      const [sessionId] = [...sessionIds].filter(id => id !== newId && sessions.get(id) && !sessions.get(id)!.giveUp).sort((one, other) =>
        byUse(sessions.get(one)!, sessions.get(other)!),
      )
      if (!sessionId)
        return
      await leave(sessionId)
      onSessionEnd({ sessionId, reason: 'pool_eviction' })
    }
  }

  /** Whether a session can take all that is chosen for it, or must be loaded into another program. */
  async function fits(sessionId: string, request: CreateSessionRequest): Promise<boolean> {
    const { start, startKey } = await findStart(request)
    const session = sessions.get(sessionId)
    // What still runs, such as a development server, would end with the program: then it does not count whether a proxy has come or gone.
    const fitting = session?.leavesSomething ? [true, false].map(hasProxy => startKeyOf(start, hasProxy)) : [startKey]
    return session !== undefined && fitting.includes(session.startKey)
  }

  /** Sets the user's mode and model, which the agent would otherwise choose itself, also in an old session. */
  async function choose(sessionId: string, { agentId, modeId, model, reasoning }: CreateSessionRequest): Promise<void> {
    const session = get(sessionId)
    session.modeProblem = await chooseFirstMode(session.client, sessionId, modeId)
    const modelId = session.localModels ? undefined : model
    if ((modelId || reasoning) && agentId !== 'gemini')
      await setModel({ sessionId, modelId, reasoning }).catch(error => log.warn(`${session.agentName} does not take the model "${modelId}":`, error))
  }

  async function setModel({ sessionId, ...wanted }: ModelChoice): Promise<void> {
    const { agentId, client, localModels } = get(sessionId)
    // Older chats remember Codex' model and its reasoning level as one text.
    const codexModel = agentId === 'codex' ? parseLegacyCodexRuntimeModelId(wanted.modelId) : undefined
    const modelId = codexModel?.normalizedModelId ?? wanted.modelId
    const reasoning = wanted.reasoning ?? codexModel?.reasoningValue
    if (agentId === 'gemini')
      throw new ACPError('SESSION_ERROR', 'Gemini CLI only supports model selection when starting a new session.', { recoverable: true })
    if (modelId && localModels)
      throw new ACPError('SESSION_ERROR', 'A local model can only be chosen when a new session starts.', { recoverable: true })
    if (modelId)
      await setOption(client, sessionId, 'model', modelId)
    if (reasoning) {
      await setOption(client, sessionId, 'reasoning', reasoning).catch((error) => {
        // The new model may lack the reasoning level that was chosen for the last one.
        if (!modelId)
          throw error
        log.warn(error.message)
      })
    }
  }

  /** Answers whether the agent has forgotten the session, too. */
  async function leave(sessionId: string, { isDeleted = false } = {}): Promise<boolean> {
    const { agent, client, memory, giveUp } = get(sessionId)
    sessions.delete(sessionId)
    agent.sessionIds.delete(sessionId)
    if (giveUp) {
      client.cancel(sessionId)
      giveUp()
    }
    const isForgotten = await (isDeleted ? client.deleteSession(sessionId) : client.closeSession(sessionId))
      .catch(error => log.warn('A session could not be closed:', error))
    await memory?.remove()
    await pool.endIfUnused(agent)
    return isForgotten === true
  }

  return {
    all: () => [...sessions.values()],
    lookUp: (sessionId: string) => sessions.get(sessionId),
    get,
    infoOf,
    folderFor,
    ask,
    begin,
    fits,
    choose,
    setModel,
    leave,
    stopStart,
    pool,
  }
}

export type OpenSessions = ReturnType<typeof createOpenSessions>
