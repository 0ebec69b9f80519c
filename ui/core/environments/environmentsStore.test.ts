/*
 * Exercises the environments store against a test database: which variable wins in a substitution,
 * what a deletion spares, and that an unreadable stored value stays untouched. Before each test
 * the database is opened first and a new Pinia made active, so the store begins without state from
 * the test before.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, describe, expect, it } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { SETTINGS_KEYS } from '#ui/core/settings/settingKeys.ts'
import { schemaSettings } from '#ui/data/schema/schema.ts'
import { BASE_VORN_ENVIRONMENT_ID } from './environmentConfig.ts'
import { useEnvironmentsStore } from './environmentsStore.ts'

beforeEach(async () => {
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
})

function environment(id: string, variables: Record<string, string> = {}) {
  return { id, name: id, variables: Object.entries(variables).map(([key, value]) => ({ key, value })) }
}

describe('environments', () => {
  it('prefers the active environment over the base one, and both over the built-in variables', async () => {
    const store = useEnvironmentsStore()
    await store.saveEnvironment(environment(BASE_VORN_ENVIRONMENT_ID, { api_key: 'base', host: 'example.org' }))
    await store.saveEnvironment(environment('work', { API_KEY: 'work', local_date: 'today' }))
    await store.setActiveEnvironment('work')

    // Names match whatever their case: API_KEY of "work" hides api_key of the base. The host comes
    // from the base, local_date of "work" hides the built-in one, and an unknown name stays in the
    // text as written.
    expect(store.substituteEnvVars('{VORN_API_KEY} {VORN_HOST} {VORN_LOCAL_DATE} {VORN_ENVIRONMENT_NAME} {VORN_NONE}'))
      .toBe('work example.org today work {VORN_NONE}')
    expect(store.substituteEnvVars(undefined)).toBeUndefined()
  })

  it('deletes the active environment but never the base one, and finds the rest after a restart', async () => {
    const store = useEnvironmentsStore()
    for (const id of ['a', 'b'])
      await store.saveEnvironment(environment(id))
    await store.setActiveEnvironment('a')
    // A list that also names the base succeeds and spares it; the base alone is an error.
    expect((await store.deleteEnvironments(['a', BASE_VORN_ENVIRONMENT_ID])).isOk).toBe(true)
    expect((await store.deleteEnvironments([BASE_VORN_ENVIRONMENT_ID])).isErr).toBe(true)

    // A new Pinia has nothing in memory, so the second store must read what the first one stored.
    // The active "a" is gone, hence the base takes its place.
    setActivePinia(createPinia())
    const restarted = useEnvironmentsStore()
    await restarted.ensureLoaded()
    expect(restarted.availableEnvironments.map(({ id }) => id)).toEqual([BASE_VORN_ENVIRONMENT_ID, 'b'])
    expect(restarted.activeEnvironment?.id).toBe(BASE_VORN_ENVIRONMENT_ID)
  })

  it('changes nothing while a locked workspace hides the stored environments', async () => {
    const db = await openTestWorkspaceDb()
    // Written past the store, in the form of an encrypted value, before the store first reads it.
    const value = JSON.stringify({ __enc: true, v: 1, iv: 'AAAA', data: 'AAAA' })
    await db.insert(schemaSettings).values({ key: SETTINGS_KEYS.ENVIRONMENTS, value })

    const store = useEnvironmentsStore()
    expect((await store.saveEnvironment(environment('new'))).isErr).toBe(true)
    // Compares the raw row, since a save that took the unreadable value for an empty list would
    // overwrite it.
    expect((await db.select().from(schemaSettings)).find(({ key }) => key === SETTINGS_KEYS.ENVIRONMENTS)?.value).toBe(value)
  })
})
