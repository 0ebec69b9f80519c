import { rmSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { install, installAgent, openAgents } from './agentsClient.ts'

const { ask, begin, events, payloads, stop } = openAgents()
const workspacePath = homedir()

beforeAll(() => {
  installAgent('gemini')
  // `npx` brings the adapters for Claude and Codex, if Node is new enough.
  install('node', `exec '${process.execPath}' "$@"`)
  installAgent('npx')
})
beforeEach(() => void events.splice(0))
afterAll(stop)

const listed = async () => (await ask('agents:listSessions', { agentId: 'claude' })).data!.sessions.map(({ sessionId }) => sessionId)
const said = () => payloads('agents:streamUpdate').filter(({ type }) => type === 'user_message')

it('goes on with an old session in a mode that asks, and tells its history only when asked to', async () => {
  const request = { agentId: 'gemini', sessionId: 'old', workspacePath } as const
  const [first, second] = await Promise.all([1, 2].map(() => ask('agents:loadSession', request)))
  expect(first).toMatchObject({ status: 200, data: { id: 'old', modeState: { currentModeId: 'default' } } })
  expect(second!.data!.createdAt).toBe(first!.data!.createdAt)
  expect(said()).toEqual([])
  expect(await ask('agents:loadSession', { ...request, modeId: 'yolo', replayRequestId: 'r' })).toMatchObject({ status: 200, data: { modeState: { currentModeId: 'yolo' } } })
  expect(said()).toMatchObject([{ sessionId: 'old', replayRequestId: 'r' }])

  // Chosen while another conversation was open; Gemini learns its model only when its program starts.
  for (const choice of [{ modeId: 'default' }, { modeId: 'yolo' }, { modeId: 'default', model: 'pro' }])
    expect(await ask('agents:loadSession', { ...request, ...choice })).toMatchObject({ data: { modeState: { currentModeId: choice.modeId } } })
  await ask('agents:sendPrompt', { sessionId: 'old', prompt: 'tellArguments' })
  expect(payloads('agents:streamUpdate').at(-2).content).toContain('--model pro')

  expect(await ask('agents:loadSession', { ...request, workspacePath: join(workspacePath, '..') })).toMatchObject({ status: 400 })
  expect(await ask('agents:loadSession', { ...request, sessionId: 'gone' })).toEqual({ status: 404, message: 'No such session' })
  expect(await ask('agents:loadSession', { ...request, sessionId: 'gone', workspacePath: '/no/such/folder' })).toMatchObject({ status: 400 })
})

it('goes on with an old session although the folder is gone that the program had made for it', async () => {
  const { id, workspacePath } = await begin('claude')
  await ask('agents:terminateSession', { sessionId: id })
  rmSync(workspacePath, { recursive: true })
  expect(await ask('agents:loadSession', { agentId: 'claude', sessionId: 'old', workspacePath })).toMatchObject({ status: 200, data: { workspacePath } })
})

it('tells what an agent offers, and gives the session for it to whoever comes next', async () => {
  expect(await ask('agents:readOffer', { agentId: 'claude', workspacePath })).toMatchObject({ data: { modeState: { currentModeId: 'default' }, availableCommands: [{ name: 'review' }] } })
  expect(await listed()).toEqual(['old'])
  const ids = await Promise.all([1, 2].map(async () => (await ask('agents:createSession', { agentId: 'claude', workspacePath })).data!.id))
  expect(ids.sort()).toEqual(['s1', 's2'])
  expect(await listed()).toEqual(['old', 's1', 's2'])
})

it('goes back to a checkpoint as often as one likes, and leaves nothing behind', async () => {
  const { id } = await begin('claude')
  const { checkpointId } = (await ask('agents:createCheckpoint', { sessionId: id })).data!
  const before = await listed()
  expect(before).toContain(id)
  expect(before).not.toContain(checkpointId)

  const restore = async (sessionId: string) => (await ask('agents:restoreCheckpoint', { agentId: 'claude', checkpointId, sessionId, workspacePath })).data!.id
  const first = await restore(id)
  await ask('agents:sendPrompt', { sessionId: first, prompt: 'greet' })
  expect(await listed()).toEqual([...before, first])
  const second = await restore(first)
  expect(await ask('agents:sendPrompt', { sessionId: first, prompt: 'greet' })).toMatchObject({ status: 404 })
  await ask('agents:sendPrompt', { sessionId: second, prompt: 'greet' })
  expect(await listed()).toEqual([...before, second])

  await ask('agents:terminateSession', { sessionId: second, isSplitDeleted: true })
  expect(await ask('agents:restoreCheckpoint', { agentId: 'claude', checkpointId, workspacePath })).toMatchObject({ status: 404 })
})

it('keeps the newest checkpoints of a session, and some of the older ones', async () => {
  const { id } = await begin('claude')
  const made: string[] = []
  for (let count = 0; count < 23; count++)
    made.push((await ask('agents:createCheckpoint', { sessionId: id })).data!.checkpointId)
  const isKept = async (checkpointId: string) => (await ask('agents:restoreCheckpoint', { agentId: 'claude', checkpointId, workspacePath })).status === 200
  await vi.waitFor(async () => expect(await isKept(made[12]!)).toBe(false))
  const kept = await Promise.all(made.map(isKept))
  expect(kept.flatMap((isKept, index) => isKept ? [index] : [])).toEqual([0, 10, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22])
})

it('asks before it renews the adapters of agents at work', async () => {
  const { id } = await begin('claude')
  expect((await ask('agents:updateAdapters', {})).data!.blockingSessionCount).toBeGreaterThan(0)
  expect(await ask('agents:updateAdapters', { terminateActiveSessions: true })).toMatchObject({ status: 200 })
  await vi.waitFor(() => expect(payloads('agents:sessionEnded')).toContainEqual({ sessionId: id, reason: 'pool_eviction' }))
}, 40_000)
