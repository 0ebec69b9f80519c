import type { StandIn } from '#test/world/standIn.ts'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { sendJson, startStandIn } from '#test/world/standIn.ts'
import { fetchLanguageModelProviders } from '../records/languageModelProviders.ts'
import { pairWithHalyx } from './halyxPairing.ts'

vi.mock('#ui/core/network/desktopFetch.ts', () => ({ getDesktopFetch: () => fetch }))

let server: StandIn
let status: number
/** The calls that reached the desktop's pairing service. */
let calls: string[]

beforeEach(async () => {
  await openTestWorkspaceDb()
  calls = []
  // Model `e` offers embeddings only, so the expected list `['m']` also proves that models are
  // filtered by endpoint family.
  server = await startStandIn((_, response) => sendJson(response, { data: [{ id: 'm', vorn_model: { endpointFamilies: ['openai.chat_completions'] } }, { id: 'e', vorn_model: { endpointFamilies: ['openai.embeddings'] } }] }, status))
  const grant = { token: 'secret-token', runtimeBaseUrl: server.address, scope: 'models' }
  const answer = (name: string, value?: unknown) => async () => {
    calls.push(name)
    return value
  }
  vi.stubGlobal('desktopApi', {
    sendAndReceive: async () => true,
    halyx: {
      createPairingRequest: answer('create', { sessionId: 's' }),
      finishPairing: answer('finish', grant),
      setAccessToken: answer('store'),
      revokeAccessToken: answer('revoke', { revoked: true, supported: true }),
      clearAccessToken: answer('clear'),
      cancelPairing: answer('cancel'),
    },
  })
})
afterEach(async () => {
  vi.unstubAllGlobals()
  await server.stop()
})

it.each([
  ['lists the server\'s chat models', 200, { modelDiscovery: 'available' }, ['m']],
  ['keeps the connection when they are refused, and says so', 403, { modelDiscovery: 'unavailable', status: 403 }, []],
  ['leaves nothing behind when the token is rejected', 401, undefined, undefined],
])('%s', async (_, answered, outcome, models) => {
  status = answered
  const pairing = pairWithHalyx({ workspaceId: 'w', workspaceName: 'W' })
  if (outcome)
    expect(await pairing).toMatchObject(outcome)
  else
    await expect(pairing).rejects.toThrow('API key')
  const stored = (await fetchLanguageModelProviders()).unwrap()
  // A 403 leaves one record without models, `[[]]`, whereas a 401 leaves no record at all, `[]`.
  expect(stored.map(record => record.models?.map(({ id }) => id))).toEqual(models ? [models] : [])
  expect(JSON.stringify(stored)).not.toContain('secret-token')
  // An empty array is truthy, so the 403 case expects no `revoke` or `clear`; only the 401 case,
  // with `undefined`, does.
  expect(calls).toEqual(['create', 'finish', 'store', ...models ? [] : ['revoke', 'clear']])
})

it('stops as soon as another workspace is open', async () => {
  status = 200
  // The workspace counts as changed once `create` is recorded. No grant exists by then, so
  // cancelling the request is the whole cleanup.
  await expect(pairWithHalyx({ workspaceId: 'w', workspaceName: 'W', isWorkspaceCurrent: () => !calls.includes('create') })).rejects.toThrow('The active workspace changed')
  expect(calls).toEqual(['create', 'cancel'])
  expect((await fetchLanguageModelProviders()).unwrap()).toEqual([])
})
