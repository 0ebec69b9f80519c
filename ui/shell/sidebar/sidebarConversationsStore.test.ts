/*
 * Checks that a failed first read of the sidebar lists does not cost the user the pinned
 * conversations stored earlier.
 */
import { sql } from 'drizzle-orm'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { useSidebarConversationsStore } from './sidebarConversationsStore.ts'

beforeEach(openTestWorkspaceDb)

function openStore() {
  // A fresh Pinia gives a store with empty lists, which has to read the database again.
  setActivePinia(createPinia())
  return useSidebarConversationsStore()
}

it('keeps the pinned conversations when they could not be read at first', async () => {
  await openStore().togglePinned('a')
  // With its table renamed, the settings read fails.
  await getWorkspaceDb().run(sql`ALTER TABLE settings RENAME TO away`)
  const store = openStore()
  await store.ensureLoaded()
  await getWorkspaceDb().run(sql`ALTER TABLE away RENAME TO settings`)
  // The failed load was not remembered, so this call reads "a" first and then adds "b".
  await store.noteOpened('b')
  expect(store.lists).toMatchObject({ pinnedIds: ['a'], recentIds: ['b'] })
})
