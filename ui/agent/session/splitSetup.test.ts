/*
 * Checks how a split comes by its agent, folder, model and mode, by driving the agent mode store
 * against a simulated desktop. A test opens an agent, replaces the desktop's answer for one
 * channel, acts, and then compares what the split shows with the requests that the desktop
 * recorded. The order of steps matters: a choice made before the first prompt travels in the
 * request that creates the session, while a later one needs a request of its own. Replaced answers
 * are plain assignments, so a test that builds on the usual answer must read it first.
 */
import type { ACPSessionInfo } from '#shared/channels/agents.ts'
import { expect, it, vi } from 'vitest'
import { ask, desktop, NAMES, openAgent, user } from '#test/agentWorld.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { useSplitPrompt } from '#ui/chat/session/splitState.ts'
import { fetchConversationTextChatSplitById, updateConversationTextChatSplit } from '#ui/data/conversations/chatSplits.ts'
import { keepOffer } from '../agents/agentOffers.ts'
import { forgetRecentFolder, lastChoicesFor, rememberChoices, rememberFolder } from '../agents/lastChoices.ts'
import { useLocalAgentProvidersStore } from '../agents/localAgentProviders.ts'
import { useAgentsStore } from '../agents/useAgentsStore.ts'
import { useRuntimeChoices } from '../composer/useRuntimeChoices.ts'
import { useAgentModeStore } from './useAgentModeStore.ts'

it('gives what is being written for an agent that proves to be gone to no other', async () => {
  await openAgent()
  // Servers on this machine come and go, so they are looked for each time.
  const providers = useLocalAgentProvidersStore()
  await providers.setProviderEnabled(providers.providers[0]!.id, true)
  // The search that enabling the provider sets off must be over, or it could be taken for the one
  // that is held back below.
  await vi.waitFor(() => expect(useAgentsStore().isDetectingAgents).toBe(false))
  const found = Promise.withResolvers<unknown>()
  // Detection stays pending until `found` is resolved, which leaves time to write a prompt while
  // the split has only a provisional agent.
  desktop.answers['agents:detect'] = () => found.promise
  const session = useActiveTextConversationSession()
  session.startTransientConversation({ isAgentMode: true })
  const splitId = session.availableSplits[0]!.id
  const agent = useAgentModeStore(splitId)
  const opening = agent.open()
  await vi.waitFor(() => expect(agent.setup.agentId).toBe('claude'))
  // This text is what keeps the agent. `begin` looks at the prompt once detection is over, and
  // with an empty one it would let another agent take over, since 'claude' is missing from the
  // list.
  useSplitPrompt(splitId).value = 'For your ears only'
  found.resolve([{ id: 'opencode', name: 'opencode', isInstalled: true, warnings: [] }])
  await opening
  await vi.waitFor(() => expect(useAgentsStore().installedAgents).toHaveLength(1))
  await useAgentsStore().detectAgents()
  expect(agent.setup.agentId).toBe('claude')
})

it('takes the first agent that is installed while a split waits for one', async () => {
  // Kept so that the installed agents can come back later in the test.
  const { 'agents:detect': installed } = desktop.answers
  desktop.answers['agents:detect'] = () => []
  const session = useActiveTextConversationSession()
  session.startTransientConversation({ isAgentMode: true })
  const agent = useAgentModeStore(session.availableSplits[0]!.id)
  await useAgentsStore().detectAgents({ forceRefresh: true })
  expect(agent.setup.agentId).toBeNull()
  desktop.answers['agents:detect'] = installed!
  // The number of installed agents rises from zero, and the setup's watcher calls `begin` again
  // only because the split still has no agent.
  await useAgentsStore().detectAgents({ forceRefresh: true })
  await vi.waitFor(() => expect(agent.setup.agentId).toBe('claude'))
})

it('begins with no other agent while the model server that worked last does not answer', async () => {
  // The other agents stay installed in both cases, so there is always one that the new split could
  // wrongly take instead of 'local:home'.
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
  // Not awaited on purpose: the store below has to set up the split while it is still being added.
  const adding = session.addNewSplit()
  const { id } = session.availableSplits[1]!
  useAgentModeStore(id)
  await adding
  // Reads the stored split and not the store's `setup`, because a choice could show on the screen
  // and still be lost to the write that adds the split.
  expect((await fetchConversationTextChatSplitById(id)).unwrap()).toMatchObject({ agentId: 'claude', workspacePath: '/project' })
})

it('begins a new split in the folder of its neighbour, not in the one that was chosen last', async () => {
  const { session } = await openAgent()
  rememberChoices({ agentId: 'claude', workspacePath: '/elsewhere', modelId: null, reasoning: null })
  // The last folder is only the final resort of `firstFolder`, after the project's folder and that
  // of a neighbouring split. Here the neighbour's '/project' has to win over '/elsewhere'.
  rememberFolder('/elsewhere')
  const agent = useAgentModeStore((await session.addNewSplit()).id)
  await vi.waitFor(() => expect(agent.setup).toMatchObject({ agentId: 'claude', workspacePath: '/project' }))
})

it('goes on in a split that has lost its agent', async () => {
  const { agent, splitId, reopen } = await openAgent()
  await ask(agent, 'One')
  // The session id is left in place, but a reopened split reads it only together with an agent, so
  // it starts without a session.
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
  // The choice shows at once, before the agent has answered. It becomes the mode in force only
  // when the request succeeds.
  expect(agent.setup.modeId).toBe('plan')
  // The prompt waits behind the choice. By then the mode in force is still the old one, which
  // differs from the 'plan' shown at Enter, so nothing is sent.
  expect(await agent.sendPrompt({ prompt: 'Only plan it' })).toBe(false)
  expect(await isChanged).toBe(false)
  expect(agent.setup.modeId).not.toBe('plan')
  // The one prompt is 'One', from before the refusal.
  expect(desktop.asked('sendPrompt')).toHaveLength(1)

  // A choice that was made after Enter is for the next prompt.
  const isTaken = agent.sendPrompt({ prompt: 'Two' })
  void agent.choose({ modeId: 'plan' })
  expect(await isTaken).toBe(true)
  // Choosing the same mode once more takes back what the user has allowed for good.
  void agent.choose({ modeId: 'plan' })
  // One request from the refused choice at the top and one from each of the two below: a mode is
  // sent even when it is the same again.
  await vi.waitFor(() => expect(desktop.asked('setSessionMode')).toHaveLength(3))
  const channels = desktop.requests.map(({ channel }) => channel)
  expect(channels.lastIndexOf('agents:sendPrompt')).toBeLessThan(channels.lastIndexOf('agents:setSessionMode'))
})

it('looks into no folder before the user trusts it, wherever it came from', async () => {
  const { agent, reopen } = await openAgent()
  await ask(agent, 'One')
  forgetRecentFolder('/project')
  // Only requests made from here on count for the search through them below.
  desktop.requests.length = 0
  user.isAgreed = false
  let stored = await reopen()
  // Another choice does not make the chat forget the folder.
  await stored.choose({ modeId: 'plan' })
  stored = await reopen()
  expect(stored).toMatchObject({ untrustedFolder: '/project', setup: { workspacePath: null } })
  expect(await stored.sendPrompt({ prompt: 'Two' })).toBe(false)
  expect(await stored.reloadFromAgent()).toBe(false)
  expect(await stored.choose({ workspacePath: '/other' })).toBe(false)
  expect(await stored.loadSession({ agentId: 'claude', sessionId: 'old', workspacePath: '/other' })).toBe(false)
  // Searches the whole content of each request, so a folder would be found under whatever key it
  // was sent. `JSON.stringify` gives undefined for a request without content, hence the fallback.
  expect(desktop.requests.filter(({ request }) => /project|other/.test(JSON.stringify(request) ?? ''))).toEqual([])

  user.isAgreed = true
  await ask(stored, 'Two')
  expect(desktop.asked('loadSession')).toMatchObject([{ sessionId: 's1', workspacePath: '/project' }])
  expect(stored.untrustedFolder).toBeNull()
})

it('names the model that answers, also when another one was wished for', async () => {
  const { agent, splitId } = await openAgent()
  const create = desktop.answers['agents:createSession']!
  // Drops the wished model from the request, so the session begins as if none had been named.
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
  // 'n' has no levels of its own, and those listed for 'm' differ on purpose from the ones in the
  // reasoning setting below.
  const model = { ...setting('model', 'm', choices('m', 'n', 'o')), levelsByModel: { m: choices('low'), o: choices('low', 'max') } }
  keepOffer('claude', { configOptions: [model, setting('reasoning', 'low', choices('low', 'high'))], modeState: { availableModes: [], currentModeId: null }, availableCommands: [] })
  const { efforts } = useRuntimeChoices(splitId)
  const offered = []
  for (const modelId of ['m', 'n', 'o']) {
    await agent.choose({ modelId })
    offered.push(efforts.value.map(({ id }) => id))
  }
  // The current model 'm' shows the levels of the reasoning setting, not its own shorter list. 'n'
  // falls back to the same ones, and only 'o' brings its own.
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
  // The refusal carries the session as it now stands. 'b' was in force and 'a' is shown, so
  // `takeModel` puts only 'c' in force, and undoing the failed choice then replaces the shown 'a'
  // with 'c'.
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
  // No session exists yet, so the mode is checked against the agent's offer and left out of the
  // request.
  expect(desktop.asked('createSession')[0]).not.toHaveProperty('modeId')
  expect(agent.setup.modeId).toBe('default')

  const session = agent.currentSession!
  desktop.answers['agents:setSessionMode'] = ({ modeId }) => ({ ...session, modeState: { availableModes: [{ id: modeId, name: modeId }], currentModeId: modeId } })
  await agent.choose({ modeId: 'review' })
  // Puts back an offer without 'review', so the mode can survive only because the session goes on
  // and its mode is not checked against the offer.
  keepOffer('claude', session)
  const again = await reopen()
  expect(again.modeState.currentModeId).toBe('review')
  await ask(again, 'Two')
  expect(desktop.asked('loadSession')).toMatchObject([{ modeId: 'review' }])
})

it('remembers only a mode that the user has chosen, not one into which the agent has gone', async () => {
  const { agent } = await openAgent()
  await agent.choose({ modeId: 'default' })
  await ask(agent, 'One')
  desktop.tell(agent.sessionId!, { type: 'current_mode_update', modeId: 'plan' })
  // Choosing a folder stores the choices again while 'plan' is in force. The remembered mode must
  // stay 'default', since this choice names no mode.
  await agent.choose({ workspacePath: '/other' })
  expect([agent.setup.modeId, lastChoicesFor('claude').modeId]).toEqual(['plan', 'default'])
})

it('looks for model servers again with each new split', async () => {
  const { session } = await openAgent()
  const local = useLocalAgentProvidersStore()
  await local.setProviderEnabled(local.providers[0]!.id, true)
  // Both earlier searches must have been counted, so that a third can come only from the new
  // split.
  await vi.waitFor(() => expect(desktop.asked('detect')).toHaveLength(2))
  await session.addNewSplit()
  useAgentModeStore(session.availableSplits.at(-1)!.id)
  await vi.waitFor(() => expect(desktop.asked('detect')).toHaveLength(3))
})
