/*
 * Runs the environments store against a test database, so that saving, loading and substitution
 * are checked together. Before a case the database is opened and a new Pinia made active, which
 * keeps one store's state from reaching the next case. Within a case, a further Pinia plays a
 * restart: the new store knows only what was stored. The lock case works through the remembered
 * key and the bus event that the store listens to.
 */
import { useEventBus } from '@vueuse/core'
import { sql } from 'drizzle-orm'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { forgetWorkspaceLockState, rememberWorkspaceKey } from '../lock/workspaceLockState.ts'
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

    // `API_KEY` of `work` comes before the base's `api_key`, as names are compared without regard
    // to case. `host` exists in the base alone, and `local_date` hides the built-in date. An
    // unknown name stays in the text as written.
    expect(store.substituteEnvVars('{VORN_API_KEY} {VORN_HOST} {VORN_LOCAL_DATE} {VORN_ENVIRONMENT_NAME} {VORN_NONE}'))
      .toBe('work example.org today work {VORN_NONE}')
    expect(store.substituteEnvVars(undefined)).toBeUndefined()
  })

  it('deletes the active environment but never the base one, and finds the rest after a restart', async () => {
    const store = useEnvironmentsStore()
    for (const id of ['a', 'b'])
      await store.saveEnvironment(environment(id))
    await store.setActiveEnvironment('a')
    // The base id is passed over, and the call succeeds because `a` goes. Alone, the base id
    // leaves nothing to delete, which is an error.
    expect((await store.deleteEnvironments(['a', BASE_VORN_ENVIRONMENT_ID])).isOk).toBe(true)
    expect((await store.deleteEnvironments([BASE_VORN_ENVIRONMENT_ID])).isErr).toBe(true)

    setActivePinia(createPinia())
    const restarted = useEnvironmentsStore()
    await restarted.ensureLoaded()
    expect(restarted.availableEnvironments.map(({ id }) => id)).toEqual([BASE_VORN_ENVIRONMENT_ID, 'b'])
    expect(restarted.activeEnvironment?.id).toBe(BASE_VORN_ENVIRONMENT_ID)
  })

  it('keeps all that are saved at once', async () => {
    const store = useEnvironmentsStore()
    // Without turns, the three could start from the same list, and the last one stored would drop
    // the others.
    await Promise.all(['a', 'b', 'c'].map(id => store.saveEnvironment(environment(id))))
    expect(store.availableEnvironments.map(({ id }) => id)).toEqual([BASE_VORN_ENVIRONMENT_ID, 'a', 'b', 'c'])
  })

  it('tells when a change could not be stored, and shows none of it', async () => {
    const store = useEnvironmentsStore()
    // Loaded before the table goes, so that it is the save that fails and not the read.
    await store.ensureLoaded()
    await getWorkspaceDb().run(sql`DROP TABLE settings`)
    expect((await store.saveEnvironment(environment('lost'))).isErr).toBe(true)
    expect(store.availableEnvironments.map(({ id }) => id)).toEqual([BASE_VORN_ENVIRONMENT_ID])
  })

  it('hides the variables of a locked workspace and never writes over them', async () => {
    const key = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt'])
    const lockStatus = useEventBus(BUS_MESSAGES.SYNC_ENCRYPTION_STATUS)
    const store = useEnvironmentsStore()
    rememberWorkspaceKey(key, {})
    await store.saveEnvironment(environment(BASE_VORN_ENVIRONMENT_ID, { token: 'secret' }))

    forgetWorkspaceLockState()
    lockStatus.emit()
    // The store's listener resets the variables before it first waits, so this holds right after
    // the event.
    expect(store.substituteEnvVars('{VORN_TOKEN}')).toBe('{VORN_TOKEN}')
    expect((await store.saveEnvironment(environment('new'))).isErr).toBe(true)

    rememberWorkspaceKey(key, {})
    lockStatus.emit()
    // Unlike the reset, reading the variables back is asynchronous.
    await vi.waitFor(() => expect(store.substituteEnvVars('{VORN_TOKEN}')).toBe('secret'))
  })
})
