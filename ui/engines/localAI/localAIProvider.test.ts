/*
 * Tests how the provider of Local AI follows the engine, against a real test database and a fake
 * desktop process. The tests change the shared `info`, and a refresh of the service carries the
 * change into the store before the provider is checked. They cover the provider's creation and
 * move to another port, the memory settings sent with calls, and a locked workspace.
 */
import type { LanguageModelProvider } from '#ui/models/providers/languageModelProvider.ts'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { createLockRecord } from '#ui/data/lock/lockRecord.ts'
import { forgetWorkspaceLockState } from '#ui/data/lock/workspaceLockState.ts'
import { PASSPHRASE_META_KEY } from '#ui/data/settings/settingKeys.ts'
import { saveSettingValueByKey } from '#ui/data/settings/settingRows.ts'
import { fetchLanguageModelProviders, updateLanguageModelProviderById } from '#ui/models/records/languageModelProviders.ts'
import { findModelServer } from '../modelServers.ts'
import { ensureLocalProviderIfMissing } from './localAIProvider.ts'
import { useLocalAIServiceStore } from './localAIServiceStore.ts'

// Keeps one workspace open throughout, so guards against a switch of workspace let the writes
// pass.
vi.mock('#ui/data/workspaces/workspacesStore.ts', () => ({
  useWorkspacesStore: () => ({ activeWorkspace: { id: 'here' }, ensureLoaded: async () => {}, captureWorkspaceDbContext: () => ({ workspaceId: 'here' }), isWorkspaceDbContextCurrent: () => true }),
}))

/**
 * What the fake desktop process answers; tests change it in place.
 */
const info = { isInstalled: true, port: 11435, host: '0.0.0.0:11435', serviceStatus: 'running', modelsPath: '/models' }

beforeEach(async () => {
  // Undoes what a test has changed of these two fields.
  Object.assign(info, { isInstalled: true, port: 11435 })
  vi.stubGlobal('localStorage', { getItem: () => null })
  // Each answer is a fresh copy, so a later change to `info` reaches the store through a refresh
  // and not behind its back.
  const answer = async () => ({ status: 200, data: { ...info } })
  vi.stubGlobal('desktopApi', { get: answer, sendAndReceive: answer, on: () => {}, off: () => {} })
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
})
afterEach(() => vi.unstubAllGlobals())

const providers = async () => (await fetchLanguageModelProviders()).unwrap()
async function check() {
  await useLocalAIServiceStore().refresh()
  // Two calls at once, as may happen when several parts of the page ask; they must not create two
  // providers.
  await Promise.all([ensureLocalProviderIfMissing(), ensureLocalProviderIfMissing()])
}

it('the provider of Local AI comes with the engine, once, and follows it to another port as its user has named it', async () => {
  info.isInstalled = false
  await check()
  expect(await providers()).toEqual([])
  info.isInstalled = true
  await check()
  const [provider] = await providers()
  expect(provider).toMatchObject({ providerId: 'vornLocal', extras: { inferenceEndpoint: 'http://127.0.0.1:11435' } })
  // The name and the extra field stand for the user's changes, which must outlast the move to port
  // 12000 below.
  await updateLanguageModelProviderById(provider!.id, { name: 'Mine', extras: { ...provider!.extras, hide: true } })
  info.port = 12000
  await check()
  expect(await providers()).toMatchObject([{ name: 'Mine', extras: { inferenceEndpoint: 'http://127.0.0.1:12000', hide: true } }])
})

// Without settings the models stay for 10 minutes. A timeout of 0 has to count as a value and give
// "0m", not the default. A `keep_alive` among the advanced settings wins over the timeout: "1h"
// instead of "5m".
it.each([
  [undefined, { keep_alive: '10m' }],
  [{ keepAliveTimeout: 0, advancedConfigs: { temperature: 1 } }, { keep_alive: '0m', temperature: 1 }],
  [{ keepAliveTimeout: 5, advancedConfigs: { keep_alive: '1h' } }, { keep_alive: '1h' }],
])('calls of its models say with the settings %j how long they stay in memory', async (modelConfigs, expected) => {
  Object.assign(info, { modelConfigs })
  await useLocalAIServiceStore().refresh()
  expect((await findModelServer({ metadata: { providerId: 'vornLocal' } } as LanguageModelProvider))?.modelParams?.()).toEqual(expected)
})

it('a locked workspace, which cannot say where its provider leads, keeps it', async () => {
  // The lock is written to the database first and the remembered state dropped after it, so the
  // check meets a locked workspace. Though the engine is installed, no provider may be added.
  await saveSettingValueByKey(PASSPHRASE_META_KEY, JSON.stringify((await createLockRecord('secret', 1000)).meta))
  forgetWorkspaceLockState()
  await check()
  expect(await providers()).toEqual([])
})
