import type { ACPPermissionRequest } from '#shared/agents/sessionEvents.ts'
import type { ACPSessionEndedEvent, ACPSessionInfo, CreateSessionRequest, SendPromptAnswer, SendPromptRequest } from '#shared/channels/agents.ts'
import type { DesktopLogger } from '../shell/log/desktopLogger.ts'
import type { ProcessGuard } from '../shell/system/processGuard.ts'
import type { PooledAgent } from './agentPool.ts'
import type { AgentClient, AgentEvents } from './connectAgent.ts'
import { mkdir } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { deriveACPCurrentModelId, deriveACPCurrentReasoningValue, findConfigOption, flattenACPConfigOptionChoices } from '#shared/agents/configOptions.ts'
import { ASK_MODE_ID, mapToAgentMode } from '#shared/agents/sessionModes.ts'
import { ACPError } from './acpError.ts'
import { ACP_AGENT_CONFIGS } from './agentCatalogue.ts'
import { createAgentPool } from './agentPool.ts'
import { connectAgent } from './connectAgent.ts'

/** How long a cancelled turn may go on before the user gets the session back. */
const STOP_LIMIT_MS = 3000

interface OpenSession {
  agentId: CreateSessionRequest['agentId']
  agent: PooledAgent
  client: AgentClient
  createdAt: number
  modeProblem?: string
  /** Ends a turn that the agent does not end itself. */
  giveUp?: () => void
}

interface AgentSessionsOptions extends AgentEvents {
  /** Sessions without a folder of the user's get one here. */
  foldersPath: string
  guard: ProcessGuard
  log: DesktopLogger
  onSessionEnd: (event: ACPSessionEndedEvent) => void
}

const folderName = (text: string) => text.toLowerCase().replace(/[^a-z0-9_-]+/g, '-').replace(/^-+|-+$/g, '') || 'session'

export function createAgentSessions({ foldersPath, guard, log, onSessionEnd, ...events }: AgentSessionsOptions) {
  const sessions = new Map<string, OpenSession>()
  const pool = createAgentPool({
    onSessionEnd(event) {
      sessions.get(event.sessionId)?.giveUp?.()
      sessions.delete(event.sessionId)
      onSessionEnd(event)
    },
  })

  function open(sessionId: string): OpenSession {
    const session = sessions.get(sessionId)
    if (!session)
      throw new ACPError('SESSION_ERROR', 'No active session')
    return session
  }

  function infoOf(sessionId: string): ACPSessionInfo {
    const { agentId, client, createdAt, modeProblem } = open(sessionId)
    const { workspacePath, configOptions, availableModes, currentModeId, availableCommands } = client.session(sessionId)!
    return {
      id: sessionId,
      agentId,
      agentName: ACP_AGENT_CONFIGS[agentId].name,
      workspacePath,
      createdAt,
      promptCapabilities: client.capabilities.promptCapabilities,
      configOptions,
      modeState: { availableModes, currentModeId },
      availableCommands,
      ...modeProblem && { modeProblem },
    }
  }

  async function folderFor({ agentId, workspacePath, conversationId = `session-${Date.now()}` }: CreateSessionRequest): Promise<string> {
    if (workspacePath?.trim())
      return resolve(workspacePath.trim())
    const folder = join(foldersPath, agentId, folderName(conversationId))
    await mkdir(folder, { recursive: true })
    return folder
  }

  /** Some agents begin in a mode that decides without the user. */
  async function chooseFirstMode(sessionId: string, wanted: string | undefined) {
    const session = open(sessionId)
    if (!wanted && !mapToAgentMode(session.client.session(sessionId)!.availableModes, ASK_MODE_ID))
      return
    await session.client.setMode({ sessionId, modeId: wanted || ASK_MODE_ID }).catch((error: Error) => {
      session.modeProblem = error.message
    })
  }

  async function createSession(request: CreateSessionRequest): Promise<ACPSessionInfo> {
    const { agentId, model } = request
    const config = ACP_AGENT_CONFIGS[agentId]
    if (!config)
      throw new ACPError('SESSION_ERROR', `Unknown agent: ${agentId}`)
    const workspacePath = await folderFor(request)
    // Gemini learns its model only when it starts.
    const startModel = agentId === 'gemini' ? model : undefined
    const agent = pool.get([agentId, startModel].filter(Boolean).join('::'), () => connectAgent({
      command: config.acpCommand,
      args: [...config.acpArgs, ...startModel ? ['--model', startModel] : []],
      env: config.env,
      workspacePath,
      guard,
      log,
      ...events,
    }))
    try {
      return await pool.run(agent, async (client) => {
        const { sessionId } = await client.createSession({ workspacePath })
        agent.sessionIds.add(sessionId)
        sessions.set(sessionId, { agentId, agent, client, createdAt: Date.now() })
        await chooseFirstMode(sessionId, request.initialModeId)
        if (model && !startModel)
          await setSessionModel({ sessionId, modelId: model }).catch(error => log.warn(`${config.name} does not take the model "${model}":`, error))
        return infoOf(sessionId)
      })
    }
    catch (error) {
      await pool.endIfUnused(agent)
      throw error
    }
  }

  async function sendPrompt({ sessionId, prompt, attachments }: SendPromptRequest): Promise<SendPromptAnswer> {
    const session = open(sessionId)
    if (session.modeProblem)
      throw new ACPError('SESSION_ERROR', session.modeProblem, { recoverable: true })
    if (session.giveUp)
      throw new ACPError('SESSION_ERROR', 'The agent is still at work', { recoverable: true })
    const givenUp = new Promise<SendPromptAnswer>((resolve) => {
      session.giveUp = () => resolve({ stopReason: 'cancelled' })
    })
    try {
      const { stopReason = null, usage } = await pool.run(session.agent, client => Promise.race([client.prompt({ sessionId, text: prompt, attachments }), givenUp]))
      return { stopReason, ...usage !== undefined && { usage } }
    }
    finally {
      session.giveUp = undefined
    }
  }

  /** The turn's own answer tells when it has ended. */
  function cancelGeneration(sessionId: string): void {
    const session = open(sessionId)
    const { giveUp } = session
    session.client.cancel(sessionId)
    if (!giveUp)
      return
    setTimeout(() => {
      if (session.giveUp !== giveUp)
        return
      // One that does not stop is ended, unless others work with it.
      const isAlone = session.agent.tasks === 1
      giveUp()
      if (isAlone)
        void pool.end(session.agent)
    }, STOP_LIMIT_MS).unref()
  }

  function respondToPermission({ optionId, ...request }: Pick<ACPPermissionRequest, 'sessionId' | 'requestId'> & { optionId: string }): void {
    if (!open(request.sessionId).client.respondToPermission(request, optionId))
      throw new ACPError('SESSION_ERROR', 'Permission request not found or already resolved', { recoverable: true })
  }

  async function setSessionMode({ sessionId, modeId }: { sessionId: string, modeId: string }): Promise<ACPSessionInfo> {
    const session = open(sessionId)
    await session.client.setMode({ sessionId, modeId })
    session.modeProblem = undefined
    return infoOf(sessionId)
  }

  async function setOption(sessionId: string, known: 'model' | 'reasoning', value: string) {
    const { client } = open(sessionId)
    const options = () => client.session(sessionId)!.configOptions
    const option = findConfigOption(options(), known)
    const choices = flattenACPConfigOptionChoices(option?.options)
    if (!option || (known === 'reasoning' && choices.length > 0 && !choices.some(choice => String(choice.value) === value)))
      throw new ACPError('SESSION_ERROR', `This agent does not offer the ${known === 'model' ? 'model' : 'reasoning level'} "${value}"`, { recoverable: true })
    await client.setConfigOption({ sessionId, configId: option.id, value })
    // Some agents answer without an error and take another one.
    const current = known === 'model' ? deriveACPCurrentModelId(options()) : deriveACPCurrentReasoningValue(options())
    if (current !== value)
      throw new ACPError('SESSION_ERROR', `The agent has taken "${current ?? 'nothing'}" in place of "${value}"`, { recoverable: true })
  }

  async function setSessionModel({ sessionId, modelId, reasoning }: { sessionId: string, modelId?: string, reasoning?: string }): Promise<ACPSessionInfo> {
    if (open(sessionId).agentId === 'gemini')
      throw new ACPError('SESSION_ERROR', 'Gemini CLI only supports model selection when starting a new session.', { recoverable: true })
    if (modelId)
      await setOption(sessionId, 'model', modelId)
    if (reasoning) {
      await setOption(sessionId, 'reasoning', reasoning).catch((error) => {
        // Not every model has the level that was chosen for the last one.
        if (!modelId)
          throw error
        log.warn(error.message)
      })
    }
    return infoOf(sessionId)
  }

  async function terminateSession(sessionId: string): Promise<void> {
    const session = open(sessionId)
    sessions.delete(sessionId)
    session.agent.sessionIds.delete(sessionId)
    if (session.giveUp) {
      session.client.cancel(sessionId)
      session.giveUp()
    }
    await session.client.closeSession(sessionId).catch(error => log.warn('A session could not be closed:', error))
    await pool.endIfUnused(session.agent)
  }

  return { createSession, sendPrompt, cancelGeneration, respondToPermission, setSessionMode, setSessionModel, terminateSession, endAll: pool.endAll }
}
