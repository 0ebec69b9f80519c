/*
 * Checks that a failed first read of the tree's display settings does not let a later change
 * overwrite the stored ones.
 */
import { sql } from 'drizzle-orm'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { useTreeDisplayStore } from './treeDisplayStore.ts'

beforeEach(openTestWorkspaceDb)

async function openStore() {
  // A fresh Pinia makes the store start from its defaults and read the database again.
  setActivePinia(createPinia())
  const store = useTreeDisplayStore()
  await store.load()
  return store
}

it('keeps how the tree was sorted when that could not be read at first', async () => {
  await (await openStore()).change({ projectSortBy: 'name' })
  await getWorkspaceDb().run(sql`ALTER TABLE settings RENAME TO away`)
  // This store cannot read "name", and its load must not throw.
  const store = await openStore()
  await getWorkspaceDb().run(sql`ALTER TABLE away RENAME TO settings`)
  await store.change({ showArchive: false })
  // A third store reads both values back, so the change was added to what was stored before.
  expect((await openStore()).display).toMatchObject({ projectSortBy: 'name', showArchive: false })
})
