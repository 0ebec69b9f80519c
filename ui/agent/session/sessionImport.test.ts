/*
 * Checks how sessions that an agent remembers are listed and brought into a chat. The desktop is
 * played by answers that the tests swap while they run, so each call meets whatever answer was set
 * last. A load tells its history as stream updates that carry the request's replayRequestId,
 * before it answers; from these the split's messages are made. The later steps of a test build on
 * the chat that the earlier ones left.
 */
import type { ACPSessionNews } from '#shared/agents/sessionEvents.ts'
import { expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import { ask, call, desktop, openAgent, text, user } from '#test/agentWorld.ts'
import { useSplitTurn } from '#ui/chat/send/splitTurn.ts'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'
import { textOfMessage } from '#ui/data/conversations/messageContent.ts'
import { fetchChatSplitMessages } from '#ui/data/conversations/messages.ts'
import { useAgentsStore } from '../agents/useAgentsStore.ts'

it('lists the sessions that no chat has yet on any branch, page by page', async () => {
  const { agent, splitId } = await openAgent()
  await ask(agent, 'One')
  // Resending opens a second session, s2, on another branch. The chat then holds both, and neither
  // may be offered for import.
  await agent.resendMessage(useMessageTree(splitId).recursivelyFindLeafNode()!.id)
  await vi.waitFor(() => expect(agent.sessionId).toBe('s2'))
  const agents = useAgentsStore()
  desktop.answers['agents:listSessions'] = ({ cursor }) => cursor ? { sessions: [{ sessionId: 'b' }, { sessionId: 'c' }], nextCursor: null } : { sessions: [{ sessionId: 's1' }, { sessionId: 's2' }, { sessionId: 'b' }], nextCursor: 'next' }
  const ids = () => agents.sessionListByAgentId.claude?.map(({ sessionId }) => sessionId)
  await agents.listSessions({ agentId: 'claude', cwd: '/project' })
  expect(ids()).toEqual(['b'])
  // The second page repeats b, which must not be listed twice, and its null cursor says that no
  // page follows.
  await agents.listSessions({ agentId: 'claude', cwd: '/project', append: true })
  expect(ids()).toEqual(['b', 'c'])
  expect(agents.sessionListHasMoreByAgentId).toEqual({ claude: false })
})

it('takes no prompt before a session is brought over, also when what the agent had left running ends meanwhile', async () => {
  const { agent, splitId } = await openAgent()
  await agent.sendPrompt({ prompt: 'One' })
  // mayGoOn marks work that outlasts the turn, so the split is free again while something of the
  // agent's still runs.
  desktop.tell('s1', { type: 'tool_call', toolCall: { toolId: 'a', toolName: 'Bash', status: 'completed', mayGoOn: true } })
  desktop.end('s1')
  const { isBusy } = useSplitTurn(splitId)
  await vi.waitFor(() => expect(isBusy.value).toBe(false))
  // Holds the load open until the test lets go, so that the session's end and the new prompt both
  // fall into it.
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
  // Sent while the load is pending. The end of the leftover work must not open the split to
  // prompts, so this one gives false.
  const isTaken = agent.sendPrompt({ prompt: 'Two' })
  remembered.resolve()
  expect(await Promise.all([isBrought, isTaken])).toEqual([true, false])
  expect(isBusy.value).toBe(false)
})

it('brings over what the agent remembers, and keeps what stands when it remembers nothing', async () => {
  const { agent, splitId, session } = await openAgent('opencode')
  // Pieces with the same messageId belong to one prompt. The others have no id and are told apart
  // by the replies between them.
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
    // Reads the array anew at each load, so later changes to it alter what the agent remembers.
    history.forEach(update => desktop.emit('streamUpdate', { sessionId: request.sessionId, timestamp: 1, replayRequestId: request.replayRequestId, ...update }))
    return desktop.answers['agents:createSession']!(request)
  }
  const load = desktop.answers['agents:loadSession']
  desktop.answers['agents:loadSession'] = desktop.fail(404, 'Forgotten')
  expect(await agent.loadSession({ agentId: 'claude', sessionId: 'gone', workspacePath: '/elsewhere' })).toBe(false)
  // A failed load leaves the folder as it was, not the one that was asked for.
  expect(agent).toMatchObject({ setup: { agentId: 'claude', workspacePath: '/project' }, lastError: { message: 'Forgotten' } })
  await agent.choose({ agentId: 'opencode' })
  user.isAgreed = false
  expect(await agent.loadSession({ agentId: 'claude', sessionId: 'old', workspacePath: '/untrusted' })).toBe(false)
  user.isAgreed = true
  // After a refusal the agent is the one asked for, no longer OpenCode, but the folder is still
  // the old one.
  expect(agent.setup).toMatchObject({ agentId: 'claude', workspacePath: '/project' })
  desktop.answers['agents:loadSession'] = load
  expect(await agent.loadSession({ agentId: 'opencode', sessionId: 'old', workspacePath: '/elsewhere' })).toBe(true)
  const said = async () => (await fetchChatSplitMessages(splitId)).map(message => textOfMessage(message as never))
  // The five pieces of the first prompt shrink to the user's own words. A prompt that holds
  // nothing but the program's words becomes [File], and a picture's sign is kept where there is
  // one.
  expect(await said()).toEqual(['Look at this', 'There it is', '[Image]', 'A cat', '[Image]', 'A bill', '[File]', 'A list', 'Thanks'])
  // The tool call and the text after it are the two events of this reply.
  expect(agent.turnEventsOf((await fetchChatSplitMessages(splitId))[1]!.id)).toHaveLength(2)
  expect(session.activeConversation.isTransient).toBe(false)
  expect(agent.setup.workspacePath).toBe('/elsewhere')

  // Emptied in place, because the load answer holds this very array. A load that tells nothing
  // gives false and leaves all nine messages standing.
  history.splice(0)
  expect(await agent.reloadFromAgent()).toBe(false)
  expect(await said()).toHaveLength(9)
  history.push({ type: 'user_message', content: 'New' })
  expect(await agent.reloadFromAgent()).toBe(true)
  // A reload replaces what stood there and does not add to it.
  expect(await said()).toEqual(['New'])
})
