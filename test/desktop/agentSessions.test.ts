import type { AgentClient, AgentOptions } from '#main/agents/connectAgent.ts'
import type { ACPPermissionRequest, ACPStreamUpdate } from '#shared/agents/sessionEvents.ts'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it, vi } from 'vitest'
import { connectAgent } from '#main/agents/connectAgent.ts'
import { createProcessGuard } from '#main/shell/system/processGuard.ts'

const world = join(import.meta.dirname, '../world')
function silent() {}
const log = { error: silent, warn: silent, info: silent, verbose: silent, debug: silent, silly: silent, log: silent }
const guard = createProcessGuard()
const agents: AgentClient[] = []
const updates: ACPStreamUpdate[] = []
const questions: ACPPermissionRequest[] = []
const ended: string[] = []

async function connect(manner = '', options: Partial<AgentOptions> = {}): Promise<AgentClient> {
  updates.length = questions.length = ended.length = 0
  const agent = await connectAgent({
    command: process.execPath,
    args: [join(world, 'agent.ts'), manner],
    workspacePath: world,
    guard,
    log,
    onUpdate: update => updates.push(update),
    onPermission: request => questions.push(request),
    onPermissionEnd: ({ sessionId, requestId }) => ended.push(`${sessionId} ${requestId}`),
    ...options,
  })
  agents.push(agent)
  return agent
}

const texts = () => updates.filter(({ type }) => type !== 'available_commands' && type !== 'turn_end').map(update => update.type === 'agent_message' || update.type === 'user_message' ? update.content : update.type === 'tool_call' ? `${update.toolCall.toolName} ${update.toolCall.status}` : update.type)
const begin = async (agent: AgentClient) => (await agent.createSession({ workspacePath: world })).sessionId

afterAll(async () => {
  await Promise.all(agents.map(agent => agent.disconnect()))
  guard.stop()
})

it('understands an agent that prints between its messages and cuts them anywhere', async () => {
  const agent = await connect()
  const sessionId = await begin(agent)
  expect(await agent.prompt({ sessionId, text: 'greet' })).toEqual({ stopReason: 'end_turn' })
  expect(texts()).toEqual(['Grüße'])
  await expect(agent.prompt({ sessionId, text: 'sing' })).rejects.toMatchObject({ type: 'AGENT_ERROR', message: 'No such act' })
})

it('reads no file for an agent', async () => {
  const agent = await connect()
  await agent.prompt({ sessionId: await begin(agent), text: 'snoop' })
  expect(texts()).toEqual(['refused'])
})

it('asks the user for each session by itself', async () => {
  const agent = await connect()
  const [first, second] = [await begin(agent), await begin(agent)]
  const turns = [agent.prompt({ sessionId: first, text: 'ask' })]
  await vi.waitFor(() => expect(questions).toHaveLength(1))
  turns.push(agent.prompt({ sessionId: second, text: 'ask' }))
  await vi.waitFor(() => expect(questions).toHaveLength(2))
  expect(questions[0]).toMatchObject({ sessionId: first, requestId: '0', title: 'rm -rf node_modules' })

  expect(agent.respondToPermission({ sessionId: second, requestId: '0' }, 'yes')).toBe(false)
  agent.cancel(second)
  expect(agent.respondToPermission(questions[0]!, 'yes')).toBe(true)
  expect(agent.respondToPermission(questions[0]!, 'yes')).toBe(false)
  expect((await Promise.all(turns)).map(({ stopReason }) => stopReason)).toEqual(['end_turn', 'cancelled'])
  expect(ended).toEqual([`${second} 1`])
  expect(texts().sort()).toEqual(['cancelled', 'edit completed', 'edit executing', 'edit failed', 'edit pending', 'edit pending', 'yes'])

  await agent.prompt({ sessionId: first, text: 'askInVain' })
  expect(ended).toEqual([`${second} 1`, `${first} 2`])
})

it.each([['yes', 'default'], ['always', 'acceptEdits'], ['proceed_always', 'acceptEdits']])('has an agent in the mode that it was given by the answer "%s"', async (optionId, modeId) => {
  const agent = await connect()
  const sessionId = await begin(agent)
  await agent.setMode({ sessionId, modeId: 'default' })
  const turn = agent.prompt({ sessionId, text: 'ask' })
  await vi.waitFor(() => expect(questions).toHaveLength(1))
  agent.respondToPermission(questions[0]!, optionId)
  await turn
  await vi.waitFor(() => expect(agent.session(sessionId)!.currentModeId).toBe(modeId))
})

it('fails a prompt with the change that it waits for, and no later one', async () => {
  const agent = await connect()
  const sessionId = await begin(agent)
  const change = agent.setConfigOption({ sessionId, configId: 'model', value: 'm' })
  const results = await Promise.allSettled([change, agent.prompt({ sessionId, text: 'greet' })])
  expect(results.map(({ status }) => status)).toEqual(['rejected', 'rejected'])
  expect(await agent.prompt({ sessionId, text: 'greet' })).toEqual({ stopReason: 'end_turn' })
})

it.each([
  ['claude', {}, 'Claude could not send this request because your account has no credits.'],
  ['claude', { ANTHROPIC_BASE_URL: 'http://127.0.0.1' }, undefined],
])('hears that an account is empty (%s, %o)', async (manner, env, message) => {
  const agent = await connect(manner, { env })
  const turn = agent.prompt({ sessionId: await begin(agent), text: 'spend' })
  expect(await turn.then(() => undefined, error => error.message)).toBe(message)
})

it('refuses what an old session asks again', async () => {
  const agent = await connect()
  await agent.loadSession({ sessionId: 'old', workspacePath: world, replayRequestId: 'r' })
  expect(questions).toEqual([])
  expect(texts()).toEqual(['old pending', 'no', 'old failed'])
  expect(updates.every(({ sessionId, replayRequestId }) => sessionId === 'old' && replayRequestId === 'r')).toBe(true)
})

it('begins without tool servers when the agent takes them in no form', async () => {
  const agent = await connect('without-servers')
  const mcpServers = [{ name: 'memory', command: 'node', args: [], env: { KEY: 'a' } }]
  expect(await agent.createSession({ workspacePath: world, mcpServers })).toMatchObject({ sessionId: 's1' })
})

it('ends a session that has begun too late for its chat', async () => {
  const agent = await connect('', { answerLimitMs: 1000, startLimitMs: 60_000 })
  const folder = mkdtempSync(join(tmpdir(), 'slow-'))
  const hook = join(folder, 'hook-runs')
  writeFileSync(hook, '')
  await expect(agent.createSession({ workspacePath: folder })).rejects.toMatchObject({ type: 'TIMEOUT' })
  rmSync(hook)
  await vi.waitFor(() => expect(updates).toMatchObject([{ sessionId: 's1' }]), 10_000)
  await expect.poll(async () => (await agent.listSessions({})).sessions.map(({ sessionId }) => sessionId)).toEqual(['old'])
  rmSync(folder, { recursive: true })
})

it.each([
  ['is missing', '', { command: 'no-such-agent' }, 'The command "no-such-agent" was not found'],
  ['has no folder', '', { workspacePath: '/no/such/folder' }, 'The folder "/no/such/folder" does not exist'],
  ['does not know the protocol', 'broken', {}, 'Agent process exited with code 2: Unknown option: --acp'],
  ['never answers', 'silent', { answerLimitMs: 1000 }, 'Agent failed to respond during initialization. Check if the agent is properly installed and authenticated.\n\nWelcome!'],
])('says when an agent %s', async (_, manner, options, message) => {
  await expect(connect(manner, options)).rejects.toThrow(message)
})

it('lets no agent work in a folder that was renamed since', async () => {
  const workspacePath = mkdtempSync(join(tmpdir(), 'project-'))
  const agent = await connect()
  const { sessionId } = await agent.createSession({ workspacePath })
  rmSync(workspacePath, { recursive: true })
  await expect(agent.prompt({ sessionId, text: 'greet' })).rejects.toThrow(`The folder "${workspacePath}" does not exist`)
})

it('says when an agent dies in its turn', async () => {
  const agent = await connect()
  const sessionId = await begin(agent)
  const failure = { type: 'CONNECTION_FAILED', message: 'Agent process exited with code 3: Out of ideas' }
  await expect(agent.prompt({ sessionId, text: 'die' })).rejects.toMatchObject(failure)
  await expect(agent.prompt({ sessionId, text: 'greet' })).rejects.toMatchObject(failure)
})

function isAlive(pid: number) {
  try {
    return process.kill(pid, 0)
  }
  catch {
    return false
  }
}

it.skipIf(process.platform === 'win32')('leaves neither agent nor commands behind when the program is killed', async () => {
  const program = spawn(process.execPath, [join(world, 'agentProgram.ts')], { stdio: ['ignore', 'pipe', 'inherit'] })
  const [output] = await once(program.stdout, 'data')
  const pids = String(output).trim().split(' ').map(Number)
  expect(pids.map(isAlive)).toEqual([true, true])
  program.kill('SIGKILL')
  await vi.waitFor(() => expect(pids.map(isAlive)).toEqual([false, false]), 6000)
}, 15_000)
