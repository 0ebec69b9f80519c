/*
 * Runs the turnstile and folder stores and the attachment holder against a test database. Between
 * them the tests cover how names are sorted and folders shown, how one step loses an attachment,
 * and how a series of installs counts failures and stops.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { runningJobs } from '#ui/core/background/jobs.ts'
import { Result } from '#ui/core/result.ts'
import { useTurnstileFoldersStore } from './turnstileFoldersStore.ts'
import { turnstileHolder } from './turnstileHolder.ts'
import { useTurnstilesStore } from './turnstilesStore.ts'

beforeEach(async () => {
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
})

const steps = [{ prompt: 'x' }]
/**
 * Reads the folder through the store's joined list, so a stale folder would show up in the text.
 */
const shown = () => useTurnstilesStore().turnstiles.map(({ name, folder }) => `${folder?.name}/${name}`)

it('shows what is written, moved and deleted, with the folders that it lies in', async () => {
  const store = useTurnstilesStore()
  const folders = useTurnstileFoldersStore()
  await store.loadTurnstiles()
  const work = (await folders.saveFolder({ name: 'Work' })).unwrap()
  const ids = []
  for (const name of ['Step 10', 'Step 2'])
    ids.push((await store.saveTurnstile({ name, entries: steps })).unwrap().id)
  // Numbers in names count as numbers: 2 comes before 10, though it was written later.
  expect(shown()).toEqual(['Misc/Step 2', 'Misc/Step 10'])

  await folders.setDefaultTurnstileFolder(work.id)
  await store.saveTurnstile({ name: 'New', entries: steps })
  await store.bulkMoveTurnstiles([ids[0]!], work.id)
  await folders.updateFolder(work.id, { name: 'Office' })
  // The rename shows although no turnstile was read again, because the folder is looked up by id
  // whenever the list is computed.
  expect(shown()).toEqual(['Office/New', 'Misc/Step 2', 'Office/Step 10'])

  // The turnstiles in a deleted folder go, too, and new ones have to go elsewhere.
  await folders.deleteFolder(work.id)
  expect(folders.defaultFolderId).toBeNull()
  // This is 'Step 2'. The move fails and it stays in Misc, so it outlives the deleted folder.
  expect((await store.bulkMoveTurnstiles([ids[1]!], work.id)).isErr).toBe(true)
  await store.saveTurnstile({ name: 'Newer', entries: steps })
  expect(shown()).toEqual(['Misc/Newer', 'Misc/Step 2'])
})

it('lets go of an attachment in one step alone', async () => {
  const partialSelectableAttachments = [{ id: 'a', isSelected: true }]
  // The step in the middle has no attachment, which shows that the numbers 1 and 3 count all steps
  // and not just those found.
  await useTurnstilesStore().saveTurnstile({ name: 'Work', entries: [{ prompt: 'x', partialSelectableAttachments }, ...steps, { prompt: 'y', partialSelectableAttachments }] })
  const names = async () => (await turnstileHolder.find('a')).map(({ name }) => name)
  expect(await names()).toEqual(['Entry 1: Work', 'Entry 3: Work'])
  const [, second] = await turnstileHolder.find('a')
  await Result.orThrow(turnstileHolder.remove({ ...second!, holder: 'turnstile' }, 'a'))
  expect(await names()).toEqual(['Entry 1: Work'])
})

it('installs one after the other, counts those that fail, and can be stopped', async () => {
  // The failing install is logged, which would clutter the test output.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const store = useTurnstilesStore()
  const item = (name: string) => ({ name, description: '', entries: steps })
  // The item without a name fails, and the one after it is still installed.
  expect(await store.installTurnstiles([item('A'), item(''), item('C')])).toEqual({ installed: 2, failed: 1 })

  // Not awaited: the names are pending before the first wait inside, so the flag is already true
  // on the next line.
  const installing = store.installTurnstiles([item('D'), item('E')])
  expect(store.isBulkInstallingDiscoverTurnstiles).toBe(true)
  // The job is stopped while D is being installed. D is finished and counted, and E is not begun.
  await runningJobs.value[0]!.cancel()
  expect(await installing).toEqual({ installed: 1, failed: 0 })
  expect(store.isBulkInstallingDiscoverTurnstiles).toBe(false)
  expect(store.turnstiles.map(({ name }) => name)).toEqual(['A', 'C', 'D'])
})
