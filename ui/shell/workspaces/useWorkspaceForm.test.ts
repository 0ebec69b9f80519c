/*
 * Plays through an update whose file move is still running when the form is opened for another
 * workspace.
 */
import type { WorkspaceRow } from '#ui/data/schema/schema.ts'
import { createPinia, setActivePinia } from 'pinia'
import { expect, it, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { Result } from '#ui/core/result.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { useWorkspaceForm } from './useWorkspaceForm.ts'

it('changes the workspace that it showed, although another one is opened while files move', async () => {
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
  const store = useWorkspacesStore()
  const [first, second] = ['first', 'second'].map(id => ({ id, name: id, slug: id }) as WorkspaceRow)
  // A promise settled by hand keeps the move pending until the form shows the second workspace.
  const moving = Promise.withResolvers<Awaited<ReturnType<typeof store.relocateWorkspace>>>()
  vi.spyOn(store, 'relocateWorkspace').mockReturnValue(moving.promise)
  const update = vi.spyOn(store, 'updateWorkspace').mockResolvedValue(Result.ok(first!))
  const hide = vi.fn()
  const form = useWorkspaceForm(hide)
  await form.prepare(first)
  form.name.value = 'Renamed'
  form.parentPath.value = '/other/disk'
  const saved = form.submit()
  // From here on the fields hold the second workspace; the first update must go on with what it
  // took at its start.
  await form.prepare(second)
  moving.resolve(Result.ok(first!))
  await saved
  expect(update).toHaveBeenCalledExactlyOnceWith('first', expect.objectContaining({ name: 'Renamed' }))
  // Hiding now would close the form that has since been opened for the second workspace.
  expect(hide).not.toHaveBeenCalled()
})
