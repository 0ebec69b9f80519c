/*
 * Tests the agents channels from the page's side: finding installed agents, prompts and
 * permissions, files, closed pages, and the limits on agents and sessions. Pretend agents are
 * installed as commands, and one openAgents connection serves all tests, so sessions and running
 * agents carry over from test to test while the list of events starts empty each time. Most tests
 * start a prompt without awaiting it, act while the turn is open, and then check both its result
 * and the events sent to the page.
 */
import { appendFileSync, mkdirSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { installAgent, openAgents } from './agentsClient.ts'
import { silentPage } from './silentPage.ts'

const { ask, begin, channels, events, payloads, stop } = openAgents()

beforeAll(() => {
  // The versions are chosen for the detection test: v0.1.18 is read as 0.1.18, while build 42 fits
  // no known format and brings a warning. The third argument makes qwen refuse to change its mode.
  installAgent('gemini', 'v0.1.18')
  installAgent('qwen', 'build 42', 'headstrong')
  installAgent('claude')
  mkdirSync(join(homedir(), '.claude'))
  // The model from this settings file is expected as the last and default entry in Claude's list
  // of models.
  writeFileSync(join(homedir(), '.claude/settings.json'), '{ "model": "claude-opus-4-1" }')
})
// Emptied in place, because payloads reads the events of this same array.
beforeEach(() => void events.splice(0))
afterAll(stop)

it('finds the agents that are installed', async () => {
  const { data } = await ask('agents:detect', {})
  expect(data!.find(({ id }) => id === 'gemini')).toEqual({ id: 'gemini', name: 'Gemini CLI', isInstalled: true, version: '0.1.18', warnings: [] })
  expect(data!.find(({ id }) => id === 'qwen')).toMatchObject({ isInstalled: true, warnings: [{ message: 'Version format not recognized. Agent may still work.' }] })
  expect(data!.find(({ id }) => id === 'claude')!.models!.at(-1)).toMatchObject({ id: 'claude-opus-4-1', label: 'Opus 4 1', isDefault: true })
  expect(data!.find(({ id }) => id === 'opencode')).toMatchObject({ isInstalled: false })

  // OpenCode's installer adds a folder to the search path.
  const folder = join(homedir(), '.opencode/bin')
  mkdirSync(folder, { recursive: true })
  // The script must be executable and answer with a version to count as an installed agent.
  writeFileSync(join(folder, 'opencode'), '#!/bin/sh\necho 1.2.3\n', { mode: 0o755 })
  // Which profile is read depends on the login shell, so the folder is added to both.
  for (const name of ['.profile', '.zprofile'])
    appendFileSync(join(homedir(), name), `PATH='${folder}':"$PATH"\n`)
  // The first search has already found opencode missing, so a fresh one is asked for to see the
  // changed path.
  const { data: again } = await ask('agents:detect', { forceRefresh: true })
  expect(again!.find(({ id }) => id === 'opencode')).toMatchObject({ isInstalled: true, version: '1.2.3' })
})

it('lets an agent work in a mode that asks', async () => {
  const info = await begin('gemini')
  expect(info).toMatchObject({ workspacePath: join(homedir(), 'data/agents/sessions/gemini/a-b'), modeState: { currentModeId: 'default' } })
  // Not awaited, because the turn stays open until the permission request is answered below.
  const turn = ask('agents:sendPrompt', { sessionId: info.id, prompt: 'ask' })
  await vi.waitFor(() => expect(payloads('agents:permissionRequest')).toHaveLength(1))
  const [request] = payloads('agents:permissionRequest')
  // A session takes one prompt at a time, so a second one during the open turn is refused and does
  // not disturb it.
  expect(await ask('agents:sendPrompt', { sessionId: info.id, prompt: 'ask' })).toMatchObject({ status: 400 })
  expect(await ask('agents:respondToPermission', { ...request, optionId: 'yes' })).toMatchObject({ status: 200 })
  expect(await turn).toEqual({ status: 200, data: { stopReason: 'end_turn' } })
  // The first answer has used up the request, so the same answer again is an error.
  expect(await ask('agents:respondToPermission', { ...request, optionId: 'yes' })).toMatchObject({ status: 400, message: 'Permission request not found or already resolved' })

  // Files that the agent has written are found by their conversation, to be deleted with it.
  const ofConversation = { conversationIds: ['a/../b', ''] }
  const findFiles = async () => (await ask('agents:findFiles', ofConversation)).data
  // The folder a-b belongs to the conversation a/../b, whose id is made into a plain folder name.
  // It is reported only once it holds a file.
  expect(await findFiles()).toEqual([])
  writeFileSync(join(info.workspacePath, 'report.md'), 'written by the agent')
  expect(await findFiles()).toEqual([info.workspacePath])
  await ask('agents:deleteFiles', ofConversation)
  expect(await findFiles()).toEqual([])
})

it('gives no prompt to an agent that refuses to ask', async () => {
  const { id, modeProblem } = await begin('qwen')
  expect(modeProblem).toBe('Method not found')
  // The reason why the mode could not be set is kept with the session and returned as the error
  // for each prompt.
  expect(await ask('agents:sendPrompt', { sessionId: id, prompt: 'greet' })).toEqual({ status: 400, message: modeProblem })
})

it('cancels what a closed page has asked for, unless another one takes it up', async () => {
  const { id } = await begin('gemini')
  const [first, second] = [new AbortController(), new AbortController()]
  const turn = channels.answer({ ...silentPage(), gone: first.signal }, 'agents:sendPrompt', [{ sessionId: id, prompt: 'ask' }])
  await vi.waitFor(() => expect(payloads('agents:permissionRequest')).toHaveLength(1))
  // Only setTimeout is faked, and only after waitFor is done, so the wait after a page has gone
  // can be skipped while everything else runs as usual.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  first.abort()
  // The second page takes over within the time allowed and receives the open permission request
  // and what was told since 0, so it can show the turn as it stands.
  const found = await channels.answer({ ...silentPage(), gone: second.signal }, 'agents:takeUpSession', [{ sessionId: id, since: 0 }])
  expect(found).toMatchObject({ data: { permissionRequests: payloads('agents:permissionRequest'), told: [{ type: 'tool_call' }] } })
  // A minute passes without the request ending, which shows that the first page's departure no
  // longer counts.
  vi.advanceTimersByTime(60_000)
  expect(payloads('agents:permissionEnd')).toEqual([])
  second.abort()
  // Now no page takes the session up, and the same minute ends the turn as cancelled.
  vi.advanceTimersByTime(60_000)
  expect(await turn).toMatchObject({ data: { stopReason: 'cancelled' } })
})

it('ends an agent that does not stop, unless others work with it', async () => {
  const [first, second] = [await begin('gemini'), await begin('gemini')]
  const turns = [first, second].map(({ id }) => ask('agents:sendPrompt', { sessionId: id, prompt: 'work' }))
  // The agent ignores the cancellation, yet the prompt is answered as cancelled. The agent goes on
  // running because the second session still has a turn in it.
  await ask('agents:cancelGeneration', { sessionId: first.id })
  expect(await turns[0]).toEqual({ status: 200, data: { stopReason: 'cancelled' } })
  expect(payloads('agents:sessionEnded')).toEqual([])

  // The first turn still goes on in the agent, but nobody waits for it.
  await ask('agents:cancelGeneration', { sessionId: second.id })
  expect(await turns[1]).toEqual({ status: 200, data: { stopReason: 'cancelled' } })
  // With both turns cancelled nobody needs the agent any more, so it is ended after a while, and
  // its sessions are reported with it.
  await vi.waitFor(() => expect(payloads('agents:sessionEnded')).toContainEqual({ sessionId: second.id, reason: 'pool_eviction' }))
}, 15_000)

it('makes room for agents and sessions by ending those that wait longest', async () => {
  const start = async (model: string) => (await ask('agents:createSession', { agentId: 'gemini', model, conversationId: 'c' })).data!.id
  // Session ids join the model and a count: a1 is the first session of model a, f2 the second of
  // model f.
  const ended = () => payloads('agents:sessionEnded').map(({ sessionId }) => sessionId)
  // Each model runs in an agent process of its own.
  await start('a')
  // An open permission request keeps a1 busy, so its agent must not be chosen although it is the
  // oldest.
  const turn = ask('agents:sendPrompt', { sessionId: 'a1', prompt: 'ask' })
  for (const model of ['b', 'c', 'd', 'e', 'f'])
    await start(model)
  // With six models started, the agent of b has waited longest among the idle ones and makes room.
  expect(ended()).toContain('b1')
  expect(ended()).not.toContain('a1')
  await ask('agents:cancelGeneration', { sessionId: 'a1' })
  await turn

  // Model f already has f1, so these eight bring it to nine sessions. That is one too many: f1
  // ends and f2 stays.
  for (let count = 2; count <= 9; count++)
    await start('f')
  await vi.waitFor(() => expect(ended()).toContain('f1'))
  expect(ended()).not.toContain('f2')
  // Ending a session to make room does not lose it, since it can be loaded again by its id.
  expect(await ask('agents:loadSession', { agentId: 'gemini', model: 'f', sessionId: 'f1', conversationId: 'c' })).toMatchObject({ status: 200 })
})
