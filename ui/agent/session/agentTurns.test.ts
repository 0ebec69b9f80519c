import type { ACPSessionNews } from '#shared/agents/sessionEvents.ts'
import { sql } from 'drizzle-orm'
import { expect, it, onTestFinished, vi } from 'vitest'
import { ref, watch } from 'vue'
import { ask, call, desktop, openAgent, text, untilIdle, world } from '#test/agentWorld.ts'
import { messagesWithOpenCode } from '#ui/chat/messages/content/openCode.ts'
import { useSplitTurn } from '#ui/chat/send/splitTurn.ts'
import { useSplitPrompt } from '#ui/chat/session/splitState.ts'
import { useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'
import { stopAllJobs } from '#ui/core/background/jobs.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { fetchAgentModePlans, insertAgentModePlans } from '#ui/data/conversations/agentModePlans.ts'
import { updateConversationTextChatSplit } from '#ui/data/conversations/chatSplits.ts'
import { textOfMessage } from '#ui/data/conversations/messageContent.ts'
import { fetchChatSplitMessages, updateConversationTextMessage } from '#ui/data/conversations/messages.ts'
import { fetchToolCallsOfMessages } from '#ui/data/conversations/messageSideRows.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaConversationTextMessageToolCalls } from '#ui/data/schema/schema.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { usePromptSending } from '../composer/usePromptSending.ts'
import { keepQueue } from './keepQueue.ts'
import { nameAgentConversation } from './nameAgentConversation.ts'
import { dataOfReply } from './storedTurn.ts'
import { useAgentModeStore } from './useAgentModeStore.ts'

vi.mock('./nameAgentConversation.ts', async (original) => {
  const { nameAgentConversation } = await original<typeof import('./nameAgentConversation.ts')>()
  return { nameAgentConversation: vi.fn(nameAgentConversation) }
})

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
  // The page before has written down the plan of the turn, too.
  const planned = (status: string) => [{ content: 'Look', status }]
  await insertAgentModePlans([{ id: 'cut off', chatSplitId: splitId, entries: planned('in_progress'), isCurrent: true }])
  const plan = (status: string, timestamp: number) => ({ type: 'plan', plan: { entries: planned(status) }, timestamp })
  const told = [plan('in_progress', 1000), plan('completed', 5000), { ...text('It begins'), timestamp: 5000 }]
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
  expect(again.planHistory).toMatchObject([{ id: 'cut off', totalDurationMs: 4000 }])
  await vi.waitFor(async () => expect(await fetchAgentModePlans(splitId)).toMatchObject([{ id: 'cut off', isCurrent: false, totalDurationMs: 4000 }]))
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
