/*
 * Runs the registry's store against a test database and small HTTP servers, so that records, model
 * lists and calls take their real path. Most tests add records first, let the store load and build
 * them, and then compare what the store finds with what the database holds. Switches of workspace
 * are played by raising a shared number, and a team's service by answers put into a room. Several
 * tests hold an answer back until they have changed something, to fix the order of events that
 * would otherwise depend on timing.
 */
import type { StandIn } from '#test/world/standIn.ts'
import type { LocalEngines } from '../discovery/localEngines.ts'
import type { ProviderRecord } from '../records/providerRecord.ts'
import type { TeamProviders } from './teamProviders.ts'
import { promiseTimeout, useEventBus } from '@vueuse/core'
import { createPinia, setActivePinia } from 'pinia'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { watchEffect } from 'vue'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { startOpenAICompatible } from '#test/world/openaiCompatible.ts'
import { sendJson, startStandIn } from '#test/world/standIn.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { Result } from '#ui/core/result.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { useEnvironmentsStore } from '#ui/data/environments/environmentsStore.ts'
import { createLockRecord } from '#ui/data/lock/lockRecord.ts'
import { forgetWorkspaceLockState, rememberWorkspaceKey } from '#ui/data/lock/workspaceLockState.ts'
import { PASSPHRASE_META_KEY } from '#ui/data/settings/settingKeys.ts'
import { saveSettingValueByKey } from '#ui/data/settings/settingRows.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { HALYX_VENDOR_ID } from '../modelConstants.ts'
import { generateTextOnce } from '../oneShot/generateTextOnce.ts'
import { addLanguageModelProviders, fetchLanguageModelProviders } from '../records/languageModelProviders.ts'
import { isRefreshable } from './changedModels.ts'
import { isLocalHost, isOwnEngine } from './isLocalHost.ts'
import { useLanguageModelsRegistryStore } from './languageModelsRegistryStore.ts'

/** The open workspace; a test changes its number to switch. */
const workspace = vi.hoisted(() => ({ epoch: 1 }))
// The mock is moved above the imports, which is why the number it reads comes from vi.hoisted. It
// is read at each call, so raising it takes effect at once.
vi.mock('#ui/data/workspaces/workspacesStore.ts', () => ({
  useWorkspacesStore: () => ({
    activeWorkspace: { id: 'here' },
    ensureLoaded: async () => {},
    captureWorkspaceDbContext: () => ({ workspaceId: 'here', workspaceEpoch: workspace.epoch }),
    // A context captured at number 1 is no longer current once the number is 2, though the
    // workspace id stays "here".
    isWorkspaceDbContextCurrent: (context: { workspaceEpoch: number }) => context.workspaceEpoch === workspace.epoch,
  }),
}))

/**
 * One server serves the whole file, so its list of requests grows from test to test; a test that
 * counts them has to compare with an earlier count.
 */
let server: StandIn
beforeAll(async () => {
  server = await startOpenAICompatible()
})
beforeEach(async () => {
  await openTestWorkspaceDb()
  // A new pinia gives the test stores without any state from the test before.
  setActivePinia(createPinia())
})
/**
 * Does nothing until a test joins a team, so that the clean-up can call it after every test.
 */
let leaveTeam = () => {}
/**
 * The cast lets a test give just the functions that its path needs.
 */
function joinTeam(team: Partial<TeamProviders>): void {
  leaveTeam = openRoomForTest({ answers: { teamProviders: () => team as TeamProviders } })
}
afterEach(async () => {
  // The team goes first, so that the load below does not ask a service that the test has left
  // hanging.
  leaveTeam()
  // Waits for the store: whatever it still does would make its pinia the active one in the next test.
  await useLanguageModelsRegistryStore().loadLanguageModels()
})
afterAll(() => server.stop())

const chat = { text: true, streaming: true }
/**
 * A function, because the server's address is known only after beforeAll. The embedding model
 * stands first on purpose: picking simply the first model would be noticed as wrong.
 */
function own() {
  return {
    name: 'Own server',
    providerId: 'openaiCompatible',
    credentials: { apiKey: 'key' },
    extras: { inferenceEndpoint: `${server.address}/v1` },
    models: [{ id: 'embed', label: 'Embed', purpose: { embedding: true } }, { id: 'm-ok', label: 'Good', purpose: chat }],
  }
}

/**
 * Adds the records before the store exists, so that its first load finds them, and waits for the
 * providers. The ids are those of the added rows.
 */
async function openRegistry(...records: Parameters<typeof addLanguageModelProviders>[0]) {
  const added = (await addLanguageModelProviders(records)).unwrap()
  const registry = useLanguageModelsRegistryStore()
  await registry.ensureInferenceProvidersReady()
  return { registry, ids: added.map(({ id }) => id) }
}

describe('the registry of models', () => {
  it('finds callable models, and keeps the names of those that cannot be called', async () => {
    // "nowhere" is no web address, so building the second provider fails and a placeholder takes
    // its place.
    const { registry, ids: [id, broken] } = await openRegistry(own(), { name: 'Broken', providerId: 'openaiCompatible', extras: { inferenceEndpoint: 'nowhere' }, models: [{ id: 'm', label: 'M' }] })
    expect(registry.findModelAndProvider({ modelId: 'm-ok', providerId: id! })).toMatchObject({ model: { name: 'Good', providerSpecificId: `${id}::m-ok` }, provider: { name: 'Own server' } })
    expect(registry.findCoreLanguageModel({ id: 'm-ok', providerId: id! })().coreLanguageModel).toMatchObject({ modelId: 'm-ok' })
    // The label of the stored entry survives in the placeholder.
    expect(registry.findModelAndProvider({ modelId: 'm', providerId: broken! }).model?.name).toBe('M')
    // The placeholder throws the reason of the failed build, so the message names the real cause.
    expect(() => registry.findCoreLanguageModel({ id: 'm', providerId: broken! })()).toThrow('no web address')
  })

  it('says which variable a provider lacks, and that its own server may do without a key', async () => {
    const environments = useEnvironmentsStore()
    await environments.ensureLoaded()
    const [environment] = environments.availableEnvironments
    // EMPTY exists but has no value; SERVER and KEY do not exist at all.
    await Result.orThrow(environments.saveEnvironment({ ...environment!, variables: [{ key: 'EMPTY', value: '' }] }))
    const { registry, ids } = await openRegistry(
      { ...own(), extras: { inferenceEndpoint: '{VORN_SERVER}/v1' } },
      { ...own(), providerId: 'openai', credentials: { apiKey: '{VORN_KEY}' }, extras: {} },
      { ...own(), credentials: { apiKey: '{VORN_KEY}' } },
      // An adapter without an address asks its vendor.
      { ...own(), providerId: 'openai', extras: { inferenceEndpoint: '{VORN_EMPTY}' } },
    )
    // The index is the place in the list of records above.
    const call = (index: number) => registry.findCoreLanguageModel({ id: 'm-ok', providerId: ids[index]! })().coreLanguageModel
    expect(() => call(0)).toThrow('no variable SERVER')
    expect(() => call(1)).toThrow('no variable KEY')
    // The same unknown key variable stops the "openai" record but not this one, whose vendor is
    // "openaiCompatible".
    expect(call(2)).toMatchObject({ modelId: 'm-ok' })
    // An address that is written but comes out empty must be an error. Without it the request,
    // with its key, would go to the vendor instead of the server that the user meant.
    expect(() => call(3)).toThrow('no variable EMPTY')
  })

  it('misses no model whose provider is still being prepared', async () => {
    const [{ id }] = (await addLanguageModelProviders([own()])).unwrap() as [{ id: string }]
    const registry = useLanguageModelsRegistryStore()
    // Loading ends when the records are read; the providers are still being built then.
    await registry.loadLanguageModels()
    // Not found and gone are two things: while the build runs, the model is undefined but not
    // reported as gone.
    expect([registry.findModelAndProvider({ modelId: 'm-ok', providerId: id }).model, registry.isModelGone({ modelId: 'm-ok', providerId: id })]).toEqual([undefined, false])
    await registry.ensureInferenceProvidersReady()
    const references = [{ modelId: 'm-ok', providerId: id }, { modelId: 'other', providerId: id }, { modelId: 'm-ok', providerId: 'other' }]
    // After the build the answer is final: the listed model is there, an unknown model and an
    // unknown provider are gone.
    expect(references.map(registry.isModelGone)).toEqual([false, true, true])
  })

  it('falls back to a model that chats, and skips what the user has hidden', async () => {
    // "Draws" can chat by its purpose, but it also makes images, and it stands before "m-ok" to
    // tempt the fallback.
    const { registry, ids: [id, other] } = await openRegistry({ ...own(), models: [{ id: 'm-image', label: 'Draws', purpose: { ...chat, image: true } }, ...own().models] }, { ...own(), name: 'Second' })
    // The saved default is an embedding model, which cannot hold a conversation.
    await useSettingsStore().setSettingAsJson('defaultModel', { providerId: id, modelId: 'embed' })
    await registry.loadActiveModel()
    expect(registry.activeModel).toMatchObject({ id: 'm-ok', providerId: id })
    await registry.setProviderVisibilityForMe(id!, false)
    await registry.loadActiveModel()
    // With the first provider hidden, the same model of the second one takes over.
    expect(registry.activeModel).toMatchObject({ id: 'm-ok', providerId: other })
  })

  it('shows a provider again that its own record hides', async () => {
    // The hiding comes from the record itself, not from a choice of the user.
    const { registry, ids: [id] } = await openRegistry({ ...own(), extras: { ...own().extras, hide: true } })
    expect(registry.isProviderHiddenForMe(id!)).toBe(true)
    expect((await registry.setProviderVisibilityForMe(id!, true)).isOk).toBe(true)
    // The visible list may follow a little after the call has returned, hence the waiting.
    await vi.waitFor(() => expect(registry.visibleLanguageModelInferenceProviders).toMatchObject([{ id }]))
    expect(registry.isProviderHiddenForMe(id!)).toBe(false)
  })

  it('leaves new conversations with their provider, whatever comes or goes', async () => {
    const { registry, ids: [id] } = await openRegistry({ ...own(), name: 'Mine' })
    await registry.loadActiveModel()
    const [{ id: hosted }] = (await addLanguageModelProviders([{ ...own(), name: 'A hosted one' }])).unwrap() as [{ id: string }]
    // Plays a new start of the program: fresh stores over the same database, so that only what was
    // saved can carry over.
    const activeAfterStart = async () => {
      setActivePinia(createPinia())
      const registry = useLanguageModelsRegistryStore()
      await registry.loadActiveModel()
      await registry.ensureInferenceProvidersReady()
      return { registry, model: registry.activeModel }
    }
    // The provider added in the meantime does not take the place of the one in use.
    expect((await activeAfterStart()).model).toMatchObject({ id: 'm-ok', providerId: id })

    // Drops each connection without an answer, as a server that is switched off would.
    const silent = await startStandIn((_, response) => response.destroy())
    const [{ id: local }] = (await addLanguageModelProviders([{ name: 'Off', providerId: 'ollamaRemote', extras: { inferenceEndpoint: silent.address } }])).unwrap() as [{ id: string }]
    await useSettingsStore().setSettingAsJson('defaultModel', { providerId: local, modelId: 'llama3.2:3b' })
    const { registry: later, model } = await activeAfterStart()
    // The record has no models and its server lists none, yet the saved default stays active and
    // can be found. Otherwise a server that is off for a moment would cost the user the chosen
    // model.
    expect(model).toMatchObject({ id: 'llama3.2:3b', providerId: local })
    expect(later.findModelAndProvider({ modelId: 'llama3.2:3b', providerId: local }).model).toBeDefined()
    await silent.stop()

    // This model is not among those of the provider. The fallback stays with the same provider and
    // takes its chat model.
    await useSettingsStore().setSettingAsJson('defaultModel', { providerId: id, modelId: 'replaced' })
    expect((await activeAfterStart()).model).toMatchObject({ id: 'm-ok', providerId: id })
    // Only when the provider itself is removed does the choice move to another one.
    await later.removeModelsProvider(id!)
    expect((await activeAfterStart()).model).toMatchObject({ providerId: hosted })
  })

  it('has the default model although another server does not answer', async () => {
    // Accepts the request and never answers, unlike a server that drops the connection.
    const silent = await startStandIn(() => {})
    const [{ id }] = (await addLanguageModelProviders([own(), { name: 'Away', providerId: 'ollamaRemote', extras: { inferenceEndpoint: silent.address } }])).unwrap() as [{ id: string }]
    await useSettingsStore().setSettingAsJson('defaultModel', { providerId: id, modelId: 'm-ok' })
    const registry = useLanguageModelsRegistryStore()
    await registry.loadActiveModel()
    expect(registry.activeModel).toMatchObject({ id: 'm-ok', providerId: id })
    // Proves that the active model was there before the silent server's build had ended.
    expect(registry.isBuildingProviders).toBe(true)
    await registry.ensureInferenceProvidersReady()
    // Waiting for every provider ends although no answer came, and the server was asked just once.
    expect(silent.requests).toHaveLength(1)
    await silent.stop()
  })

  it('reads the database once an hour, and again after a switch of workspace', async () => {
    const { registry } = await openRegistry(own())
    // Written past the store, so the store can learn of it only by reading the database again.
    await addLanguageModelProviders([{ ...own(), name: 'Later' }])
    await Promise.all([registry.loadLanguageModels(), registry.loadLanguageModels()])
    // Two loads at once still show one record, as neither reads the database anew.
    expect(registry.savedLanguageModelsProviders).toHaveLength(1)
    // Makes the loaded list belong to a former workspace; the next call has to read again and
    // finds both records.
    workspace.epoch++
    await registry.ensureInferenceProvidersReady()
    expect(registry.availableLanguageModelInferenceProviders.map(({ name }) => name)).toEqual(['Later', 'Own server'])
  })

  it('loads again when the workspace changes meanwhile', async () => {
    await addLanguageModelProviders([own()])
    const registry = useLanguageModelsRegistryStore()
    let goOn: ((team: undefined) => void) | undefined
    // The promise stays open until goOn is called, which halts the load in the middle.
    joinTeam({ fetchActiveTeam: () => new Promise(resolve => goOn = resolve) })
    void registry.loadLanguageModels()
    // Once goOn is set, the load has reached the team's service and the workspace can change under
    // it.
    await vi.waitUntil(() => goOn)
    workspace.epoch++
    // The second load must not hang on the same open promise.
    leaveTeam()
    const ready = registry.ensureInferenceProvidersReady()
    // The outdated load may go on only now, after the new one was asked for.
    goOn!(undefined)
    await ready
    // One provider, not none and not two: the outdated load neither ends the wait with an empty
    // list nor adds its result to the new one.
    expect(registry.availableLanguageModelInferenceProviders).toHaveLength(1)
  })

  it('keeps what the user adds and hides while the team\'s service is asked', async () => {
    const { registry, ids: [id] } = await openRegistry(own())
    let goOn: ((team: undefined) => void) | undefined
    joinTeam({ fetchActiveTeam: () => new Promise(resolve => goOn = resolve) })
    // The flag asks for a fresh load although the records have just been read.
    const loaded = registry.loadLanguageModels(true)
    await vi.waitUntil(() => goOn)
    // Both changes fall between the start of the load and its end. A load that simply put its own
    // result in place would lose them.
    await registry.addNewLanguageModelsProvider({ ...own(), name: 'New' })
    await registry.setProviderVisibilityForMe(id!, false)
    goOn!(undefined)
    await loaded
    expect(registry.savedLanguageModelsProviders.map(({ name }) => name)).toEqual(['New', 'Own server'])
    expect(registry.isProviderHiddenForMe(id!)).toBe(true)
  })

  it('puts a team\'s provider in the place of an own one, and keeps it', async () => {
    const [{ id }] = (await addLanguageModelProviders([own()])).unwrap() as [{ id: string }]
    // It has the id of the user's own record, so the two compete for one place.
    const ofTeam = { ...own(), id, providerName: 'Team', createdAt: '', credentials: null }
    joinTeam({ fetchActiveTeam: async () => ({ id: 't', isAdmin: false }), fetchTeamProviders: async () => [ofTeam], fetchCatalogProviders: async () => Result.ok([]) })
    const registry = useLanguageModelsRegistryStore()
    await registry.ensureInferenceProvidersReady()
    expect(registry.availableLanguageModelInferenceProviders.map(({ name }) => name)).toEqual(['Team'])
    // The team's record is read-only in the list, and the refusal comes before the database is
    // touched.
    expect(await registry.removeModelsProvider(id)).toMatchObject({ error: { message: 'Read-only provider cannot be removed' } })
    // The own row is still stored, though the team's record covers it.
    expect((await fetchLanguageModelProviders()).unwrap()).toHaveLength(1)
  })

  it('renews the list of a server close by, and stores nothing that it cannot read', async () => {
    // Three cases in one list: a model that the server no longer has, one that the user added by
    // hand, and one that the server still lists.
    const { registry, ids: [id] } = await openRegistry({ ...own(), models: [{ id: 'gone', label: 'Gone' }, { id: 'mine', label: 'Mine', isCustom: true }, { id: 'm-ok', label: 'Good', purpose: chat }] })
    await registry.refreshLocalFetchableProviderModels()
    const stored = async () => (await fetchLanguageModelProviders()).unwrap()[0]!.models!
    const renewed = await stored()
    expect(renewed.map(({ id }) => id)).toEqual(expect.arrayContaining(['m-ok', 'mine', 'text-embed-1']))
    expect(renewed.map(({ id }) => id)).not.toContain('gone')
    // The server's new model was not stored before, so its purpose is worked out during the
    // refresh.
    expect(renewed.find(({ id }) => id === 'text-embed-1')!.purpose).toMatchObject({ embedding: true, streaming: false })

    // A login page is not JSON, and an empty list is valid but says nothing of use. Neither may
    // wipe the stored models.
    for (const answer of ['<html>Login</html>', '{"data":[]}']) {
      const server = await startStandIn((_, response) => response.end(answer))
      await registry.updateLanguageModelProvider(id!, { extras: { inferenceEndpoint: server.address } })
      await registry.refreshLocalFetchableProviderModels()
      expect(await stored()).toEqual(renewed)
      await server.stop()
    }
  })
})

// The two rows differ in whether a local engine is found. With none, the server's models come in;
// with one, the stored entry "gone" stays although the server does not list it.
it.each([
  ['of a server elsewhere', undefined, ['m-ok', 'text-embed-1']],
  ['not of the engine of this machine, whose models the program keeps', {}, ['gone']],
])('renews the models of llama.cpp %s', async (_, engine, expected) => {
  // Has to be in place before the registry opens; the function it returns closes the room after
  // the test.
  onTestFinished(openRoomForTest({ answers: { localEngines: () => ({ findModelServer: async () => engine }) as unknown as LocalEngines } }))
  const { registry } = await openRegistry({ ...own(), providerId: 'llamacpp', models: [{ id: 'gone', label: 'Gone' }] })
  await registry.refreshLocalFetchableProviderModels()
  expect((await fetchLanguageModelProviders()).unwrap()[0]!.models!.map(({ id }) => id)).toEqual(expect.arrayContaining(expected))
})

it('renews of a server close by only the models that the user has chosen', async () => {
  const { registry } = await openRegistry({ ...own(), extras: { ...own().extras, hasChosenModels: true }, models: [{ id: 'gone', label: 'Gone' }, { id: 'm-ok', label: 'Good' }] })
  await registry.refreshLocalFetchableProviderModels()
  // Compared exactly: "gone" is dropped as the server lacks it, and "text-embed-1", which the
  // server does list, is not added because the user did not choose it.
  expect((await fetchLanguageModelProviders()).unwrap()[0]!.models!.map(({ id }) => id)).toEqual(['m-ok'])
})

it('finds a model that its server lists again as the user has set it', async () => {
  let listed = ['one', 'two']
  // The server sends bare ids, so labels and purposes can come only from what the user has set.
  const server = await startStandIn((_, response) => sendJson(response, { data: listed.map(id => ({ id })) }))
  onTestFinished(() => server.stop())
  const set = [{ id: 'one', label: 'First', purpose: { ...chat, vision: true } }, { id: 'two', label: 'Second', purpose: { ...chat, tools: true } }]
  const { registry } = await openRegistry({ ...own(), extras: { inferenceEndpoint: server.address, hasChosenModels: true }, models: set })
  const stored = async () => {
    await registry.refreshLocalFetchableProviderModels()
    return (await fetchLanguageModelProviders()).unwrap()[0]!.models!
  }
  expect(await stored()).toMatchObject(set)
  // "one" disappears and "three" is new. Just "two" remains, since "three" was not chosen.
  listed = ['two', 'three']
  expect(await stored()).toMatchObject([set[1]!])
  // "one" returns with its label "First" and its vision setting, so the choice must outlast the
  // time in which the server did not list it.
  listed = ['one', 'two', 'three']
  const last = await stored()
  expect(last).toHaveLength(2)
  expect(last).toMatchObject(set)
})

it('asks a server again that did not answer, and keeps its models when it falls silent', async () => {
  const answer = { models: [{ name: 'qwen3:4b' }] }
  let isUp = false
  // One server that can be switched on and off by the variable, so that the record's address stays
  // the same.
  const server = await startStandIn((_, response) => isUp ? response.end(JSON.stringify(answer)) : response.destroy())
  const { registry, ids: [id] } = await openRegistry({ name: 'Late', providerId: 'ollamaRemote', extras: { inferenceEndpoint: server.address } })
  const names = () => registry.findLanguageModelProvider({ providerId: id! })?.models.map(model => model.name)
  expect(names()).toEqual([])
  isUp = true
  // Waiting for this one provider is enough to have the server asked again.
  await registry.ensureInferenceProvidersReady(id)
  expect(names()).toEqual(['qwen3:4b'])
  isUp = false
  await registry.loadLanguageModels(true)
  await registry.ensureInferenceProvidersReady(id)
  // A silent server is no server without models: the list from its last answer stays, and the
  // provider is named among the unanswered.
  expect(names()).toEqual(['qwen3:4b'])
  expect(registry.findUnansweredProviders().map(({ name }) => name)).toEqual(['Late'])
  await server.stop()
})

it('shows at once which servers have answered a refresh', async () => {
  let isUp = false
  const server = await startStandIn((_, response) => isUp ? sendJson(response, { data: [{ id: 'm-ok' }] }) : response.destroy())
  onTestFinished(() => server.stop())
  const { registry } = await openRegistry({ ...own(), extras: { inferenceEndpoint: server.address } })
  let shown: number | undefined
  // With the sync flush the effect runs within the change itself. The number is thus right as soon
  // as the refresh ends, and it changes only if the store's answer is reactive.
  onTestFinished(watchEffect(() => shown = registry.findUnansweredProviders().length, { flush: 'sync' }))
  await registry.refreshLocalFetchableProviderModels()
  expect(shown).toBe(1)
  isUp = true
  await registry.refreshLocalFetchableProviderModels()
  expect(shown).toBe(0)
})

it('keeps what the user changes while a server close by is asked for its models', async () => {
  let answer: (() => void) | undefined
  // Keeps the answer in a variable, so that the test decides when the server replies.
  const slow = await startStandIn((_, response) => answer = () => response.end('{"data":[{"id":"new"}]}'))
  const { registry, ids: [id] } = await openRegistry({ ...own(), extras: { inferenceEndpoint: slow.address }, models: [] })
  const refreshing = registry.refreshLocalFetchableProviderModels({ reloadProviders: false })
  // The change below has to fall after the request has left and before the answer arrives.
  await vi.waitUntil(() => answer)
  await registry.updateLanguageModelProvider(id!, { models: [{ id: 'mine', label: 'Mine', isCustom: true }] })
  answer!()
  await refreshing
  // The answer is merged with the record as it is now, not as it was when the refresh began: "new"
  // comes from the server and "mine" from the user's change.
  expect((await fetchLanguageModelProviders()).unwrap()[0]!.models!.map(({ id }) => id)).toEqual(['new', 'mine'])
  await slow.stop()
})

it('asks the former server nothing more while the new one is asked for its models', async () => {
  const { registry, ids: [id] } = await openRegistry(own())
  const ask = () => generateTextOnce({ modelInfo: { id: 'm-ok', providerId: id! }, systemPrompt: '', userMessage: 'Hello' })
  // Shows that the former server does answer calls, so that the zero below means something.
  await ask()
  const before = server.requests.length
  const listing = Promise.withResolvers<void>()
  // The list is held back until the test releases it, which keeps the new provider in preparation.
  // Other requests get a 404; that they arrive is all that matters.
  const next = await startStandIn(({ method }, response) => method === 'GET' ? void listing.promise.then(() => response.end('{"data":[{"id":"m-ok"}]}')) : sendJson(response, {}, 404))
  onTestFinished(() => next.stop())
  await registry.updateLanguageModelProvider(id!, { extras: { inferenceEndpoint: next.address } })
  // The call fails with the 404 in the end, and the failure is not what is tested.
  const asking = ask().catch(() => {})
  // Gives a wrongly sent request 300 milliseconds to reach the former server before the new one
  // may go on.
  await Promise.race([asking, promiseTimeout(300)])
  listing.resolve()
  await asking
  // Nothing more went to the former server, and the last request to the new one is the call itself
  // rather than the question for its models.
  expect([server.requests.length - before, next.requests.at(-1)!.method]).toEqual([0, 'POST'])
})

it.each([
  ['http://localhost:1/v1', true, true],
  ['http://box.local', true, true],
  ['http://litellm:4000/v1', true, false],
  ['http://models.internal/v1', true, false],
  ['http://[::1]:80', true, true],
  ['http://172.31.255.255', true, true],
  ['http://[fd00::1]', true, true],
  ['http://172.32.0.1', false, false],
  ['http://[2001:db8::1]', false, false],
  ['http://10.example.com', false, false],
  ['not an address', false, false],
])('takes %s for a host close by: %s, and for an engine of one\'s own: %s', (address, isClose, isOwn) => expect([isLocalHost(address), isOwnEngine(address)]).toEqual([isClose, isOwn]))

// A server on this machine is asked in any case. "gpu-box" is asked if the user wants it or if no
// models are known yet, and a public host is not asked even when wanted.
it.each([
  ['http://localhost:8000/v1', ['m-ok'], false, true],
  ['http://gpu-box:8000/v1', ['m-ok'], false, false],
  ['http://gpu-box:8000/v1', ['m-ok'], true, true],
  ['http://gpu-box:8000/v1', [], false, true],
  ['https://models.example.com/v1', [], true, false],
])('asks %s, which has the models %j, for others where the user wants it (%s): %s', (inferenceEndpoint, ids, isWanted, isAsked) => {
  const record = { providerId: 'openaiCompatible', extras: { inferenceEndpoint }, models: ids.map(id => ({ id, label: id })) } as unknown as ProviderRecord
  // The second argument returns the text unchanged, as these addresses contain no variables.
  expect(isRefreshable(record, text => text, isWanted)).toBe(isAsked)
})

it('keeps the key of the paired server, which no row has, when its provider is renamed', async () => {
  // The token comes from the desktop bridge, while the row is stored with credentials null.
  vi.stubGlobal('desktopApi', { sendAndReceive: async () => true, halyx: { getAccessToken: async () => 'token' } })
  onTestFinished(() => void vi.unstubAllGlobals())
  const { registry, ids: [id] } = await openRegistry({ ...own(), providerId: HALYX_VENDOR_ID, credentials: null })
  await registry.updateLanguageModelProvider(id!, { name: 'Renamed' })
  // The renamed row comes back from the database without a key, so the key has to be carried over
  // from the list.
  expect(registry.savedLanguageModelsProviders).toMatchObject([{ name: 'Renamed', credentials: { apiKey: 'token' } }])
})

it('calls models again once the workspace is unlocked', async () => {
  const { key, meta } = await createLockRecord('secret', 1000)
  await saveSettingValueByKey(PASSPHRASE_META_KEY, JSON.stringify(meta))
  // The workspace has a lock from here on, but its key is known, so the registry opens in the
  // unlocked state.
  rememberWorkspaceKey(key, meta)
  const { registry, ids: [id] } = await openRegistry(own())
  // The mark is set by the placeholder that stands in when a provider cannot be built.
  const canCall = () => !registry.findLanguageModelProvider({ providerId: id! })?.metadata.extras.placeholder
  const announce = () => useEventBus(BUS_MESSAGES.SYNC_ENCRYPTION_STATUS).emit()
  expect(canCall()).toBe(true)

  forgetWorkspaceLockState()
  // Forgetting the key alone does not tell the store; the message on the bus makes it build again.
  announce()
  await vi.waitUntil(() => !canCall())
  rememberWorkspaceKey(key, meta)
  announce()
  // Waits because the builds run on after the message. The provider must become callable again
  // without a new start.
  await vi.waitUntil(canCall)
})
