import type { ACPSessionNews } from '#shared/agents/sessionEvents.ts'
import type { ACPSessionInfo } from '#shared/channels/agents.ts'
import { useEventBus } from '@vueuse/core'
import { sql } from 'drizzle-orm'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { nextTick, ref, watch } from 'vue'
import { startChatWorld } from '#test/chatWorld.ts'
import { messagesWithOpenCode } from '#ui/chat/messages/content/openCode.ts'
import { useSplitTurn } from '#ui/chat/send/splitTurn.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { cleanupSplitState, useSplitPrompt } from '#ui/chat/session/splitState.ts'
import { useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { useSplitSync } from '#ui/chat/split/useSplitSync.ts'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'
import { stopAllJobs } from '#ui/core/background/jobs.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { CONVERSATION_TEXT_TYPE_AGENT_MODE } from '#ui/core/constants/conversationTypes.ts'
import { provideToasts } from '#ui/core/notices/toast.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { SETTINGS_KEYS } from '#ui/core/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/core/settings/settingsStore.ts'
import { fetchConversationTextChatSplitById, updateConversationTextChatSplit } from '#ui/data/conversations/chatSplits.ts'
import { fetchConversationTextById } from '#ui/data/conversations/conversationTexts.ts'
import { textOfMessage } from '#ui/data/conversations/messageContent.ts'
import { fetchChatSplitMessages, updateConversationTextMessage } from '#ui/data/conversations/messages.ts'
import { fetchToolCallsOfMessages } from '#ui/data/conversations/messageSideRows.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaConversationTextMessageToolCalls } from '#ui/data/schema/schema.ts'
import { keepOffer } from '../agents/agentOffers.ts'
import { forgetRecentFolder, lastFolder, recentFolders, rememberChoices, rememberFolder, trustedFolders } from '../agents/lastChoices.ts'
import { useLocalAgentProvidersStore } from '../agents/localAgentProviders.ts'
import { useAgentsStore } from '../agents/useAgentsStore.ts'
import { usePromptSending } from '../composer/usePromptSending.ts'
import { useRuntimeChoices } from '../composer/useRuntimeChoices.ts'
import { useBranchDraft } from '../git/useBranchDraft.ts'
import { keepQueue } from './keepQueue.ts'
import { nameAgentConversation } from './nameAgentConversation.ts'
import { dataOfReply } from './storedTurn.ts'
import { useAgentModeStore } from './useAgentModeStore.ts'

vi.mock('#ui/core/desktop.ts', async original => ({ ...await original<object>(), isRunningAsApp: true, requireDesktopApi: () => globalThis.desktopApi }))

vi.mock('./nameAgentConversation.ts', async (original) => {
  const { nameAgentConversation } = await original<typeof import('./nameAgentConversation.ts')>()
  return { nameAgentConversation: vi.fn(nameAgentConversation) }
})

/** What the user says to questions. */
let isAgreed = true
vi.mock('#ui/kit/overlays/useConfirmDialogs.ts', () => ({ useConfirmDialogs: () => ({ confirmAction: async ({ onConfirm }: { onConfirm: () => unknown }) => isAgreed && onConfirm() }) }))

const NAMES = ['claude', 'opencode']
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

let world: Awaited<ReturnType<typeof startChatWorld>>
let desktop: ReturnType<typeof startAgents>

beforeEach(async () => {
  world = await startChatWorld()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  desktop = startAgents()
  const closeRoom = openRoomForTest({ conversationKinds: [{ id: 'agent', storedType: CONVERSATION_TEXT_TYPE_AGENT_MODE, flag: 'isAgentMode', icon: '', order: 1, isSyncOff: true }] })
  return closeRoom
})
afterEach(async () => {
  await stopAllJobs()
  await world.stop()
})

async function openAgent(agentId = 'claude') {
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

const text = (content: string): ACPSessionNews => ({ type: 'agent_message', content })
const call = (toolId: string, status: 'executing' | 'completed', output?: string): ACPSessionNews => ({ type: 'tool_call', toolCall: { toolId, toolName: 'edit', status, output } })

type Agent = ReturnType<typeof useAgentModeStore>
const untilIdle = (agent: Agent) => vi.waitFor(() => expect(agent.isStreaming).toBe(false))

/** One prompt with its answer. */
async function ask(agent: Agent, prompt: string, answer = `Answer to ${prompt}`): Promise<void> {
  expect(await agent.sendPrompt({ prompt })).toBe(true)
  await vi.waitFor(() => expect(desktop.asked('sendPrompt').at(-1).prompt.split('\n').at(-1)).toBe(prompt))
  desktop.tell(agent.sessionId!, text(answer))
  desktop.end(agent.sessionId!)
  await untilIdle(agent)
}

it('works where the screen says, shows what the agent does and writes it down while it goes on', async () => {
  const { agent, splitId, session } = await openAgent()
  // The second of two quick presses sends nothing.
  expect(await Promise.all([agent.sendPrompt({ prompt: 'Tidy up' }), agent.sendPrompt({ prompt: 'Tidy up' })])).toEqual([true, false])
  expect(session.activeConversation).toMatchObject({ title: 'Tidy up', isTransient: false })
  expect(desktop.asked('createSession')).toMatchObject([{ agentId: 'claude', workspacePath: '/project' }])

  const reply = useMessageTree(splitId).recursivelyFindLeafNode()!
  desktop.tell('s1', text('I '), text('look'), call('a', 'executing'), call('a', 'completed', 'ok'), call('b', 'executing'), text('Done'))
  const events = () => agent.turnEventsOf(reply.id).map(({ type, content, toolCall }) => toolCall ? `${toolCall.toolId} ${toolCall.status}` : `${type} ${content}`)
  const before = ['assistant_output I look', 'a completed', 'b executing', 'assistant_output Done']
  await vi.waitFor(() => expect(events()).toEqual(before))
  const stored = async () => textOfMessage((await fetchChatSplitMessages(splitId)).at(-1)! as never)
  await vi.waitFor(async () => expect(await stored()).toBe('I look\n\nDone'), { timeout: 3000 })

  desktop.end('s1', 'max_tokens')
  await untilIdle(agent)
  await vi.waitFor(() => expect(events()).toEqual(before.with(2, 'b completed')))
  expect(useMessageTree(splitId).recursivelyFindLeafNode()!.extras).toMatchObject({ endReason: 'length' })
  await vi.waitFor(() => expect(JSON.stringify(world.titleRequests())).toContain('I look'))
  // The reply was first stored a second after its text had come: that time counts, too.
  expect(dataOfReply((await fetchChatSplitMessages(splitId)).at(-1)! as never)!.durationMs).toBeGreaterThan(900)
  // Read again, the reply is the same.
  await vi.waitFor(async () => {
    await agent.open(true)
    expect(events()).toEqual(before.with(2, 'b completed'))
  })
  expect(messagesWithOpenCode).toContain(reply.id)
})

it('shows and keeps what the agent does without a prompt, and lets one stop it', async () => {
  const { agent, splitId, session, reopen } = await openAgent()
  const said = async () => (await fetchChatSplitMessages(splitId)).map(message => textOfMessage(message as never))
  const ready: ACPSessionNews = { type: 'usage', usage: { used: 1, size: 2, cost: { amount: 1, currency: 'USD' } } }
  const background: ACPSessionNews = { type: 'tool_call', toolCall: { toolId: 'a', toolName: 'Bash', status: 'completed', mayGoOn: true } }
  await agent.sendPrompt({ prompt: 'One' })
  desktop.tell('s1', background, text('It runs'))
  desktop.end('s1')
  await untilIdle(agent)
  await vi.waitFor(() => expect(useSplitTurn(splitId).isBusy.value).toBe(false))
  desktop.tell('s1', background, ready)
  expect(useSplitTurn(splitId).isBusy.value).toBe(false)

  // The agent may also begin while the user looks at another conversation.
  const { id } = session.activeConversation
  session.startTransientConversation({})
  await new Promise(resolve => setTimeout(resolve))
  desktop.tell('s1', text('It has'), call('b', 'executing'))
  await vi.waitFor(() => expect(agent.isStreaming).toBe(true))
  await session.loadConversation({ conversationTextId: id })
  expect(useAgentModeStore(splitId)).toBe(agent)
  expect(await agent.sendPrompt({ prompt: 'Two' })).toBe(true)
  expect(agent.queuedPrompts).toHaveLength(1)
  desktop.tell('s1', text('ended'), ready)
  await vi.waitFor(() => expect(desktop.asked('sendPrompt')).toHaveLength(2))
  expect(await said()).toEqual(['One', 'It runs', 'It has\n\nended', 'Two', ''])
  desktop.end('s1')
  await untilIdle(agent)

  await vi.waitFor(() => expect(useSplitTurn(splitId).isBusy.value).toBe(false))
  desktop.tell('s1', text('Again'))
  await vi.waitFor(() => expect(agent.isStreaming).toBe(true))
  await agent.cancelGeneration()
  expect(desktop.asked('cancelGeneration')).toEqual([{ sessionId: 's1' }])
  desktop.tell('s1', ready)
  await untilIdle(agent)
  expect(useMessageTree(splitId).recursivelyFindLeafNode()!.extras).toMatchObject({ status: 'aborted' })
  desktop.tell('s1', text('an echo'))
  expect(useSplitTurn(splitId).isBusy.value).toBe(false)

  // Once its session has ended, the agent can do nothing more, and its store is let go.
  session.startTransientConversation({})
  await new Promise(resolve => setTimeout(resolve))
  desktop.emit('sessionEnded', { sessionId: 's1' })
  await session.loadConversation({ conversationTextId: id })
  expect(useAgentModeStore(splitId)).not.toBe(agent)

  // After a reload, the page finds the agent's open question and hears what the agent does.
  const question = { sessionId: 's1', requestId: '0', toolCallId: 'c', title: 'May I?', options: [] }
  desktop.answers['agents:takeUpSession'] = ({ sessionId }) => ({ ...desktop.answers['agents:loadSession']!({ agentId: 'claude', sessionId }) as object, permissionRequests: [question], told: [] })
  const again = await reopen()
  await vi.waitFor(() => expect(again.pendingPermission).toEqual(question))
  desktop.tell('s1', text('And again'), ready)
  await vi.waitFor(async () => expect((await said()).at(-1)).toBe('And again'))
  // The rest of a turn that began before the reload arrives, too.
  await untilIdle(again)
  await vi.waitFor(() => expect(useSplitTurn(splitId).isBusy.value).toBe(false))
  desktop.tell('s1', text('The rest'), { type: 'turn_end', stopReason: 'end_turn' })
  await vi.waitFor(async () => expect((await said()).at(-1)).toBe('The rest'))
  // The next prompt loads the session anew, which may lack what was chosen meanwhile.
  await untilIdle(again)
  await again.sendPrompt({ prompt: 'Three' })
  expect(desktop.asked('loadSession')).toHaveLength(1)
})

it('goes on with a reply in the middle of which the page was loaded anew', async () => {
  const { agent, splitId, reopen } = await openAgent()
  await ask(agent, 'One', 'It be')
  const reply = (await fetchChatSplitMessages(splitId)).at(-1)!
  await updateConversationTextMessage(reply.id, { extras: { status: 'aborted', agentModeData: { ...dataOfReply(reply as never), durationMs: undefined } } })
  const told = [{ ...text('It begins'), timestamp: 1 }]
  const isBack = Promise.withResolvers<void>()
  desktop.answers['agents:takeUpSession'] = async ({ sessionId }) => {
    await isBack.promise
    return { ...desktop.answers['agents:loadSession']!({ agentId: 'claude', sessionId }) as object, permissionRequests: [], told }
  }
  // The user leaves the conversation before the session is found, and comes back.
  await reopen()
  await vi.waitFor(() => expect(desktop.asked('takeUpSession')).toHaveLength(1))
  const again = await reopen()
  await vi.waitFor(() => expect(desktop.asked('takeUpSession')).toHaveLength(2))
  const isResent = again.resendMessage(reply.id)
  isBack.resolve()
  expect(await isResent).toBe(false)
  await vi.waitFor(() => expect(again.isStreaming).toBe(true))
  desktop.tell('s1', text(', and ends'), { type: 'turn_end', stopReason: 'max_tokens' })
  await untilIdle(again)
  const messages = await vi.waitFor(async () => {
    const stored = await fetchChatSplitMessages(splitId)
    expect(stored.at(-1)).toMatchObject({ id: reply.id, extras: { isStreaming: false, status: null, endReason: 'length' } })
    return stored
  })
  expect(messages.map(message => textOfMessage(message as never))).toEqual(['One', 'It begins, and ends'])
})

it('gives what is being written for an agent that proves to be gone to no other', async () => {
  await openAgent()
  // Servers on this machine come and go, so they are looked for each time.
  const providers = useLocalAgentProvidersStore()
  await providers.setProviderEnabled(providers.providers[0]!.id, true)
  await vi.waitFor(() => expect(useAgentsStore().isDetectingAgents).toBe(false))
  const found = Promise.withResolvers<unknown>()
  desktop.answers['agents:detect'] = () => found.promise
  const session = useActiveTextConversationSession()
  session.startTransientConversation({ isAgentMode: true })
  const splitId = session.availableSplits[0]!.id
  const agent = useAgentModeStore(splitId)
  const opening = agent.open()
  await vi.waitFor(() => expect(agent.setup.agentId).toBe('claude'))
  useSplitPrompt(splitId).value = 'For your ears only'
  found.resolve([{ id: 'opencode', name: 'opencode', isInstalled: true, warnings: [] }])
  await opening
  await vi.waitFor(() => expect(useAgentsStore().installedAgents).toHaveLength(1))
  await useAgentsStore().detectAgents()
  expect(agent.setup.agentId).toBe('claude')
})

it('takes the first agent that is installed while a split waits for one', async () => {
  const { 'agents:detect': installed } = desktop.answers
  desktop.answers['agents:detect'] = () => []
  const session = useActiveTextConversationSession()
  session.startTransientConversation({ isAgentMode: true })
  const agent = useAgentModeStore(session.availableSplits[0]!.id)
  await useAgentsStore().detectAgents({ forceRefresh: true })
  expect(agent.setup.agentId).toBeNull()
  desktop.answers['agents:detect'] = installed!
  await useAgentsStore().detectAgents({ forceRefresh: true })
  await vi.waitFor(() => expect(agent.setup.agentId).toBe('claude'))
})

it('begins with no other agent while the model server that worked last does not answer', async () => {
  const detectWith = (isInstalled: boolean) => desktop.answers['agents:detect'] = () => [...NAMES.map(id => ({ id, name: id, isInstalled: true, warnings: [] })), { id: 'local:home', name: 'Home', isInstalled, warnings: [] }]
  detectWith(true)
  const { session } = await openAgent('local:home')
  detectWith(false)
  await useAgentsStore().detectAgents({ forceRefresh: true })
  session.startTransientConversation({ isAgentMode: true })
  const agent = useAgentModeStore(session.availableSplits[0]!.id)
  await vi.waitFor(() => expect(agent.setup.agentId).toBe('local:home'))
})

it('remembers the agent of a split that has just been added', async () => {
  const { agent, session } = await openAgent()
  await ask(agent, 'One')
  const adding = session.addNewSplit()
  const { id } = session.availableSplits[1]!
  useAgentModeStore(id)
  await adding
  expect((await fetchConversationTextChatSplitById(id)).unwrap()).toMatchObject({ agentId: 'claude', workspacePath: '/project' })
})

it('begins a new split in the folder of its neighbour, not in the one that was chosen last', async () => {
  const { session } = await openAgent()
  rememberChoices({ agentId: 'claude', workspacePath: '/elsewhere', modelId: null, reasoning: null, modeId: null })
  rememberFolder('/elsewhere')
  const agent = useAgentModeStore((await session.addNewSplit()).id)
  await vi.waitFor(() => expect(agent.setup).toMatchObject({ agentId: 'claude', workspacePath: '/project' }))
})

it('goes on in a split that has lost its agent', async () => {
  const { agent, splitId, reopen } = await openAgent()
  await ask(agent, 'One')
  await updateConversationTextChatSplit(splitId, { agentId: null, workspacePath: null })
  const again = await reopen()
  await vi.waitFor(() => expect(again.setup).toMatchObject({ agentId: 'claude', workspacePath: '/project' }))
  await ask(again, 'Two')
  expect(desktop.asked('sendPrompt').at(-1).prompt).toContain('Answer to One')
})

it('sends nothing to another agent than the one shown', async () => {
  const { agent } = await openAgent()
  await ask(agent, 'One')
  desktop.answers['agents:setSessionMode'] = desktop.fail(400)
  const isChanged = agent.choose({ modeId: 'plan' })
  expect(agent.setup.modeId).toBe('plan')
  expect(await agent.sendPrompt({ prompt: 'Only plan it' })).toBe(false)
  expect(await isChanged).toBe(false)
  expect(agent.setup.modeId).not.toBe('plan')
  expect(desktop.asked('sendPrompt')).toHaveLength(1)

  // A choice that was made after Enter is for the next prompt.
  const isTaken = agent.sendPrompt({ prompt: 'Two' })
  void agent.choose({ modeId: 'plan' })
  expect(await isTaken).toBe(true)
  // Choosing the same mode once more takes back what the user has allowed for good.
  void agent.choose({ modeId: 'plan' })
  await vi.waitFor(() => expect(desktop.asked('setSessionMode')).toHaveLength(3))
  const channels = desktop.requests.map(({ channel }) => channel)
  expect(channels.lastIndexOf('agents:sendPrompt')).toBeLessThan(channels.lastIndexOf('agents:setSessionMode'))
})

it('sends what stood in the composer when one pressed Enter', async () => {
  const { splitId } = await openAgent()
  const prompt = useSplitPrompt(splitId)
  const { send, isSending } = usePromptSending(splitId)
  const begun = Promise.withResolvers<void>()
  const create = desktop.answers['agents:createSession']!
  desktop.answers['agents:createSession'] = request => begun.promise.then(() => create(request))
  prompt.value = 'One'
  void send()
  prompt.value += 'Two'
  void send()
  void send()
  await new Promise(resolve => setTimeout(resolve))
  await useSplitChoices(splitId).load('attachments', [{ id: 'a', isSelected: true }])
  prompt.value += 'Three'
  void send()
  prompt.value += ', and th'
  begun.resolve()
  await vi.waitFor(() => expect(isSending.value).toBe(false))
  expect(useAgentModeStore(splitId).queuedPrompts).toMatchObject([{ prompt: 'Two', selectableAttachments: [] }, { prompt: 'Three', selectableAttachments: [{ id: 'a' }] }])
  expect(prompt.value).toBe(', and th')
})

it('keeps prompts that wait, and gives them back when the agent dies', async () => {
  const { agent, splitId } = await openAgent('opencode')
  await agent.sendPrompt({ prompt: 'One' })
  for (const prompt of ['Two', 'Three', 'Four'])
    expect(await agent.sendPrompt({ prompt })).toBe(true)
  const [, , four] = agent.queuedPrompts
  await agent.steerQueuedPrompt(four!.id)
  await vi.waitFor(() => expect(desktop.asked('sendPrompt').map(({ prompt }) => prompt)).toEqual(['One', 'Four']))
  expect(agent.queuedPrompts.map(({ prompt }) => prompt)).toEqual(['Two', 'Three'])

  useSplitPrompt(splitId).value = 'I was typing'
  desktop.answers['agents:sendPrompt'] = desktop.fail(400, 'Gone')
  desktop.tell('s1', text('Half an ans'))
  desktop.end('s1')
  await vi.waitFor(() => expect(useSplitPrompt(splitId).value).toBe('Three\n\nI was typing'))
  expect(agent).toMatchObject({ queuedPrompts: [], lastError: { message: 'Gone' } })
  expect(agent.turnEventsOf(useMessageTree(splitId).recursivelyFindLeafNode()!.id)).toMatchObject([{ type: 'error', content: 'Gone' }])
})

it('gives prompts that waited back in their order when the next one cannot begin', async () => {
  onTestFinished(openRoomForTest({ answers: { buildAttachmentPromptParts: async () => Promise.reject(new Error('Unreadable')) } }))
  const { agent, splitId } = await openAgent()
  await agent.sendPrompt({ prompt: 'One' })
  await agent.sendPrompt({ prompt: 'Two', selectableAttachments: [{ id: 'a', isSelected: true }] })
  await agent.sendPrompt({ prompt: 'Three' })
  await agent.sendPrompt({ prompt: 'Four' })
  desktop.end('s1')
  await vi.waitFor(() => expect(useSplitPrompt(splitId).value).toBe('Two\n\nThree\n\nFour'))
})

it('lets a prompt wait that is sent while the one before it begins', async () => {
  const { agent } = await openAgent()
  await agent.sendPrompt({ prompt: 'One' })
  await agent.sendPrompt({ prompt: 'Two' })
  const isTaken = new Promise(resolve => watch(() => agent.queuedPrompts.length, () => resolve(agent.sendPrompt({ prompt: 'Three' })), { once: true }))
  desktop.end('s1')
  expect(await isTaken).toBe(true)
  await vi.waitFor(() => expect(desktop.asked('sendPrompt')).toHaveLength(2))
  expect(agent.queuedPrompts.map(({ prompt }) => prompt)).toEqual(['Three'])
})

it('chooses the files of a prompt that waited again after a reload', async () => {
  const { agent, splitId } = await openAgent()
  const { chosen, load } = useSplitChoices(splitId)
  await load('attachments', [{ id: 'a', isSelected: false }, { id: 'b', isSelected: false }])
  await agent.sendPrompt({ prompt: 'One' })
  await agent.sendPrompt({ prompt: 'Two', selectableAttachments: [{ id: 'a', isSelected: true }] })
  keepQueue(splitId, ref([]))
  await vi.waitFor(() => expect(chosen.attachments).toEqual([{ id: 'a', isSelected: true }, { id: 'b', isSelected: false }]))
})

it('goes on tomorrow in the same session and mode, and says when the agent has forgotten it', async () => {
  const { agent, splitId, reopen } = await openAgent()
  await agent.choose({ modeId: 'plan' })
  await ask(agent, 'One')
  const tomorrow = await reopen()
  expect(tomorrow).not.toBe(agent)
  await ask(tomorrow, 'Two')
  expect(desktop.asked('loadSession')).toMatchObject([{ sessionId: 's1', agentId: 'claude', workspacePath: '/project', modeId: 'plan' }])

  const later = await reopen()
  desktop.answers['agents:loadSession'] = desktop.fail(404)
  expect(await later.sendPrompt({ prompt: 'Three' })).toBe(false)
  expect(later.isSessionLost).toBe(true)
  expect(desktop.asked('createSession')).toHaveLength(1)
  await later.forgetSession()
  await ask(later, 'Three')
  expect(desktop.asked('createSession')).toHaveLength(2)
  expect(desktop.asked('sendPrompt').at(-1).prompt).toMatch(/User: One\n\nAgent: Answer to One\n\nUser: Two[\s\S]*Three$/)
  await ask(later, 'Four')
  expect(desktop.asked('sendPrompt').at(-1).prompt).toBe('Four')
  expect((await fetchConversationTextChatSplitById(splitId)).unwrap()).toMatchObject({ agentSessionId: 's2' })
})

it('looks into no folder before the user trusts it, wherever it came from', async () => {
  const { agent, reopen } = await openAgent()
  await ask(agent, 'One')
  forgetRecentFolder('/project')
  desktop.requests.length = 0
  isAgreed = false
  let stored = await reopen()
  // Another choice does not make the chat forget the folder.
  await stored.choose({ modeId: 'plan' })
  stored = await reopen()
  expect(stored).toMatchObject({ untrustedFolder: '/project', setup: { workspacePath: null } })
  expect(await stored.sendPrompt({ prompt: 'Two' })).toBe(false)
  expect(await stored.reloadFromAgent()).toBe(false)
  expect(await stored.choose({ workspacePath: '/other' })).toBe(false)
  expect(await stored.loadSession({ agentId: 'claude', sessionId: 'old', workspacePath: '/other' })).toBe(false)
  expect(desktop.requests.filter(({ request }) => /project|other/.test(JSON.stringify(request) ?? ''))).toEqual([])

  isAgreed = true
  await ask(stored, 'Two')
  expect(desktop.asked('loadSession')).toMatchObject([{ sessionId: 's1', workspacePath: '/project' }])
  expect(stored.untrustedFolder).toBeNull()
})

it('lets the agent know only what stands above a prompt', async () => {
  const { agent, splitId } = await openAgent()
  const tree = useMessageTree(splitId)
  await ask(agent, 'One')
  const one = tree.recursivelyFindLeafNode()!
  await vi.waitFor(() => expect(one.extras?.agentModeData).toHaveProperty('checkpoint'))
  await ask(agent, 'Two')
  const two = tree.recursivelyFindLeafNode()!
  const question = tree.findNodeInTree(two.branchParentId!)!

  expect(await agent.resendMessage(two.id)).toBe(true)
  await vi.waitFor(() => expect(desktop.asked('sendPrompt')).toHaveLength(3))
  expect(desktop.asked('restoreCheckpoint')).toMatchObject([{ checkpointId: 'checkpoint of s1', sessionId: 's1' }])
  desktop.end('s2')
  await untilIdle(agent)
  expect(question.children).toHaveLength(2)

  // Back on the first branch, its session goes on.
  tree.followMessage(two.id)
  await ask(agent, 'Three')
  expect(desktop.asked('loadSession')).toMatchObject([{ sessionId: 's1' }])
  expect(desktop.asked('sendPrompt').at(-1).sessionId).toBe('s1')

  // Nothing stands above the first prompt, so it gets a new session.
  await agent.resendMessage(one.branchParentId!)
  expect(desktop.asked('createSession')).toHaveLength(2)
})

it('goes on from an earlier reply and leaves the later ones on their branch', async () => {
  const { agent, splitId } = await openAgent()
  const tree = useMessageTree(splitId)
  await ask(agent, 'One')
  const one = tree.recursivelyFindLeafNode()!
  await vi.waitFor(() => expect(one.extras?.agentModeData).toHaveProperty('checkpoint'))
  await ask(agent, 'Two')
  const two = tree.recursivelyFindLeafNode()!
  const leftBehind = () => [one, two].map(({ id }) => agent.isLeftBehind(id))

  agent.rollBackTo(one.id)
  expect(leftBehind()).toEqual([false, true])
  expect(await agent.sendPrompt({ prompt: 'Three' })).toBe(true)
  expect(desktop.asked('restoreCheckpoint')).toMatchObject([{ checkpointId: 'checkpoint of s1' }])
  expect(one.children).toHaveLength(2)
  expect(agent.isRolledBack).toBe(false)
  // Back on the branch that was left, no message counts as left behind.
  tree.followMessage(two.id)
  expect(leftBehind()).toEqual([false, false])
})

it('tells the agent what a stopped turn has left out of its memory', async () => {
  const { agent, splitId } = await openAgent()
  const tree = useMessageTree(splitId)
  await ask(agent, 'One')
  await agent.sendPrompt({ prompt: 'Two' })
  desktop.tell('s1', text('Half an ans'))
  await agent.cancelGeneration()
  await untilIdle(agent)
  await ask(agent, 'Three')

  // The newest checkpoint is gone, too, so the one before it is restored.
  await vi.waitFor(() => expect(tree.recursivelyFindLeafNode()!.extras?.agentModeData).toHaveProperty('checkpoint'))
  await ask(agent, 'Four')
  desktop.answers['agents:createCheckpoint'] = desktop.fail(400)
  const restore = desktop.answers['agents:restoreCheckpoint']!
  desktop.answers['agents:restoreCheckpoint'] = request => desktop.asked('restoreCheckpoint').length === 1 ? desktop.fail(404)() : restore(request)
  await agent.resendMessage(tree.recursivelyFindLeafNode()!.id)
  const { prompt } = desktop.asked('sendPrompt').at(-1)
  expect(prompt).toMatch(/User: Two\n\nAgent: Half an ans\n\nUser: Three\n\nAgent: Answer to Three\n<\/earlier_conversation>\n\nFour$/)
  expect(prompt).not.toContain('User: One')
  desktop.end('s2')
  await untilIdle(agent)
  await ask(agent, 'Five')
  expect(desktop.asked('sendPrompt').at(-1).prompt).toBe('Five')
})

it('tells the agent all that it has not heard, also when a start was stopped and another conversation opened', async () => {
  const { agent, splitId, reopen } = await openAgent()
  async function stopWhileBegins(channel: string, { cancelGeneration }: Agent, send: () => Promise<boolean>): Promise<void> {
    const begun = Promise.withResolvers<void>()
    const begin = desktop.answers[channel]!
    desktop.answers[channel] = request => begun.promise.then(() => begin(request))
    const isTaken = send()
    await vi.waitFor(() => expect(desktop.requests.at(-1)!.channel).toBe(channel))
    await cancelGeneration()
    begun.resolve()
    expect(await isTaken).toBe(false)
  }
  const findEnd = () => useMessageTree(splitId).recursivelyFindLeafNode()!
  await ask(agent, 'One')
  await vi.waitFor(() => expect(findEnd().extras?.agentModeData).toHaveProperty('checkpoint'))
  await ask(agent, 'Two')
  await stopWhileBegins('agents:restoreCheckpoint', agent, () => agent.resendMessage(findEnd().id))
  await vi.waitFor(() => expect(agent.sessionId).toBe('s2'))
  const second = await reopen()
  await ask(second, 'Three')
  expect(desktop.asked('sendPrompt').at(-1)).toMatchObject({ sessionId: 's1', prompt: 'Three' })

  await second.choose({ agentId: 'opencode' })
  await stopWhileBegins('agents:createSession', second, () => second.sendPrompt({ prompt: 'Four' }))
  await vi.waitFor(() => expect(second.sessionId).toBe('s3'))
  // Some agents keep no session in which nothing was said.
  desktop.answers['agents:loadSession'] = desktop.fail(404)
  await ask(await reopen(), 'Five')
  expect(desktop.asked('sendPrompt').at(-1).prompt).toMatch(/User: One[\s\S]+Answer to Three\n<\/earlier_conversation>\n\nFive$/)
})

it('works in the worktree that was made for it, also when that was stopped or nobody looks', async () => {
  const { agent, splitId, session } = await openAgent()
  const tree = '/project/.vorn/worktrees/calm-fox'
  let made = Promise.withResolvers<void>()
  Object.assign(desktop.answers, {
    'workspaceGit:getAgentModeState': ({ workspacePath }: any) => ({ isGitRepository: true, workspacePath, gitRoot: '/project', treeRoot: workspacePath, currentBranch: 'main', branches: ['main'], forgottenStashes: [] }),
    'workspaceGit:listWorktrees': () => ({ worktrees: [{ path: tree, isMissing: false }] }),
    'workspaceGit:applyAgentModeSetup': () => made.promise.then(() => ({ success: true, effectiveWorkspacePath: tree, gitRoot: '/project', worktreePath: tree })),
  })
  const draft = useBranchDraft(splitId)
  const begin = async (prompt: string) => {
    await draft.refresh('/project')
    draft.setUseWorktree(true)
    const isTaken = agent.sendPrompt({ prompt })
    await vi.waitFor(() => expect(desktop.requests.at(-1)!.channel).toBe('workspaceGit:applyAgentModeSetup'))
    return isTaken
  }
  setTimeout(() => void agent.cancelGeneration(), 500)
  expect(await begin('One')).toBe(false)
  expect(session.activeConversation.isTransient).toBe(true)
  // Git still makes the worktree. The next prompt must not begin in the repository itself, and can be stopped as well.
  setTimeout(() => void agent.cancelGeneration(), 500)
  expect(await agent.sendPrompt({ prompt: 'One' })).toBe(false)
  expect(desktop.asked('createSession')).toEqual([])
  made.resolve()
  await vi.waitFor(() => expect(agent.setup.workspacePath).toBe(tree))
  // The next chat begins in the repository, not in the worktree.
  await agent.choose({ modeId: 'plan' })
  expect([lastFolder(), recentFolders.value[0], trustedFolders.value.filter(path => path.startsWith(tree))]).toEqual(['/project', '/project', []])

  // A user who goes on to another folder while git makes the worktree stays there.
  made = Promise.withResolvers()
  setTimeout(() => void agent.cancelGeneration(), 500)
  expect(await begin('One')).toBe(false)
  await agent.choose({ workspacePath: '/other' })
  made.resolve()
  await vi.waitFor(() => expect(draft.useWorktree).toBe(false))
  await new Promise(resolve => setTimeout(resolve, 100))
  expect(agent.setup.workspacePath).toBe('/other')
  await agent.choose({ workspacePath: '/project' })

  made = Promise.withResolvers()
  const { id } = session.activeConversation
  setTimeout(() => {
    session.startTransientConversation({})
    made.resolve()
  }, 500)
  expect(await begin('Two')).toBe(true)
  expect(desktop.asked('createSession')).toMatchObject([{ workspacePath: tree }])
  expect((await fetchConversationTextById(id)).unwrap()).toMatchObject({ title: 'Two' })
  expect(await fetchChatSplitMessages(splitId)).toHaveLength(2)
})

it('keeps the branch that a prompt is to work on until it is sent', async () => {
  const { splitId, session } = await openAgent()
  const branches = ['main', 'dev']
  desktop.answers['workspaceGit:getAgentModeState'] = ({ workspacePath }) => ({ isGitRepository: true, workspacePath, gitRoot: '/project', treeRoot: workspacePath, currentBranch: 'main', branches, forgottenStashes: [] })
  const setup = desktop.answers['workspaceGit:applyAgentModeSetup'] = vi.fn(() => ({ success: true, effectiveWorkspacePath: '/project', gitRoot: '/project', branch: 'dev', worktreePath: null }))
  const draft = useBranchDraft(splitId)
  await draft.refresh('/project')
  draft.setUseWorktree(true)
  const { newBranch } = draft

  // As after a reload, the next new conversation has no folder at first.
  session.startTransientConversation({ isAgentMode: true })
  const next = useBranchDraft(session.availableSplits[0]!.id)
  await next.refresh(null)
  await next.refresh('/project')
  expect(next).toMatchObject({ useWorktree: true, newBranch })
  session.startTransientConversation({})
  cleanupSplitState({ chatSplitId: splitId })

  const second = await openAgent()
  await useBranchDraft(second.splitId).refresh('/project')
  await ask(second.agent, 'One')
  expect(setup).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ useWorktree: true, createBranchName: newBranch }))
  const saved = useBranchDraft(second.splitId)
  expect(saved.useWorktree).toBe(false)
  saved.chosenBranch = 'dev'
  await second.reopen()
  const reopened = useBranchDraft(second.splitId)
  // A chosen branch that is gone stays chosen: git says so, and the agent must not begin on another one.
  branches.pop()
  await reopened.refresh('/project')
  expect(reopened.chosenBranch).toBe('dev')
})

async function openTwoAgents() {
  const { agent, splitId, session } = await openAgent()
  await session.addNewSplit()
  const other = session.availableSplits.find(({ id }) => id !== splitId)!.id
  const second = useAgentModeStore(other)
  await second.open()
  await vi.waitFor(() => expect(second.setup.workspacePath).toBe('/project'))
  function link() {
    for (const id of [splitId, other])
      useSplitSync(id).isCurrentlySyncing.value = true
  }
  return { agent, splitId, other, second, link }
}

it('asks each of two agents in sync the same, once', async () => {
  const { agent, other, second, link } = await openTwoAgents()
  link()
  useSplitPrompt(other).value = 'One'
  // The second agent still opens its session when the first one is done.
  const begun = Promise.withResolvers<void>()
  const create = desktop.answers['agents:createSession']!
  desktop.answers['agents:createSession'] = async (request) => {
    if (desktop.asked('createSession').length === 2)
      await begun.promise
    return create(request)
  }
  await ask(agent, 'One')
  expect(await agent.sendPrompt({ prompt: 'Two' })).toBe(true)
  await vi.waitFor(() => expect(second.queuedPrompts).toMatchObject([{ prompt: 'Two' }]))
  expect(useSplitPrompt(other).value).toBe('')
  begun.resolve()
  await vi.waitFor(() => expect(desktop.asked('sendPrompt')).toHaveLength(3))
  desktop.end('s2')
  await vi.waitFor(() => expect(desktop.asked('sendPrompt').filter(({ sessionId }) => sessionId === 's2').map(({ prompt }) => prompt)).toEqual(['One', 'Two']))
})

it('shows in sync what is typed, and spares an agent that works', async () => {
  const toasts = { value: [] }
  provideToasts({ toasts } as never)
  const { agent, splitId, other, second, link } = await openTwoAgents()
  await second.sendPrompt({ prompt: 'Tidy up' })
  await vi.waitFor(() => expect(second.isStreaming).toBe(true))
  link()

  const field = useSplitPrompt(other)
  const type = (prompt: string) => {
    useEventBus(BUS_MESSAGES.SYNC_PROMPT).emit({ prompt, originId: splitId, shouldSubmit: false })
    return field.value
  }
  expect([type('O'), type('On')]).toEqual(['O', 'On'])
  field.value = 'My own'
  expect(type('One')).toBe('My own')

  isAgreed = false
  expect(await agent.sendPrompt({ prompt: 'One' })).toBe(false)
  isAgreed = true
  expect(await agent.sendPrompt({ prompt: 'One' })).toBe(true)
  await vi.waitFor(() => expect(desktop.asked('sendPrompt')).toHaveLength(2))
  expect([second.queuedPrompts, field.value, toasts.value.length]).toEqual([[], 'My own', 1])
})

it.each([
  ['was linked while one typed', 'Compare', undefined, 'Compare both', ''],
  ['has heard more meanwhile', '', 'Compare both', 'Compare', ' both'],
  ['has a text of its own', 'Find', undefined, 'Fix', 'Find'],
  ['has a text of its own that begins alike', 'Find', undefined, 'Fi', 'Find'],
])('keeps no piece of a neighbour\'s prompt in the composer of an agent that %s', async (_, typed, heard, prompt, left) => {
  const { agent, splitId, other, link } = await openTwoAgents()
  useSplitPrompt(other).value = typed
  link()
  if (heard)
    useEventBus(BUS_MESSAGES.SYNC_PROMPT).emit({ prompt: heard, originId: splitId, shouldSubmit: false })
  await agent.sendPrompt({ prompt })
  await vi.waitFor(() => expect(desktop.asked('sendPrompt')).toHaveLength(2))
  expect(useSplitPrompt(other).value).toBe(left)
})

it('names the model that answers, also when another one was wished for', async () => {
  const { agent, splitId } = await openAgent()
  const create = desktop.answers['agents:createSession']!
  desktop.answers['agents:createSession'] = ({ model, ...request }) => create(request)
  const { modelId } = useRuntimeChoices(splitId)
  await agent.choose({ modelId: 'gone' })
  expect(modelId.value).toBe('m')
  await ask(agent, 'One')
  expect(modelId.value).toBe('m')
})

it('offers the reasoning levels of the model that is chosen for the first prompt', async () => {
  const { agent, splitId } = await openAgent()
  const choices = (...values: string[]) => values.map(value => ({ value, name: value }))
  const setting = (id: string, currentValue: string, options: object[]) => ({ id, name: id, type: 'select', currentValue, options }) as ACPSessionInfo['configOptions'][number]
  const model = { ...setting('model', 'm', choices('m', 'n', 'o')), levelsByModel: { m: choices('low'), o: choices('low', 'max') } }
  keepOffer('claude', { configOptions: [model, setting('reasoning', 'low', choices('low', 'high'))], modeState: { availableModes: [], currentModeId: null }, availableCommands: [] })
  const { efforts } = useRuntimeChoices(splitId)
  const offered = []
  for (const modelId of ['m', 'n', 'o']) {
    await agent.choose({ modelId })
    offered.push(efforts.value.map(({ id }) => id))
  }
  expect(offered).toEqual([['low', 'high'], ['low', 'high'], ['low', 'max']])
})

it('shows the model that the agent takes in place of the chosen one', async () => {
  const { agent, splitId, reopen } = await openAgent()
  const { modelId } = useRuntimeChoices(splitId)
  const create = desktop.answers['agents:createSession']!
  const sessionWith = (currentValue: string) => ({ ...create({ agentId: 'claude' }) as ACPSessionInfo, id: 's', configOptions: [{ id: 'model', name: 'Model', type: 'select', currentValue, options: ['a', 'b', 'c'].map(value => ({ value, name: value })) }] })
  await agent.choose({ modelId: 'a' })
  desktop.answers['agents:createSession'] = () => sessionWith('b')
  await ask(agent, 'One')
  expect(modelId.value).toBe('b')
  desktop.answers['agents:setSessionModel'] = () => Promise.reject(Object.assign(new Error('Not in your plan'), { data: sessionWith('c') }))
  expect(await agent.choose({ modelId: 'a' })).toBe(false)
  expect([modelId.value, agent.lastError?.message]).toEqual(['c', 'Not in your plan'])
  // The agent may also change the model later.
  desktop.tell('s', { type: 'current_mode_update', modeId: null, configOptions: sessionWith('b').configOptions })
  expect(modelId.value).toBe('b')
  expect((await reopen()).setup.modelId).toBe('b')
})

it('begins in no mode that the agent does not offer, and keeps one that it offers in this folder alone', async () => {
  const { agent, reopen } = await openAgent()
  await agent.choose({ modeId: 'gone' })
  await ask(agent, 'One')
  expect(desktop.asked('createSession')[0]).not.toHaveProperty('modeId')
  expect(agent.setup.modeId).toBe('default')

  const session = agent.currentSession!
  desktop.answers['agents:setSessionMode'] = ({ modeId }) => ({ ...session, modeState: { availableModes: [{ id: modeId, name: modeId }], currentModeId: modeId } })
  await agent.choose({ modeId: 'review' })
  keepOffer('claude', session)
  const again = await reopen()
  expect(again.modeState.currentModeId).toBe('review')
  await ask(again, 'Two')
  expect(desktop.asked('loadSession')).toMatchObject([{ modeId: 'review' }])
})

it('looks for model servers again with each new split', async () => {
  const { session } = await openAgent()
  const local = useLocalAgentProvidersStore()
  await local.setProviderEnabled(local.providers[0]!.id, true)
  await vi.waitFor(() => expect(desktop.asked('detect')).toHaveLength(2))
  await session.addNewSplit()
  useAgentModeStore(session.availableSplits.at(-1)!.id)
  await vi.waitFor(() => expect(desktop.asked('detect')).toHaveLength(3))
})

it('shows all that the next agent is told', async () => {
  const { agent, splitId } = await openAgent()
  await ask(agent, 'One')
  const { id, extras } = useMessageTree(splitId).recursivelyFindLeafNode()!
  const content = [{ type: 'text' as const, text: 'Beside it' }]
  const shown = async () => {
    await agent.open(true)
    return agent.turnEventsOf(id).map(event => event.content)
  }
  await stopAllJobs()
  await updateConversationTextMessage(id, { content })
  expect(await shown()).toEqual(['Answer to One'])
  await updateConversationTextMessage(id, { content, extras: { ...extras, agentModeData: null } })
  expect(await shown()).toEqual(['Beside it'])
  await agent.forgetSession()
  await agent.sendPrompt({ prompt: 'Two' })
  expect(desktop.asked('sendPrompt').at(-1).prompt).toContain('Agent: Beside it')
})

it('sends a prompt again with the files that are still ticked, also to an agent that has not heard of it', async () => {
  const closeRoom = openRoomForTest({ answers: { buildAttachmentPromptParts: async attachments => ({ filePart: attachments.map(({ id }) => id).join(' ') }) } })
  onTestFinished(closeRoom)
  const { agent, splitId } = await openAgent()
  const files = (isSelected: boolean) => [{ id: 'a', isSelected: true }, { id: 'b', isSelected }]
  const sent = () => desktop.asked('sendPrompt').at(-1).attachments.map(({ text }: { text: string }) => text)
  await agent.sendPrompt({ prompt: 'One', selectableAttachments: files(true) })
  expect(sent()).toEqual(['a b'])
  desktop.end('s1')
  await untilIdle(agent)
  const tree = useMessageTree(splitId)
  const messageId = tree.recursivelyFindLeafNode()!.branchParentId!
  await tree.updateMessageAttachments({ messageId, attachments: files(false) })
  await agent.resendMessage(messageId)
  expect(sent()).toEqual(['a'])
  desktop.end(agent.sessionId!)
  await untilIdle(agent)
  await agent.forgetSession()
  await agent.sendPrompt({ prompt: 'And now?', selectableAttachments: [{ id: 'c', isSelected: true }] })
  expect(sent()).toEqual(['a', 'c'])
})

it('stores the steps of a reply once there is room again', async () => {
  const { agent, splitId } = await openAgent()
  await agent.sendPrompt({ prompt: 'One' })
  const { id } = useMessageTree(splitId).recursivelyFindLeafNode()!
  const db = getWorkspaceDb()
  await db.run(sql`CREATE TRIGGER full BEFORE INSERT ON ${schemaConversationTextMessageToolCalls} BEGIN SELECT RAISE(ABORT, 'The disk is full'); END`)
  desktop.tell('s1', call('a', 'completed', 'ok'))
  await vi.waitFor(() => expect(vi.mocked(console.error).mock.calls.flat().join()).toContain('Failed to save tool calls'), { timeout: 5000 })
  await db.run(sql`DROP TRIGGER full`)
  desktop.end('s1')
  await untilIdle(agent)
  await vi.waitFor(async () => expect(await fetchToolCallsOfMessages([id])).toHaveLength(1))
})

it('keeps nothing of what the agent did for those who want it so', async () => {
  const { agent, splitId } = await openAgent()
  await useSettingsStore().setSetting(SETTINGS_KEYS.AGENT_MODE.PERSIST_TOOL_CALLS, '0')
  await agent.sendPrompt({ prompt: 'One' })
  desktop.tell('s1', call('a', 'completed', 'secret'), text('Done'))
  desktop.end('s1')
  await untilIdle(agent)
  await stopAllJobs()
  await agent.open(true)
  expect(agent.turnEventsOf(useMessageTree(splitId).recursivelyFindLeafNode()!.id).map(({ content }) => content)).toEqual(['Done'])
})

it('keeps each question of the agent until it is answered', async () => {
  const { agent } = await openAgent()
  await agent.sendPrompt({ prompt: 'One' })
  const question = (requestId: string, title = requestId) => ({ sessionId: 's1', requestId, toolCallId: requestId, title, options: [] })
  for (const request of [question('0'), question('1'), question('0', 'again'), { ...question('2'), sessionId: 'other' }])
    desktop.emit('permissionRequest', request)
  expect(agent.pendingPermission?.requestId).toBe('1')
  await agent.respondToPermission('yes')
  expect(desktop.asked('respondToPermission')).toEqual([{ sessionId: 's1', requestId: '1', optionId: 'yes' }])
  expect(agent.pendingPermission?.title).toBe('again')
  desktop.emit('permissionEnd', { sessionId: 's1', requestId: '0' })
  expect(agent.pendingPermission).toBeNull()
})

it('lets one stop an agent that does not start', async () => {
  const { agent, splitId } = await openAgent()
  const start = Promise.withResolvers<void>()
  const create = desktop.answers['agents:createSession']!
  desktop.answers['agents:createSession'] = request => start.promise.then(() => create(request))
  const isTaken = agent.sendPrompt({ prompt: 'One' })
  await vi.waitFor(() => expect(agent.startStage).toBe('starting_session'))
  await agent.cancelGeneration()
  expect(await isTaken).toBe(false)
  const isNextTaken = agent.sendPrompt({ prompt: 'Two' })
  start.resolve()
  expect(await isNextTaken).toBe(true)
  expect(desktop.asked('createSession')).toHaveLength(1)
  expect(await fetchChatSplitMessages(splitId)).toHaveLength(2)
})

it('begins no conversation with an agent that cannot start', async () => {
  const { agent, session } = await openAgent()
  const { 'agents:createSession': createSession } = desktop.answers
  desktop.answers['agents:createSession'] = desktop.fail(400, 'No login')
  expect(await agent.sendPrompt({ prompt: 'One' })).toBe(false)
  expect([session.activeConversation.isTransient, agent.lastError?.message]).toEqual([true, 'No login'])
  const { id } = session.activeConversation
  expect((await fetchConversationTextById(id)).unwrap()).toBeUndefined()
  desktop.answers['agents:createSession'] = createSession!
  await ask(agent, 'One')
  expect((await fetchConversationTextById(id)).unwrap()).toMatchObject({ title: 'One' })
})

it('tells who looks at another conversation why an agent did not start', async () => {
  const toasts = { value: [] as { description: string }[] }
  provideToasts({ toasts } as never)
  const { agent, session } = await openAgent()
  const start = Promise.withResolvers<void>()
  desktop.answers['agents:createSession'] = () => start.promise.then(desktop.fail(400, 'No login'))
  const isTaken = agent.sendPrompt({ prompt: 'Tidy up' })
  await vi.waitFor(() => expect(agent.startStage).toBe('starting_session'))
  session.startTransientConversation({})
  start.resolve()
  expect(await isTaken).toBe(false)
  await vi.waitFor(() => expect(toasts.value).toMatchObject([{ description: 'Tidy up: No login' }]))
})

it('names a conversation after its first whole reply', async () => {
  const naming = vi.mocked(nameAgentConversation).mockClear()
  const { agent } = await openAgent()
  const { 'agents:sendPrompt': sendPrompt } = desktop.answers
  desktop.answers['agents:sendPrompt'] = desktop.fail(401, 'Signed out')
  await agent.sendPrompt({ prompt: 'One' })
  await vi.waitFor(() => expect(agent.lastError?.message).toBe('Signed out'))
  await untilIdle(agent)
  expect(naming).not.toHaveBeenCalled()
  desktop.answers['agents:sendPrompt'] = sendPrompt!
  await ask(agent, 'Two')
  await vi.waitFor(() => expect(naming.mock.calls).toMatchObject([[{ prompts: ['One', 'Two'], messages: [{ text: 'Two' }, { text: 'Answer to Two' }] }]]))
})

it('shows the plan that older versions kept on the split', async () => {
  const { agent, splitId, reopen } = await openAgent()
  await ask(agent, 'One')
  const entry = { id: 'a', content: 'Tidy up', priority: 'high', status: 'completed' } as const
  await updateConversationTextChatSplit(splitId, { extras: { agentModePlan: { entries: [entry], createdAt: 1 } } })
  expect((await reopen()).planHistory).toMatchObject([{ createdAt: 1, plan: { entries: [{ content: 'Tidy up' }] } }])
})

it('lists the sessions that no chat has yet on any branch, page by page', async () => {
  const { agent, splitId } = await openAgent()
  await ask(agent, 'One')
  await agent.resendMessage(useMessageTree(splitId).recursivelyFindLeafNode()!.id)
  await vi.waitFor(() => expect(agent.sessionId).toBe('s2'))
  const agents = useAgentsStore()
  desktop.answers['agents:listSessions'] = ({ cursor }) => cursor ? { sessions: [{ sessionId: 'b' }, { sessionId: 'c' }], nextCursor: null } : { sessions: [{ sessionId: 's1' }, { sessionId: 's2' }, { sessionId: 'b' }], nextCursor: 'next' }
  const ids = () => agents.sessionListByAgentId.claude?.map(({ sessionId }) => sessionId)
  await agents.listSessions({ agentId: 'claude', cwd: '/project' })
  expect(ids()).toEqual(['b'])
  await agents.listSessions({ agentId: 'claude', cwd: '/project', append: true })
  expect(ids()).toEqual(['b', 'c'])
  expect(agents.sessionListHasMoreByAgentId).toEqual({ claude: false })
})

it('takes no prompt before a session is brought over, also when what the agent had left running ends meanwhile', async () => {
  const { agent, splitId } = await openAgent()
  await agent.sendPrompt({ prompt: 'One' })
  desktop.tell('s1', { type: 'tool_call', toolCall: { toolId: 'a', toolName: 'Bash', status: 'completed', mayGoOn: true } })
  desktop.end('s1')
  const { isBusy } = useSplitTurn(splitId)
  await vi.waitFor(() => expect(isBusy.value).toBe(false))
  const remembered = Promise.withResolvers<void>()
  const load = desktop.answers['agents:loadSession']!
  desktop.answers['agents:loadSession'] = request => remembered.promise.then(() => {
    desktop.emit('streamUpdate', { sessionId: 's1', timestamp: 1, replayRequestId: request.replayRequestId, ...text('Brought over') })
    return load(request)
  })
  const isBrought = agent.reloadFromAgent()
  await vi.waitFor(() => expect(desktop.asked('loadSession')).toHaveLength(1))
  desktop.emit('sessionEnded', { sessionId: 's1' })
  await nextTick()
  const isTaken = agent.sendPrompt({ prompt: 'Two' })
  remembered.resolve()
  expect(await Promise.all([isBrought, isTaken])).toEqual([true, false])
  expect(isBusy.value).toBe(false)
})

it('brings over what the agent remembers, and keeps what stands when it remembers nothing', async () => {
  const { agent, splitId, session } = await openAgent('opencode')
  const history: ACPSessionNews[] = [
    { type: 'user_message', messageId: '1', content: '<available_skills>\n</available_skills>\n\nLook at ' },
    // Attachments as Claude and OpenCode give them back.
    { type: 'user_message', messageId: '1', content: 'vorn://attachments/documents' },
    { type: 'user_message', messageId: '1', content: '\n<context ref="vorn://attachments/documents">\n<FILES></FILES>\n</context>' },
    { type: 'user_message', messageId: '1', content: '[vorn://attachments/documents]\n<FILES></FILES>' },
    { type: 'user_message', messageId: '1', content: 'this' },
    call('a', 'completed', 'seen'),
    text('There it is'),
    // Prompts without a text, with the program's own words and without.
    { type: 'user_message', content: '<available_skills>\n</available_skills>' },
    { type: 'user_message', content: '[Image]' },
    text('A cat'),
    { type: 'user_message', content: 'vorn://attachments/documents' },
    { type: 'user_message', content: '[Image]' },
    text('A bill'),
    { type: 'user_message', content: '<available_skills>\n</available_skills>' },
    text('A list'),
    { type: 'user_message', content: 'Thanks' },
  ]
  desktop.answers['agents:loadSession'] = (request) => {
    history.forEach(update => desktop.emit('streamUpdate', { sessionId: request.sessionId, timestamp: 1, replayRequestId: request.replayRequestId, ...update }))
    return desktop.answers['agents:createSession']!(request)
  }
  const load = desktop.answers['agents:loadSession']
  desktop.answers['agents:loadSession'] = desktop.fail(404, 'Forgotten')
  expect(await agent.loadSession({ agentId: 'claude', sessionId: 'gone', workspacePath: '/elsewhere' })).toBe(false)
  expect(agent).toMatchObject({ setup: { agentId: 'claude', workspacePath: '/project' }, lastError: { message: 'Forgotten' } })
  await agent.choose({ agentId: 'opencode' })
  isAgreed = false
  expect(await agent.loadSession({ agentId: 'claude', sessionId: 'old', workspacePath: '/untrusted' })).toBe(false)
  isAgreed = true
  expect(agent.setup).toMatchObject({ agentId: 'claude', workspacePath: '/project' })
  desktop.answers['agents:loadSession'] = load
  expect(await agent.loadSession({ agentId: 'opencode', sessionId: 'old', workspacePath: '/elsewhere' })).toBe(true)
  const said = async () => (await fetchChatSplitMessages(splitId)).map(message => textOfMessage(message as never))
  expect(await said()).toEqual(['Look at this', 'There it is', '[Image]', 'A cat', '[Image]', 'A bill', '[File]', 'A list', 'Thanks'])
  expect(agent.turnEventsOf((await fetchChatSplitMessages(splitId))[1]!.id)).toHaveLength(2)
  expect(session.activeConversation.isTransient).toBe(false)
  expect(agent.setup.workspacePath).toBe('/elsewhere')

  history.splice(0)
  expect(await agent.reloadFromAgent()).toBe(false)
  expect(await said()).toHaveLength(9)
  history.push({ type: 'user_message', content: 'New' })
  expect(await agent.reloadFromAgent()).toBe(true)
  expect(await said()).toEqual(['New'])
})
