import type { ACPSessionNews } from '#shared/agents/sessionEvents.ts'
import type { ACPSessionInfo } from '#shared/channels/agents.ts'
import { afterEach, beforeEach, expect, vi } from 'vitest'
import { rememberFolder } from '#ui/agent/agents/lastChoices.ts'
import { useAgentModeStore } from '#ui/agent/session/useAgentModeStore.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { cleanupSplitState } from '#ui/chat/session/splitState.ts'
import { stopAllJobs } from '#ui/core/background/jobs.ts'
import { CONVERSATION_TEXT_TYPE_AGENT_MODE } from '#ui/core/conversations/conversationTypes.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { startChatWorld } from './chatWorld.ts'

vi.mock('#ui/core/desktop.ts', async original => ({ ...await original<object>(), isRunningAsApp: true, requireDesktopApi: () => globalThis.desktopApi }))

/** What the user says to questions. */
export const user = { isAgreed: true }
vi.mock('#ui/kit/overlays/useConfirmDialogs.ts', () => ({ useConfirmDialogs: () => ({ confirmAction: async ({ onConfirm }: { onConfirm: () => unknown }) => user.isAgreed && onConfirm() }) }))

export const NAMES = ['claude', 'opencode']
/** The program listens once, before the first session. */
const listeners = new Map<string, (event: unknown, payload: object) => void>()

/** Answers for agents that do what a test says. */
function startAgents() {
  const requests: { channel: string, request: any }[] = []
  const turns = new Map<string, PromiseWithResolvers<{ stopReason: string | null }>>()
  const modes = [{ id: 'default', name: 'Ask' }, { id: 'plan', name: 'Plan' }]
  let sessions = 0
  const open = ({ agentId, workspacePath = '/none', modeId = 'default', model = 'm' }: any, id = `s${++sessions}`): ACPSessionInfo => ({
    id,
    agentId,
    agentName: agentId,
    workspacePath,
    createdAt: 0,
    configOptions: [{ id: 'model', name: 'Model', type: 'select', currentValue: model, options: [{ value: model, name: model.toUpperCase() }] }],
    modeState: { availableModes: modes, currentModeId: modeId },
    availableCommands: [{ name: 'compact' }],
    hasMemoryTool: false,
  })
  const last = new Map<string, any>()
  const answers: Record<string, (request: any) => unknown> = {
    'agents:detect': () => NAMES.map(id => ({ id, name: id, isInstalled: true, warnings: [] })),
    'agents:readOffer': request => open(request, 'offer'),
    'agents:createSession': open,
    'agents:loadSession': request => open(request, request.sessionId),
    'agents:restoreCheckpoint': open,
    'agents:createCheckpoint': ({ sessionId }) => ({ checkpointId: `checkpoint of ${sessionId}` }),
    'agents:setSessionMode': ({ sessionId, modeId }) => open({ ...last.get(sessionId), modeId }, sessionId),
    'agents:sendPrompt': ({ sessionId }) => {
      turns.set(sessionId, Promise.withResolvers())
      return turns.get(sessionId)!.promise
    },
    'agents:cancelGeneration': ({ sessionId }) => turns.get(sessionId)?.resolve({ stopReason: 'cancelled' }),
  }
  const desktop = {
    requests,
    answers,
    fail: (status: number, message = 'No') => () => Promise.reject(Object.assign(new Error(message), { status })),
    asked: (channel: string) => requests.filter(request => request.channel === `agents:${channel}`).map(({ request }) => request),
    emit: (channel: string, payload: object) => listeners.get(`agents:${channel}`)?.(null, payload),
    tell: (sessionId: string, ...news: ACPSessionNews[]) => news.forEach(update => desktop.emit('streamUpdate', { sessionId, timestamp: Date.now(), ...update })),
    end: (sessionId: string, stopReason = 'end_turn') => turns.get(sessionId)!.resolve({ stopReason }),
    die: (sessionId: string) => turns.get(sessionId)!.reject(new Error('The agent has ended')),
  }
  vi.stubGlobal('desktopApi', {
    on: (channel: string, listener: () => void) => listeners.set(channel, listener),
    off() {},
    send() {},
    async sendAndReceive(channel: string, request: any) {
      requests.push({ channel, request })
      if (request?.agentId && request.sessionId)
        last.set(request.sessionId, request)
      try {
        return { status: 200, data: await answers[channel]?.(request) }
      }
      catch (error) {
        return { status: (error as { status?: number }).status ?? 400, message: (error as Error).message, data: (error as { data?: unknown }).data }
      }
    },
  })
  return desktop
}

/** Both are new for each test. */
export const world = {} as Awaited<ReturnType<typeof startChatWorld>>
export const desktop = {} as ReturnType<typeof startAgents>

beforeEach(async () => {
  Object.assign(world, await startChatWorld())
  vi.spyOn(console, 'error').mockImplementation(() => {})
  Object.assign(desktop, startAgents())
  const closeRoom = openRoomForTest({ conversationKinds: [{ id: 'agent', storedType: CONVERSATION_TEXT_TYPE_AGENT_MODE, flag: 'isAgentMode', icon: '', order: 1, isSyncOff: true }] })
  return closeRoom
})
afterEach(async () => {
  await stopAllJobs()
  await world.stop()
})

export async function openAgent(agentId = 'claude') {
  const session = useActiveTextConversationSession()
  session.startTransientConversation({ isAgentMode: true })
  const splitId = session.availableSplits[0]!.id
  const agent = useAgentModeStore(splitId)
  await agent.open()
  await vi.waitFor(() => expect(agent.setup.agentId).not.toBeNull())
  rememberFolder('/project')
  await agent.choose({ agentId, workspacePath: '/project' })
  /** Opens the conversation as on the next day: from what is stored. */
  async function reopen() {
    const conversationId = session.activeConversation.id
    await stopAllJobs()
    session.startTransientConversation({})
    cleanupSplitState({ chatSplitId: splitId })
    await session.loadConversation({ conversationTextId: conversationId })
    const again = useAgentModeStore(splitId)
    await again.open()
    return again
  }
  return { session, splitId, agent, reopen }
}

export const text = (content: string): ACPSessionNews => ({ type: 'agent_message', content })
export const call = (toolId: string, status: 'executing' | 'completed', output?: string): ACPSessionNews => ({ type: 'tool_call', toolCall: { toolId, toolName: 'edit', status, output } })

export type Agent = ReturnType<typeof useAgentModeStore>
export const untilIdle = (agent: Agent) => vi.waitFor(() => expect(agent.isStreaming).toBe(false))

/** One prompt with its answer. */
export async function ask(agent: Agent, prompt: string, answer = `Answer to ${prompt}`): Promise<void> {
  expect(await agent.sendPrompt({ prompt })).toBe(true)
  await vi.waitFor(() => expect(desktop.asked('sendPrompt').at(-1).prompt.split('\n').at(-1)).toBe(prompt))
  desktop.tell(agent.sessionId!, text(answer))
  desktop.end(agent.sessionId!)
  await untilIdle(agent)
}
