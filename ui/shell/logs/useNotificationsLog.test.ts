/*
 * Follows one log through paging, removal and a restart of the list, against a test database.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaNotifications } from '#ui/data/schema/schema.ts'
import { useNotificationsLog } from './useNotificationsLog.ts'

/**
 * The log's watchers and timer belong to this scope and end when it is stopped.
 */
const scope = effectScope()
beforeEach(() => openTestWorkspaceDb())
afterEach(() => scope.stop())

function write(name: string, count: number, createdAt: string) {
  return getWorkspaceDb().insert(schemaNotifications).values(Array.from({ length: count }, (_, index) => ({ id: `${name}${String(index).padStart(2, '0')}`, level: 'error', message: name, createdAt })))
}

it('shows every entry once, also when new ones arrive between two pages', async () => {
  await write('old', 60, '2026-01-01 00:00:00')
  const log = scope.run(useNotificationsLog)!
  await vi.waitFor(() => expect(log.entries.value).toHaveLength(50))
  expect(log.total.value).toBe(60)

  // The five new entries push the old ones down. The page at offset 50 holds 15 of the 65 rows,
  // and five of them are already shown: 50 and 10 make 60.
  await write('new', 5, '2026-01-02 00:00:00')
  await log.loadMore()
  expect(log.entries.value.map(({ id }) => id).toSorted()).toEqual(Array.from({ length: 60 }, (_, index) => `old${String(index).padStart(2, '0')}`))
  expect(log.hasMore.value).toBe(false)

  await log.remove(log.entries.value[0]!)
  expect([log.entries.value.length, log.total.value]).toEqual([59, 59])

  // A page that arrives after the list has begun anew does not belong to it.
  log.hasMore.value = true
  // load raises the generation while loadMore still waits, so the late page is dropped and only
  // the first 50 of 64 remain.
  await Promise.all([log.loadMore(), log.load()])
  expect(log.entries.value).toHaveLength(50)
  expect(log.entries.value[0]!.message).toBe('new')
})
