/*
 * Tests how the signed-in services of the CLI proxy become language model providers in a
 * workspace. A local HTTP server plays the proxy's model list and a stubbed `desktopApi` plays the
 * desktop process; both read the shared `desktop` object, so a test changes the world by changing
 * that object. The workspace database comes from a test helper, and the sync code runs unmocked
 * against it. Most tests sync once, change something, sync again and compare the stored providers.
 */
import type { StandIn } from '#test/world/standIn.ts'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { ZIVU_CLI_PROXY_IPC_CHANNELS as CHANNELS } from '#shared/channels/cliProxy.ts'
import { DEFAULT_ZIVU_CLI_PROXY_CONFIG } from '#shared/engines/cliProxy.ts'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { sendJson, startStandIn } from '#test/world/standIn.ts'
import { createLockRecord } from '#ui/data/lock/lockRecord.ts'
import { forgetWorkspaceLockState } from '#ui/data/lock/workspaceLockState.ts'
import { repoFetchOneModelConfig } from '#ui/data/modelConfigs/modelConfigRepository.ts'
import { PASSPHRASE_META_KEY } from '#ui/data/settings/settingKeys.ts'
import { saveSettingValueByKey } from '#ui/data/settings/settingRows.ts'
import { saveLanguageModelConfig } from '#ui/models/records/languageModelConfigs.ts'
import { addLanguageModelProviders, fetchLanguageModelProviders } from '#ui/models/records/languageModelProviders.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useCLIProxyStore } from './cliProxyStore.ts'
import { startCLIProxy } from './startCLIProxy.ts'
import { syncCLIProxyProviders } from './syncCLIProxyProviders.ts'

// One workspace whose context is always current, so no sync here is given up because of a switch.
vi.mock('#ui/data/workspaces/workspacesStore.ts', () => ({
  useWorkspacesStore: () => ({ activeWorkspace: { id: 'here' }, ensureLoaded: async () => {}, captureWorkspaceDbContext: () => ({ workspaceId: 'here' }), isWorkspaceDbContextCurrent: () => true }),
}))
vi.mock('#ui/core/network/desktopFetch.ts', () => ({ getDesktopFetch: () => undefined }))

/**
 * For example, `account('claude', false)` is a service whose file `claude.json` exists but no
 * longer signs it in.
 */
const account = (providerKey: string, authenticated = true) => ({ name: providerKey, providerKey, authenticated, authFile: `${providerKey}.json` })

/** Stands for the desktop process. */
const desktop = {
  isRunning: true,
  apiKey: 'key',
  version: '7.2.0',
  accounts: [] as ReturnType<typeof account>[],
  /** The proxy's models, each with its maker. Without a list it fails. */
  models: undefined as Record<string, string> | undefined,
  listeners: new Map<string, (event: unknown, payload: unknown) => void>(),
  // Works only after the code under test has registered for the channel through `on`. The map
  // keeps one listener for each channel, the last one registered.
  tell: (channel: string, payload: unknown) => desktop.listeners.get(channel)!({}, payload),
}

let server: StandIn

beforeEach(async () => {
  // Tests change this shared object, so its state, key, accounts and models are set anew before
  // each one.
  Object.assign(desktop, { isRunning: true, apiKey: 'key', accounts: [account('claude'), account('openai')], models: { 'claude-opus-5-5': 'anthropic', 'gpt-6-luna': 'openai' } })
  server = await startStandIn((_, response) => {
    // A model map such as `{ 'gpt-6-luna': 'openai' }` becomes one entry with that id and
    // `owned_by`. An empty map is a successful empty list, while undefined gives status 500.
    const data = Object.entries(desktop.models ?? {}).map(([id, owned_by]) => ({ id, owned_by }))
    sendJson(response, { data }, desktop.models ? 200 : 500)
  })
  // Has to be in place before the refresh below, which reads the proxy's state through it. `get`
  // builds its answer at each call, so later changes to `desktop` show up.
  vi.stubGlobal('desktopApi', {
    get: async () => ({
      info: { isInstalled: true, isRunning: desktop.isRunning, endpoint: server.address, serviceVersion: desktop.version },
      authenticatedServices: desktop.accounts,
      configs: DEFAULT_ZIVU_CLI_PROXY_CONFIG,
      apiKey: desktop.apiKey,
    }),
    sendAndReceive: async () => ({}),
    on: (channel: string, listener: () => void) => desktop.listeners.set(channel, listener),
  })
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
  const proxy = useCLIProxyStore()
  // Without this the sync adds no providers, as the first test shows.
  proxy.mayAddProviders = true
  await proxy.refresh()
})
afterEach(async () => {
  vi.unstubAllGlobals()
  await server.stop()
})

/**
 * `unwrap` makes a failed read fail the test, instead of passing as an empty list.
 */
const providers = async () => (await fetchLanguageModelProviders()).unwrap()
const names = async () => (await providers()).map(({ name }) => name)

describe('the providers of coding services', () => {
  it('are one for each that is signed in, with the way to the proxy and its key', async () => {
    // With the permission off, two signed-in accounts must still leave the workspace without
    // providers.
    useCLIProxyStore().mayAddProviders = false
    await syncCLIProxyProviders()
    expect(await names()).toEqual([])
    useCLIProxyStore().mayAddProviders = true
    // Two syncs at once must not write the providers twice; the exact list below would then have
    // four entries.
    await Promise.all([syncCLIProxyProviders(), syncCLIProxyProviders()])
    expect(await providers()).toMatchObject([
      { name: 'Claude Code', providerId: 'zivuCliProxy-claude', credentials: { apiKey: 'key' }, extras: { inferenceEndpoint: server.address, zivuServiceName: 'claude' }, models: [{ id: 'claude-opus-5-5', label: 'Claude Opus 5.5' }] },
      { name: 'Codex', providerId: 'zivuCliProxy-openai' },
    ])
    expect(server.requests.every(({ headers }) => headers.authorization === 'Bearer key')).toBe(true)
  })

  // Each row gives the changes after a first sync and the names that must remain. Only a missing
  // account at a running proxy that has the same key and lists its models removes a provider.
  // Missing accounts alone prove nothing when the proxy is off, fails or has another key.
  it.each<[string, Partial<typeof desktop>, string[]]>([
    ['is off', { isRunning: false, accounts: [] }, ['Claude Code', 'Codex']],
    ['does not answer', { models: undefined, accounts: [] }, ['Claude Code', 'Codex']],
    ['lists nothing yet', { models: {} }, ['Claude Code', 'Codex']],
    ['finds a damaged file', { accounts: [account('claude', false), account('openai')] }, ['Claude Code', 'Codex']],
    ['has signed one out', { accounts: [account('openai')] }, ['Codex']],
    ['was removed and installed anew', { apiKey: 'another', accounts: [] }, ['Claude Code', 'Codex']],
  ])('are right when the proxy %s', async (_, changes, expected) => {
    await syncCLIProxyProviders()
    Object.assign(desktop, changes)
    // The store holds what it last read, so it must see the changes before the second sync.
    await useCLIProxyStore().refresh()
    await syncCLIProxyProviders()
    expect(await names()).toEqual(expected)
  })

  it('are the same for chats when somebody has signed out and in again', async () => {
    // Sorted, since a provider that comes back may stand at another place in the list.
    const ids = async () => (await providers()).map(({ id }) => id).sort()
    await syncCLIProxyProviders()
    const before = await ids()
    // First Claude is signed out, then both are signed in again. Chats refer to a provider by its
    // id, so the returning one must have its old id.
    for (const accounts of [[account('openai')], [account('claude'), account('openai')]]) {
      desktop.accounts = accounts
      await syncCLIProxyProviders()
    }
    // The count of 2 keeps two empty lists from passing as equal.
    expect([before.length, await ids()]).toEqual([2, before])
  })

  it('are not touched in a locked workspace, where nobody can read whose they are', async () => {
    await syncCLIProxyProviders()
    await saveSettingValueByKey(PASSPHRASE_META_KEY, JSON.stringify((await createLockRecord('secret', 1000)).meta))
    // The lock record was written straight to the settings, so a remembered state has to go before
    // the sync can notice it.
    forgetWorkspaceLockState()
    // With no accounts left, a sync that ignored the lock would have reason to remove providers.
    desktop.accounts = []
    await syncCLIProxyProviders()
    expect(await names()).toEqual(['Claude Code', 'Codex'])
  })

  it('become one again where there are two, which keeps what the user has set', async () => {
    // An entry under the older service name "codex", with an endpoint that is out of date. The
    // sync must move it to "openai" and the current address, but keep the name, `hide` and the
    // label "Moon".
    const older = { providerId: 'zivuCliProxy-codex', name: 'Mine', extras: { inferenceEndpoint: 'http://127.0.0.1:1', zivuServiceName: 'codex', hide: true }, models: [{ id: 'gpt-6-luna', label: 'Moon' }] }
    const [kept, copy] = (await addLanguageModelProviders([older, { ...older, name: 'Copy' }])).unwrap()
    // Saved for the copy only, so finding the logo under the kept provider below proves that
    // settings move over in the merge.
    await saveLanguageModelConfig({ providerId: copy!.id, modelId: 'gpt-6-luna', logo: 'moon.png' })
    await syncCLIProxyProviders()
    expect((await providers()).filter(({ providerId }) => providerId === 'zivuCliProxy-openai')).toMatchObject([{ id: kept!.id, name: 'Mine', extras: { inferenceEndpoint: server.address, hide: true }, models: older.models }])
    expect(await repoFetchOneModelConfig({ providerId: kept!.id, modelId: 'gpt-6-luna' })).toMatchObject({ logo: 'moon.png' })
  })
})

it('brings chats the models that come with an update', async () => {
  await startCLIProxy()
  // Polls until the registry knows the model, because the models arrive some time after the call
  // that brings them.
  const knows = (modelId: string) => vi.waitFor(() => expect(useLanguageModelsRegistryStore().findModelAndProvider({ modelId, providerId: 'zivuCliProxy-openai' }).model).toBeDefined())
  await knows('gpt-6-luna')
  // The version changes together with the list, as in an update; the spread keeps the earlier
  // models.
  Object.assign(desktop, { version: '7.3.0', models: { ...desktop.models, 'gpt-7-sol': 'openai' } })
  await useCLIProxyStore().refresh()
  await knows('gpt-7-sol')
})

it('shows the code of a sign-in until that one ends', () => {
  const proxy = useCLIProxyStore()
  // Registers the listeners that `desktop.tell` calls below.
  proxy.listen()
  const code = { serviceName: 'kimi', deviceCode: 'XY12-AB34', verificationUrl: null }
  desktop.tell(CHANNELS.ON_DEVICE_CODE, code)
  // The end of another service's sign-in must leave the code for "kimi" on show.
  desktop.tell(CHANNELS.ON_SIGN_IN_END, { service: 'claude', hasFailed: false })
  expect(proxy.deviceCode).toEqual(code)
  // A failed sign-in has ended too, so its code must go as well.
  desktop.tell(CHANNELS.ON_SIGN_IN_END, { service: 'kimi', hasFailed: true })
  expect(proxy.deviceCode).toBeUndefined()
})
