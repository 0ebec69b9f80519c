import type { EventChannel, RequestAnswer, RequestArgs, RequestChannel } from '#shared/channels/channels.ts'
import { mkdirSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { createAgentsArea } from '#main/agents/agentsArea.ts'
import { createChannelRegistry } from '#main/shell/channelRegistry.ts'
import { silentPage } from './silentPage.ts'

function silent() {}
const log = { error: silent, warn: silent, info: silent, verbose: silent, debug: silent, silly: silent, log: silent }
const events: { channel: EventChannel, payload: any }[] = []
const channels = createChannelRegistry()
const area = createAgentsArea({ userDataPath: join(homedir(), 'data'), log, notifyToWindow: (channel, payload) => events.push({ channel, payload }) })
const ask = async <C extends RequestChannel>(channel: C, ...args: RequestArgs<C>) => channels.answer(silentPage(), channel, args) as Promise<RequestAnswer<C>>
const payloads = (channel: EventChannel) => events.filter(event => event.channel === channel).map(({ payload }) => payload)

async function begin(agentId: 'gemini' | 'qwen') {
  const { status, data } = await ask('agents:createSession', { agentId, conversationId: 'a/../b' })
  expect(status).toBe(200)
  return data!
}

beforeAll(() => {
  const folder = join(homedir(), '.local/bin')
  mkdirSync(folder, { recursive: true })
  const install = (name: string, version: string, manner: string) =>
    writeFileSync(join(folder, name), `#!/bin/sh\n[ "$1" = --version ] && exec echo '${version}'\nexec '${process.execPath}' '${join(import.meta.dirname, '../world/agent.ts')}' '${manner}'\n`, { mode: 0o755 })
  install('gemini', 'v0.1.18', '')
  install('qwen', 'build 42', 'headstrong')
  area.register(channels)
})
beforeEach(() => void events.splice(0))
afterAll(() => area.stop!())

it('finds the agents that are installed', async () => {
  const { data } = await ask('agents:detect', {})
  expect(data!.find(({ id }) => id === 'gemini')).toEqual({ id: 'gemini', name: 'Gemini CLI', isInstalled: true, version: '0.1.18', warnings: [] })
  expect(data!.find(({ id }) => id === 'qwen')).toMatchObject({ isInstalled: true, warnings: [{ message: 'Version format not recognized. Agent may still work.' }] })
  expect(data!.find(({ id }) => id === 'opencode')).toMatchObject({ isInstalled: false })
})

it('lets an agent work in a mode that asks', async () => {
  const info = await begin('gemini')
  expect(info).toMatchObject({ workspacePath: join(homedir(), 'data/agents/sessions/gemini/a-b'), modeState: { currentModeId: 'default' } })
  const turn = ask('agents:sendPrompt', { sessionId: info.id, prompt: 'ask' })
  await vi.waitFor(() => expect(payloads('agents:permissionRequest')).toHaveLength(1))
  const [request] = payloads('agents:permissionRequest')
  expect(await ask('agents:sendPrompt', { sessionId: info.id, prompt: 'ask' })).toMatchObject({ status: 400 })
  expect(await ask('agents:respondToPermission', { ...request, optionId: 'yes' })).toMatchObject({ status: 200 })
  expect(await turn).toEqual({ status: 200, data: { stopReason: 'end_turn' } })
  expect(await ask('agents:respondToPermission', { ...request, optionId: 'yes' })).toMatchObject({ status: 400, message: 'Permission request not found or already resolved' })
})

it('gives no prompt to an agent that refuses to ask', async () => {
  const { id, modeProblem } = await begin('qwen')
  expect(modeProblem).toBe('Method not found')
  expect(await ask('agents:sendPrompt', { sessionId: id, prompt: 'greet' })).toEqual({ status: 400, message: modeProblem })
})

it('cancels what a closed page has asked for', async () => {
  const { id } = await begin('gemini')
  const gone = new AbortController()
  const turn = channels.answer({ ...silentPage(), gone: gone.signal }, 'agents:sendPrompt', [{ sessionId: id, prompt: 'ask' }])
  await vi.waitFor(() => expect(payloads('agents:permissionRequest')).toHaveLength(1))
  gone.abort()
  expect(await turn).toMatchObject({ data: { stopReason: 'cancelled' } })
})

it('ends an agent that does not stop, unless others work with it', async () => {
  const [first, second] = [await begin('gemini'), await begin('gemini')]
  const turns = [first, second].map(({ id }) => ask('agents:sendPrompt', { sessionId: id, prompt: 'work' }))
  await ask('agents:cancelGeneration', { sessionId: first.id })
  expect(await turns[0]).toEqual({ status: 200, data: { stopReason: 'cancelled' } })
  expect(payloads('agents:sessionEnded')).toEqual([])

  // The first turn still goes on in the agent, but nobody waits for it.
  await ask('agents:cancelGeneration', { sessionId: second.id })
  expect(await turns[1]).toEqual({ status: 200, data: { stopReason: 'cancelled' } })
  await vi.waitFor(() => expect(payloads('agents:sessionEnded')).toContainEqual({ sessionId: second.id, reason: 'pool_eviction' }))
}, 15_000)
