/*
 * Tests sessions of agents from the page's request down to real child processes. Small shell
 * scripts below the home folder stand in for the agents, npx and node, and start one test agent in
 * different manners. Most tests open an area with a data folder of its own, send requests through
 * the channel registry and read the events meant for the window; two tests use the pool and the
 * connection directly. The scripts stay installed from one test to the next, so their order
 * matters where a test replaces one.
 */
import type { ACPAgentId } from '#shared/agents/agentIds.ts'
import type { ACPPermissionRequest } from '#shared/agents/sessionEvents.ts'
import type { EventChannel, RequestAnswer, RequestArgs, RequestChannel } from '#shared/channels/channels.ts'
import type { AgentClient } from './connectAgent.ts'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { setImmediate as nextTurn, setTimeout as wait } from 'node:timers/promises'
import { afterEach, beforeAll, expect, it, vi } from 'vitest'
import { createChannelRegistry } from '#main/shell/channelRegistry.ts'
import { createProcessGuard } from '#main/shell/system/processGuard.ts'
import { ACPError } from './acpError.ts'
import { createAgentPool } from './agentPool.ts'
import { createAgentsArea } from './agentsArea.ts'
import { connectAgent } from './connectAgent.ts'

const project = join(homedir(), 'project')
const agentProgram = join(import.meta.dirname, '../../test/world/agent.ts')
/**
 * The login profiles written below put this folder first in the search path.
 */
const programs = join(homedir(), '.local/bin')
function silent() {}
const log = { error: silent, warn: silent, info: silent, verbose: silent, debug: silent, silly: silent, log: silent }
/**
 * Replaced by `open` or by a test that connects by itself. It keeps its value until then, so a
 * test that opens nothing stops the former area once more, and stopping twice must do no harm.
 */
let stop = async () => {}

/**
 * Installing a name again changes the program for later starts, which is how tests alter an
 * agent's behaviour midway.
 */
const install = (name: string, script: string) => writeFileSync(join(programs, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
/**
 * `exec` puts the agent in the shell's place, so a signal to the started process reaches the
 * agent. The manner comes before the arguments that the program itself passes.
 */
const installAgent = (name: string, manner = '') => install(name, `exec '${process.execPath}' '${agentProgram}' '${manner}' "$@"`)

/** Opens the area with these sessions as the program's own, and with a new folder, into which no earlier area can still write. */
function open(ownSessions = '{}') {
  const userDataPath = mkdtempSync(join(homedir(), 'data-'))
  const listPath = join(userDataPath, 'agents/own-sessions.json')
  // Only the data folder exists so far, and the list must be written before the area is created.
  mkdirSync(dirname(listPath))
  writeFileSync(listPath, ownSessions)
  const events: { channel: EventChannel, payload: any }[] = []
  const channels = createChannelRegistry()
  const area = createAgentsArea({ userDataPath, log, notifyToWindow: (channel, payload) => events.push({ channel, payload }) })
  area.register(channels)
  stop = area.stop!
  // A page that takes whatever it is sent without delay and, as its signal is never aborted, never
  // goes away.
  const page = { send: silent, drained: async () => {}, gone: new AbortController().signal }
  const ask = async <C extends RequestChannel>(channel: C, ...args: RequestArgs<C>) => channels.answer(page, channel, args) as Promise<RequestAnswer<C>>
  return {
    area,
    readOwnSessions: () => readFileSync(listPath, 'utf8'),
    ask,
    // Filters the events anew at each call, so it can be polled while they still come in.
    payloads: (channel: EventChannel) => events.filter(event => event.channel === channel).map(({ payload }) => payload),
    async begin(agentId: ACPAgentId) {
      // A failed start shows up here and not as a puzzling error further down in the test.
      const answer = await ask('agents:createSession', { agentId, workspacePath: project })
      expect(answer).toMatchObject({ status: 200 })
      return answer.data!
    },
  }
}

beforeAll(() => {
  for (const path of [project, programs])
    mkdirSync(path, { recursive: true })
  // Login shells differ in what they read: sh takes `.profile`, zsh takes `.zprofile`. Coming
  // first in PATH, the test programs win over agents that are really installed.
  for (const profile of ['.profile', '.zprofile'])
    writeFileSync(join(homedir(), profile), `PATH='${programs}':"$PATH"\n`)
  installAgent('gemini')
  installAgent('qwen')
  // In this manner the agent does not get through its start, which the tests on stopped starts
  // need.
  installAgent('opencode', 'silent')
  // The check before npx asks `node --version`, so it gets the Node that runs these tests.
  install('node', `exec '${process.execPath}' "$@"`)
})
afterEach(() => stop())

it('takes prompts although its own list is damaged', async () => {
  // A lone brace is no valid JSON.
  const { ask, begin } = open('{')
  const { id } = await begin('gemini')
  expect(await ask('agents:sendPrompt', { sessionId: id, prompt: 'greet' })).toMatchObject({ status: 200 })
})

it('sends no prompt that was cancelled before', async () => {
  const { ask, begin, payloads } = open()
  const { id } = await begin('gemini')
  // Not awaited, so that the cancellation can overtake the prompt.
  const turn = ask('agents:sendPrompt', { sessionId: id, prompt: 'greet' })
  // The program still reads the agent's list of sessions, and has not sent the prompt.
  await nextTurn()
  await ask('agents:cancelGeneration', { sessionId: id })
  // A cancelled prompt is a regular answer with its own stop reason, not an error.
  expect(await turn).toEqual({ status: 200, data: { stopReason: 'cancelled' } })
  expect(await ask('agents:sendPrompt', { sessionId: id, prompt: 'greet' })).toEqual({ status: 200, data: { stopReason: 'end_turn' } })
  // Two prompts but one message: the first never reached the agent.
  expect(payloads('agents:streamUpdate').filter(({ type }) => type === 'agent_message')).toHaveLength(1)
})

it('starts an agent anew that does not answer, though a session of it is open', async () => {
  const pool = createAgentPool({ onSessionEnd() {} })
  const isResponsive = vi.fn(async () => false)
  // `ended` never settles, so the pool can lose this agent only by ending it, not because its
  // process exited.
  const start = vi.fn(async () => ({ ended: new Promise(() => {}), disconnect: async () => {}, isResponsive }) as unknown as AgentClient)
  const agent = pool.get('gemini', start)
  agent.sessionIds.add('s1')
  // Only an error of type TIMEOUT makes the pool doubt an agent.
  const fail = () => Promise.reject(new ACPError('TIMEOUT', 'Failed to create session'))
  const ask = () => pool.run(agent, fail)
  // Another request is at work, so the agent may only be slow.
  const work = Promise.withResolvers<void>()
  // This task and the failing one make two, so the pool does not even ask whether the agent
  // responds.
  const turn = pool.run(agent, () => work.promise)
  await expect(ask()).rejects.toThrow('Failed')
  expect(pool.get('gemini', start)).toBe(agent)
  work.resolve()
  await turn
  // Only the folder of that session is slow.
  isResponsive.mockResolvedValueOnce(true)
  await expect(ask()).rejects.toThrow('Failed')
  expect(pool.get('gemini', start)).toBe(agent)
  // A prompt is sent before it is clear whether the agent answers.
  const answer = Promise.withResolvers<boolean>()
  // Holds the pool between its two checks that nothing else has been done, so the prompt below
  // starts in the gap.
  isResponsive.mockReturnValueOnce(answer.promise)
  const asked = ask()
  // The second call, as the case with two tasks made none and the slow folder made one.
  await vi.waitFor(() => expect(isResponsive).toHaveBeenCalledTimes(2))
  const prompt = pool.run(agent, () => wait(50))
  answer.resolve(false)
  await expect(asked).rejects.toThrow('Failed')
  await prompt
  // The answer was "not responsive", yet the prompt had raised the tasks to two, so the second
  // check kept the agent.
  expect(pool.get('gemini', start)).toBe(agent)
  // The user has stopped a prompt and sent the next one, and the agent answers neither.
  const next = pool.run(agent, () => wait(50).then(fail))
  // Lets the next prompt begin first, so the request below fails while that prompt is still
  // waiting.
  await wait(10)
  await expect(ask()).rejects.toThrow('Failed')
  expect(pool.get('gemini', start)).toBe(agent)
  await expect(next).rejects.toThrow('Failed')
  // When the last task timed out it was alone, and the timeout before it had not renewed `usedAt`.
  // So the agent was ended, and `get` starts another.
  expect(pool.get('gemini', start)).not.toBe(agent)
})

it('leaves a turn alone when an earlier one ends late', async () => {
  const guard = createProcessGuard()
  const questions: ACPPermissionRequest[] = []
  const onUpdate = vi.fn()
  // Connects without area or pool, because the test needs two overlapping turns in one session.
  const agent = await connectAgent({ command: process.execPath, args: [agentProgram, ''], workspacePath: project, guard, log, onUpdate, onPermission: question => questions.push(question), onPermissionEnd() {} })
  stop = async () => {
    await agent.disconnect()
    guard.stop()
  }
  const { sessionId } = await agent.createSession({ workspacePath: project })
  const early = agent.prompt({ sessionId, text: 'race' })
  // The first turn must be under way before the second prompt is sent.
  await vi.waitFor(() => expect(JSON.stringify(onUpdate.mock.calls)).toContain('agent_message'))
  const late = agent.prompt({ sessionId, text: 'ask' })
  await vi.waitFor(() => expect(questions).toHaveLength(1))
  // The first turn ends while the second still waits for its answer.
  await early
  // True shows that the question is still open: the end of the first turn must not have withdrawn
  // it.
  expect(agent.respondToPermission(questions[0]!, 'yes')).toBe(true)
  expect(await late).toEqual({ stopReason: 'end_turn' })
})

it('asks what an agent wants to do by itself, until the next prompt', async () => {
  const { ask, begin, payloads } = open()
  const { id } = await begin('gemini')
  await ask('agents:sendPrompt', { sessionId: id, prompt: 'askLater' })
  // Neither the end of the turn nor this cancellation may withdraw what the agent asks by itself.
  await ask('agents:cancelGeneration', { sessionId: id })
  await vi.waitFor(() => expect(payloads('agents:permissionRequest')).toHaveLength(1))
  expect(payloads('agents:permissionEnd')).toEqual([])
  // A page that was reloaded is told of the question that is still open.
  expect(await ask('agents:takeUpSession', { sessionId: id })).toMatchObject({ data: { permissionRequests: payloads('agents:permissionRequest') } })
  // The next prompt withdraws the old question, which the page must hear of.
  await ask('agents:sendPrompt', { sessionId: id, prompt: 'greet' })
  expect(payloads('agents:permissionEnd')).toHaveLength(1)
})

it('closes no session in which an agent works, nor the one that has just begun', async () => {
  const { ask, begin, payloads } = open()
  // Eight sessions wait for a permission that nobody gives. The ninth, begun after the loop, is
  // the one that would cost an idle session its place, as the next test shows.
  for (let count = 1; count <= 8; count++) {
    const { id } = await begin('gemini')
    void ask('agents:sendPrompt', { sessionId: id, prompt: 'ask' })
  }
  await begin('gemini')
  expect(payloads('agents:sessionEnded')).toEqual([])
})

it('closes a session last in which a command may still run', async () => {
  const { ask, begin, payloads } = open()
  const { id } = await begin('gemini')
  await ask('agents:sendPrompt', { sessionId: id, prompt: 'leaveServer' })
  const { id: second } = await begin('gemini')
  // With the two above these make nine sessions, one too many. By age the first would go, but its
  // command may still run, so the second is closed.
  for (let count = 1; count <= 7; count++)
    await begin('gemini')
  await expect.poll(() => payloads('agents:sessionEnded')).toEqual([{ sessionId: second, reason: 'pool_eviction' }])
})

it.each([
  ['goes on in an agent that knows it', 'greet', 'http://proxy.test:3128'],
  ['stays where a command may still run', 'leaveServer', 'none'],
])('when a chat is opened again after a proxy has come, it %s', async (_, act, known) => {
  // The tests themselves may run behind a proxy.
  vi.stubEnv('https_proxy', undefined)
  const { ask, begin, payloads } = open()
  const load = () => ask('agents:loadSession', { agentId: 'gemini', sessionId: 'old', workspacePath: project })
  await load()
  await ask('agents:sendPrompt', { sessionId: 'old', prompt: act })
  // From here on a newly started agent gets the proxy, while the running one keeps the environment
  // it was started with.
  vi.stubEnv('https_proxy', 'http://proxy.test:3128')
  const { id } = await begin('gemini')
  // Loading the same session again moves it to the agent with the proxy, unless the first prompt
  // left a command running. Then it stays, and the old agent tells "none".
  await load()
  for (const sessionId of [id, 'old'])
    await ask('agents:sendPrompt', { sessionId, prompt: 'tellProxy' })
  vi.unstubAllEnvs()
  // Earlier prompts may have brought messages, too. The last two are the answers about the proxy,
  // in the order in which they were asked for.
  const told = payloads('agents:streamUpdate').filter(({ type }) => type === 'agent_message').slice(-2)
  expect(told.map(({ sessionId, content }) => [sessionId, content])).toEqual([[id, 'http://proxy.test:3128'], ['old', known]])
})

it('ends the agents that do nothing before a workspace is moved, since they hold their folder', async () => {
  const { area, ask, begin, payloads } = open()
  await begin('qwen')
  const { id } = await begin('gemini')
  void ask('agents:sendPrompt', { sessionId: id, prompt: 'ask' })
  // Waits until the agent is surely at work. Before that it could still pass for idle.
  await vi.waitFor(() => expect(payloads('agents:permissionRequest')).toHaveLength(1))
  await area.releaseWorkspace!('default')
  // The match also demands the length, so exactly one session ended, that of the idle agent.
  expect(payloads('agents:sessionEnded')).toMatchObject([{ reason: 'pool_eviction' }])
  // The question of the working agent is still open.
  expect(payloads('agents:permissionEnd')).toEqual([])
})

it('goes on with a session at the agent that is asked for', async () => {
  const { ask } = open()
  // Both agents get the same session id, so the second request must not be answered with the
  // session already open at the first.
  for (const agentId of ['gemini', 'qwen'] as const)
    expect(await ask('agents:loadSession', { agentId, sessionId: 'old', workspacePath: project })).toMatchObject({ data: { agentId } })
})

it('ends the session of a deleted chat also when its checkpoints cannot be deleted', async () => {
  install('npx', 'exit 1')
  // The list ties a checkpoint to `s1`, the id that the test agent gives its first session. The
  // check below makes sure of that id.
  const { ask, begin } = open('{ "c": { "kind": "checkpoint", "of": "s1" } }')
  const { id } = await begin('gemini')
  expect(id).toBe('s1')
  expect(await ask('agents:terminateSession', { sessionId: id, isSplitDeleted: true })).toMatchObject({ status: 400 })
  // Deleting failed with 400, yet the session is no longer known.
  expect(await ask('agents:sendPrompt', { sessionId: id, prompt: 'greet' })).toMatchObject({ status: 404 })
})

it('fetches no adapter from within the user\'s folder', async () => {
  // Notes the folder in which npx was started. Within a project npx would heed that project's
  // `.npmrc` and its installed packages.
  install('npx', `pwd > '${homedir()}/place'\nexec '${process.execPath}' '${agentProgram}' ''`)
  const { ask } = open()
  // The session still belongs to the project, although the adapter was started elsewhere.
  expect(await ask('agents:createSession', { agentId: 'claude', workspacePath: project })).toMatchObject({ status: 200, data: { workspacePath: project } })
  expect(readFileSync(join(homedir(), 'place'), 'utf8')).toContain('acp-adapters')
})

it('fetches an adapter anew that npm has left damaged', async () => {
  // Fails only for the first way to name the package. After one failure the name comes without a
  // tag, passes the `case` and starts the agent.
  install('npx', `case "$1" in *@latest) echo 'npm error code ENOTEMPTY' >&2; exit 217;; esac\nexec '${process.execPath}' '${agentProgram}' ''`)
  await open().begin('claude')
})

it('takes Codex\' model with its level, as older chats remember them', async () => {
  install('npx', `exec '${process.execPath}' '${agentProgram}' with-settings`)
  const { ask } = open()
  const { data } = await ask('agents:createSession', { agentId: 'codex', workspacePath: project, model: 'large[high]' })
  // "large[high]" is split into the two settings of the agent, the model first and then its level.
  expect(data!.configOptions.map(({ currentValue }) => currentValue)).toEqual(['large', 'high'])
})

it('acts in no other mode than the chosen one without asking', async () => {
  installAgent('qwen', 'careless')
  const { ask } = open()
  // Unlike the helper of the same name this one asks for a mode. Gemini's session begins in
  // "default", while qwen's answer must carry a problem to tell.
  const begin = (agentId: ACPAgentId) => ask('agents:createSession', { agentId, workspacePath: project, modeId: 'review' })
  expect((await begin('gemini')).data).toMatchObject({ modeState: { currentModeId: 'default' } })
  expect((await begin('qwen')).data!.modeProblem).toContain('\'review\' is not supported')
})

it('tells which model an agent takes in place of the chosen one', async () => {
  install('npx', `exec '${process.execPath}' '${agentProgram}' with-settings`)
  const { ask, begin } = open()
  const { id } = await begin('codex')
  const refused = await ask('agents:setSessionModel', { sessionId: id, modelId: 'dear' })
  // Even the refusal brings the current settings, so the page can show "cheap" in place of the
  // "dear" it asked for.
  expect(refused).toMatchObject({ status: 400, data: { configOptions: [{ id: 'model', currentValue: 'cheap' }, {}] } })
})

it('lets a stopped prompt\'s successor begin anew when the agent does not start, unless others wait for it', async () => {
  const { ask } = open()
  const begin = (startId: string, agentId: ACPAgentId = 'opencode') => ask('agents:createSession', { agentId, workspacePath: project, startId })
  // This request starts the agent, and both new sessions wait for the same start.
  void ask('agents:readOffer', { agentId: 'opencode', workspacePath: project })
  const [first, second] = [begin('first'), begin('second')]
  // Time for both requests to join the start that is already under way.
  await wait(500)
  await ask('agents:stopStart', { startId: 'first' })
  // The race yields nothing when the wait wins, so the second session still waits: stopping the
  // first has not ended the shared start.
  expect(await Promise.race([second, wait(300)])).toBeUndefined()
  // Put in place before the last stop, so that the next start finds an agent that works.
  installAgent('opencode')
  await ask('agents:stopStart', { startId: 'second' })
  expect(await Promise.all([first, second])).toMatchObject([{ status: 499 }, { status: 499 }])
  expect(await begin('third')).toMatchObject({ status: 200 })
  // Later tests need the agent that does not start.
  installAgent('opencode', 'silent')
})

it('ends a start that was stopped, also when a proxy has come meanwhile', async () => {
  vi.stubEnv('https_proxy', undefined)
  const { ask } = open()
  const loaded = ask('agents:loadSession', { agentId: 'opencode', sessionId: 'old', workspacePath: project, startId: 'load' })
  await wait(300)
  // The settings change while the agent starts. Stopping must still reach the start that was begun
  // under the former ones.
  vi.stubEnv('https_proxy', 'http://proxy.test:3128')
  await ask('agents:stopStart', { startId: 'load' })
  expect(await loaded).toMatchObject({ status: 499 })
  vi.unstubAllEnvs()
})

it('ends no start for which an adapter may still be fetched', async () => {
  const starts = join(homedir(), 'starts')
  // Adds a line for each start and then sleeps, as a long download would keep npx busy.
  install('npx', `echo 1 >> '${starts}'\nsleep 1\nexec '${process.execPath}' '${agentProgram}' ''`)
  const { ask } = open()
  const opened = ask('agents:createSession', { agentId: 'claude', workspacePath: project, startId: 'first' })
  await wait(300)
  // Falls into the sleep. The request ends with 499, but the process behind it goes on.
  await ask('agents:stopStart', { startId: 'first' })
  expect(await opened).toMatchObject({ status: 499 })
  expect(await ask('agents:createSession', { agentId: 'claude', workspacePath: project })).toMatchObject({ status: 200 })
  // One line for two requests: the second session took over the start that the first had begun.
  expect(readFileSync(starts, 'utf8')).toBe('1\n')
})

it.each(['alone', 'beside another session'])('lets a stopped prompt\'s successor begin when a session does not: %s', async (place) => {
  const { ask, begin, payloads, readOwnSessions } = open()
  if (place !== 'alone')
    await begin('qwen')
  const request = { agentId: 'qwen', workspacePath: join(homedir(), 'held-up') } as const
  // As long as this file exists, sessions in this folder do not begin. Deleting it below lets
  // them.
  const hook = join(request.workspacePath, 'hook-runs')
  mkdirSync(request.workspacePath, { recursive: true })
  writeFileSync(hook, '')
  const offer = ask('agents:readOffer', request)
  await wait(300)
  const opened = ask('agents:createSession', { ...request, startId: 'first' })
  await wait(300)
  await ask('agents:stopStart', { startId: 'first' })
  expect(await opened).toMatchObject({ status: 499 })
  rmSync(hook)
  expect(await ask('agents:createSession', request)).toMatchObject({ status: 200 })
  // The stopped session had never begun for the page, so the page hears of no end.
  expect(payloads('agents:sessionEnded')).toEqual([])
  // Alone, the agent had no session and was ended together with the offer that waited for it. With
  // another session open the pool spares the agent, and the offer arrives once the file is gone.
  expect(await offer).toMatchObject({ status: place === 'alone' ? 499 : 200 })
  // A session that nobody waits for any more ends later, and is noted as unused, so that it is not listed as the user's.
  await expect.poll(() => readOwnSessions().includes('unused')).toBe(place !== 'alone')
})

it('does not wait at its end for an agent that does not start', async () => {
  const { ask } = open()
  void ask('agents:createSession', { agentId: 'opencode', workspacePath: project })
  // Lets the start get under way, so that stopping meets an agent in the midst of it.
  await wait(1000)
  const start = performance.now()
  // Called here to measure it; `afterEach` calls it once more.
  await stop()
  expect(performance.now() - start).toBeLessThan(20_000)
})
