import type { StandIn } from '../world/standIn.ts'
import { homedir } from 'node:os'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { sendJson, startStandIn } from '../world/standIn.ts'
import { install, installAgent, openAgents } from './agentsClient.ts'

const { ask, payloads, stop } = openAgents()
const models: Record<string, string[] | undefined> = { 'coder': ['completion', 'tools'], 'talker': ['completion'], 'old': undefined, 'nomic-embed-text': ['tools'] }
let server: StandIn

beforeAll(async () => {
  // The user's terminal is set up for another service.
  vi.stubEnv('CLAUDE_CODE_USE_FOUNDRY', '1')
  install('node', `exec '${process.execPath}' "$@"`)
  installAgent('npx')
  server = await startStandIn(({ path, body }, response) => {
    if (path === '/api/tags')
      return sendJson(response, { models: Object.keys(models).map(name => ({ name })) })
    return path === '/api/show' ? sendJson(response, { capabilities: models[body.name] }) : sendJson(response, {}, 404)
  })
})
afterAll(async () => {
  vi.unstubAllEnvs()
  await stop()
  await server.stop()
})

it('lets Claude\'s program work with a model server of the user\'s', async () => {
  const localProvider = { id: 'hub:1', name: 'Cellar', endpointUrl: `${server.address}/v1/` }
  const { data: agents } = await ask('agents:detect', { localProviders: [localProvider, { id: 'hub:2', name: 'Attic', endpointUrl: 'http://127.0.0.1:9' }] })
  expect(agents!.slice(-2)).toMatchObject([
    { id: 'local:hub:1', name: 'Cellar', isInstalled: true, models: [{ id: 'coder' }, { id: 'old' }], localProvider: { apiStyle: 'ollama' } },
    { id: 'local:hub:2', isInstalled: false },
  ])

  const { data: session } = await ask('agents:createSession', { agentId: 'local:hub:1', workspacePath: homedir(), model: 'old', localProvider })
  expect(session).toMatchObject({ agentName: 'Cellar', configOptions: [{ id: 'model', currentValue: 'old', options: [{ value: 'coder' }, { value: 'old' }] }] })
  await ask('agents:sendPrompt', { sessionId: session!.id, prompt: 'tellModel' })
  expect(payloads('agents:streamUpdate').at(-2).content).toBe(`old at ${server.address}`)
  // Claude's program would go on with another model without a word.
  expect(await ask('agents:setSessionModel', { sessionId: session!.id, modelId: 'coder' })).toMatchObject({ status: 400 })
})
