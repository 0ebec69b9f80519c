/*
 * Runs the provider, model config, copying and remapping functions against test databases, with
 * real encryption where a lock is involved. A workspace database is opened before each test, and
 * further clients stand in for other workspaces. The remembered lock state is kept apart from
 * these databases, so a test that sets it also has to forget it. Many expectations read the tables
 * directly, because the functions under test would decrypt the rows first.
 */
import type { WorkspaceDatabase } from '#ui/data/database/workspaceDatabase.ts'
import { beforeEach, describe, expect, it } from 'vitest'
import { openTestClient, openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { prepareWorkspaceDatabase } from '#ui/data/database/workspaceDb.ts'
import { createLockRecord } from '#ui/data/lock/lockRecord.ts'
import { forgetWorkspaceLockState, rememberWorkspaceKey } from '#ui/data/lock/workspaceLockState.ts'
import { schemaConversationTextProjects, schemaKnowledgeStacks, schemaLanguageModelsProviders, schemaSettings, schemaSplitPresets } from '#ui/data/schema/schema.ts'
import { PASSPHRASE_META_KEY } from '#ui/data/settings/settingKeys.ts'
import { saveSettingValueByKey } from '#ui/data/settings/settingRows.ts'
import { fullWorkspaceDbPath } from '#ui/data/workspaces/workspacePaths.ts'
import { saveLanguageModelConfig } from './languageModelConfigs.ts'
import { addLanguageModelProviders, fetchLanguageModelProviders, updateLanguageModelProviderById, upsertLanguageModelProvider } from './languageModelProviders.ts'
import { remapProviderReferences } from './remapProviderReferences.ts'
import { copyProviderToWorkspaces } from './syncedProviders.ts'

/**
 * Has to equal the message that encryptProviderSecrets throws.
 */
const LOCKED = 'Workspace locked. Unlock to add or update provider API keys.'
/**
 * Holds a secret credential, an address that must be hidden as well, and logoCascade, which a
 * locked workspace may show if the extras are stored plain.
 */
const record = { name: 'Own', providerId: 'openaiCompatible', credentials: { apiKey: 'sk-test-123' }, extras: { inferenceEndpoint: 'http://host/v1', logoCascade: false } }

let database: WorkspaceDatabase
beforeEach(async () => {
  database = await openTestWorkspaceDb()
})

/**
 * Protects the open workspace and leaves it unlocked: the lock record goes into the settings, the
 * key into the remembered state. The returned function forgets only the latter, and the record
 * that remains makes the workspace count as locked.
 */
async function protect(): Promise<() => void> {
  const { key, meta } = await createLockRecord('secret', 1000)
  await saveSettingValueByKey(PASSPHRASE_META_KEY, JSON.stringify(meta))
  rememberWorkspaceKey(key, meta)
  return forgetWorkspaceLockState
}

/**
 * Reads the rows past the decryption, as they are stored.
 */
const storedText = async (db = database) => JSON.stringify(await db.select().from(schemaLanguageModelsProviders))

describe('secrets of a provider', () => {
  it('are unreadable in the file, gone while the workspace is locked, and never lost', async () => {
    const lock = await protect()
    const [added] = (await addLanguageModelProviders([record])).unwrap()
    expect(added).toMatchObject(record)
    expect(await storedText()).not.toMatch(/sk-test-123|http:\/\/host/)

    const before = await storedText()
    lock()
    const [locked] = (await fetchLanguageModelProviders()).unwrap()
    // The extras are null although logoCascade is an open one, because they were stored as a
    // single envelope that cannot be read in part.
    expect(locked).toMatchObject({ credentials: { apiKey: null }, extras: null })
    expect(await updateLanguageModelProviderById(added!.id, { credentials: { apiKey: 'new' } })).toMatchObject({ error: { message: LOCKED } })
    // Writes back what a reader of the locked workspace was given: a null key and null extras.
    // updateProvider drops both columns, finds nothing to set and returns the row, so the call
    // succeeds and the stored text stays the same.
    expect(await updateLanguageModelProviderById(added!.id, { credentials: locked!.credentials, extras: locked!.extras })).toMatchObject({ isOk: true })
    expect(await storedText()).toBe(before)
    // An empty key is no secret, so this record may be added under the lock.
    expect(await addLanguageModelProviders([{ name: 'Open', providerId: 'openai', credentials: { apiKey: '' } }])).toMatchObject({ isOk: true })
  })
})

it('keeps one record of a managed provider', async () => {
  const first = (await upsertLanguageModelProvider('llamacpp', { name: 'LLaMA.cpp', providerId: 'llamacpp' })).unwrap()
  // Finds the row of the first call by its provider id and updates it, which is why the id stays
  // and the count below is one.
  const second = (await upsertLanguageModelProvider('llamacpp', { name: 'LLaMA.cpp', providerId: 'llamacpp', models: [{ id: 'm', label: 'M' }] })).unwrap()
  expect(second).toMatchObject({ id: first.id, models: [{ id: 'm' }] })
  expect((await fetchLanguageModelProviders()).unwrap()).toHaveLength(1)
  // The check throws on its first call, before the lookup, and Result.from turns that into an
  // error value.
  const refused = await upsertLanguageModelProvider('llamacpp', { name: 'Late', providerId: 'llamacpp' }, { assertMutationAllowed: () => { throw new Error('changed') } })
  expect(refused).toMatchObject({ error: { message: 'changed' } })
})

it('copies a provider under the key of each workspace, without touching the open one', async () => {
  await protect()
  const [own] = (await addLanguageModelProviders([record])).unwrap()
  // One client for each lock state; the names serve as slugs and as workspace names.
  const others = { open: openTestClient(), unlocked: openTestClient(), locked: openTestClient() }
  for (const client of Object.values(others))
    await prepareWorkspaceDatabase(client)
  // Both workspaces get the same lock record. They differ only in that the key is remembered below
  // for the path of one of them.
  const { key, meta } = await createLockRecord('other', 1000)
  for (const name of ['unlocked', 'locked'] as const)
    await others[name].getDatabase().insert(schemaSettings).values({ key: PASSPHRASE_META_KEY, value: JSON.stringify(meta) })
  rememberWorkspaceKey(key, meta, fullWorkspaceDbPath('unlocked'))

  // Takes the record with readable secrets, as the insert returned it, under a name that tells the
  // runs apart.
  const copy = (name: string) => copyProviderToWorkspaces({ ...own!, name }, {
    originWorkspaceId: 'here',
    workspaces: Object.keys(others).map(slug => ({ slug, name: slug })),
    // Hands out the clients above in place of the default way of opening a workspace.
    openDatabase: ({ slug }, work) => work(others[slug as keyof typeof others].getDatabase()),
  })
  // A locked workspace is reported by its name and does not count as failed.
  expect(await copy('First')).toEqual({ locked: ['locked'], failed: [] })
  // Has to renew the first copy, not add a second. In the unlocked workspace that copy is
  // recognised only after its extras are decrypted with that workspace's key.
  await copy('Renamed')

  const rowsOf = (name: keyof typeof others) => others[name].getDatabase().select().from(schemaLanguageModelsProviders)
  expect(await rowsOf('locked')).toEqual([])
  // This workspace has no lock, so its copy is stored readable, together with the origin by which
  // later runs find it.
  expect(await rowsOf('open')).toMatchObject([{ id: own!.id, name: 'Renamed', credentials: record.credentials, extras: { syncDetails: { originProviderId: own!.id, originWorkspaceId: 'here' } } }])
  expect(await rowsOf('unlocked')).toMatchObject([{ name: 'Renamed', credentials: { apiKey: { __enc: true } }, extras: { __enc: true } }])
  // A new workspace begins with the providers of the open one, under their own ids.
  await others.open.getDatabase().delete(schemaLanguageModelsProviders)
  // Without syncDetails, only the equal id connects this row with the provider.
  await others.open.getDatabase().insert(schemaLanguageModelsProviders).values({ id: own!.id, name: 'Inherited', providerId: 'openaiCompatible' })
  await copy('Once more')
  expect(await rowsOf('open')).toMatchObject([{ id: own!.id, name: 'Once more' }])
  // The workspace that is open still has just its own record, as the copies went to the databases
  // handed in.
  expect((await fetchLanguageModelProviders()).unwrap()).toHaveLength(1)
  // Otherwise the remembered keys would still be there for the next test.
  forgetWorkspaceLockState()
})

it('finds the first provider and its other copies when a copy is copied on', async () => {
  const workspaces = { first: openTestClient(), second: openTestClient(), third: openTestClient() }
  for (const client of Object.values(workspaces))
    await prepareWorkspaceDatabase(client)
  type Name = keyof typeof workspaces
  const rowsOf = (name: Name) => workspaces[name].getDatabase().select().from(schemaLanguageModelsProviders)
  // Copies the first row of a workspace with another key put in, so the credentials show which run
  // wrote last.
  const copy = async (from: Name, to: Name[], apiKey: string) => copyProviderToWorkspaces({ ...(await rowsOf(from))[0]!, credentials: { apiKey } }, {
    originWorkspaceId: from,
    workspaces: to.map(slug => ({ slug, name: slug })),
    openDatabase: ({ slug }, work) => work(workspaces[slug as Name].getDatabase()),
  })
  await workspaces.first.getDatabase().insert(schemaLanguageModelsProviders).values(record)
  await copy('first', ['second', 'third'], 'old')
  // The record in second carries syncDetails that name first as its origin. In first the original
  // has none and is found by its id; in third the earlier copy is found by the same origin. Both
  // are updated, so each keeps one row, now with the new key.
  await copy('second', ['first', 'third'], 'new')
  for (const name of ['first', 'third'] as const)
    expect((await rowsOf(name)).map(({ credentials }) => credentials)).toEqual([{ apiKey: 'new' }])
})

it('saves only what a model config names', async () => {
  const model = { providerId: 'p', modelId: 'm' }
  await saveLanguageModelConfig({ ...model, value: { modelParams: { temperature: 1 } }, extras: { a: 1 } })
  // Value and extras are not named here and come from the stored row. The outer value belongs to
  // the Result, the inner one is the column.
  expect(await saveLanguageModelConfig({ ...model, logo: 'tabler:brain' })).toMatchObject({ value: { value: { modelParams: { temperature: 1 } }, extras: { a: 1 }, logo: 'tabler:brain' } })
  // An explicit null clears the column, while the unnamed logo stays.
  expect(await saveLanguageModelConfig({ ...model, value: null })).toMatchObject({ value: { value: null, logo: 'tabler:brain' } })
  // The cast gets the wrong effort past the type check, so that the schema has to refuse it before
  // the write.
  expect(await saveLanguageModelConfig({ ...model, value: { thinkingConfig: { thinkingEffort: 'much' } } as never })).toMatchObject({ isErr: true })
})

it('lets models of a folded provider name the one that stays', async () => {
  const projects = await database.insert(schemaConversationTextProjects).values([
    { name: 'a', modelInfo: { id: 'm', providerId: 'old', modelParams: { temperature: 1 } } },
    { name: 'b', modelInfo: { id: 'm', providerId: 'other' } },
  ]).returning()
  await saveSettingValueByKey('defaultModel', '{"providerId":"old","modelId":"m"}')
  // One stack names the provider under providerId and under embeddingProviderId. The search text
  // starts at "roviderId", within both names, and so meets either.
  await database.insert(schemaKnowledgeStacks).values({ title: 'Ferry', composeSettings: { embeddingModel: { id: 'e', providerId: 'old' } }, vectorInfo: { source: 'desktop', path: '', embeddingProviderId: 'old' } })
  // A prompt that only looks like a reference. Stored inside JSON its quotes are escaped, so the
  // replacement passes it by, while the real modelInfo beside it changes.
  const quoted = '{"providerId":"old"}'
  await database.insert(schemaSplitPresets).values({ name: 'Two', templates: [{ userPrompt: quoted }, { modelInfo: { id: 'm', providerId: 'old' } }] })
  await remapProviderReferences({ sourceProviderId: 'old', targetProviderId: 'new' })
  expect(await database.select().from(schemaSplitPresets)).toMatchObject([{ templates: [{ userPrompt: quoted }, { modelInfo: { providerId: 'new' } }] }])
  // Looks only at the projects inserted above, whatever else the table holds.
  const models = (await database.select().from(schemaConversationTextProjects)).filter(({ id }) => projects.some(project => project.id === id)).map(({ modelInfo }) => modelInfo)
  // The other provider's project and the model parameters have to come through unchanged.
  expect(models).toEqual([{ id: 'm', providerId: 'new', modelParams: { temperature: 1 } }, { id: 'm', providerId: 'other' }])
  // The setting is compared as text: SQLite's json() keeps the order of the members and adds no
  // spaces, so only the id differs.
  expect(await database.query.schemaSettings.findFirst({ where: (settings, { eq }) => eq(settings.key, 'defaultModel') })).toMatchObject({ value: '{"providerId":"new","modelId":"m"}' })
  expect(await database.select().from(schemaKnowledgeStacks)).toMatchObject([{ composeSettings: { embeddingModel: { providerId: 'new' } }, vectorInfo: { embeddingProviderId: 'new' } }])
})
