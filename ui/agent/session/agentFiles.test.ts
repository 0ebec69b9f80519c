/*
 * Runs saveAgentFiles against a test workspace database, first with room for attachments and then
 * with a trigger that refuses each new row. The steps share one database and one list of toasts,
 * so the refusal has to come last.
 */
import { sql } from 'drizzle-orm'
import { createPinia, setActivePinia } from 'pinia'
import { expect, it, vi } from 'vitest'
import { ref } from 'vue'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { provideToasts } from '#ui/core/notices/toast.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { saveAgentFiles } from './agentFiles.ts'

vi.mock('#ui/data/files/workspaceFiles.ts', async () => (await import('#test/testWorkspaceFiles.ts')).workspaceFiles)
vi.mock('#ui/context/reading/readBesidePage.ts', async () => ({ convertBesidePage: (await import('#ui/context/reading/convertFile.ts')).convertFile }))

it('keeps what an agent sends, and names the files for which there is no room', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const toasts = ref<{ description?: string }[]>([])
  provideToasts({ toasts } as never)
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
  // Without a slug, saveAgentFiles returns an empty list before it saves anything.
  vi.spyOn(useWorkspacesStore(), 'activeWorkspace', 'get').mockReturnValue({ slug: 'default' } as never)
  const file = { type: 'resource', resource: { uri: 'file:///work/report.txt', text: 'Done', mimeType: 'text/plain' } }
  // Both blocks have the same type and uri, hence one key, so two sent files give one reference.
  expect([await saveAgentFiles([file, file]), toasts.value]).toMatchObject([[{ isSelected: true }], []])
  // Two plots begin alike.
  const plots = ['One', 'Two'].map(end => ({ type: 'image', mimeType: 'text/plain', data: btoa('Plot '.repeat(99) + end) }))
  // With no uri, the key holds the whole data, so a different last word is enough to keep both.
  expect(await saveAgentFiles(plots)).toHaveLength(2)
  const names = await getWorkspaceDb().values<[string]>(sql`SELECT name FROM attachments WHERE name LIKE 'agent-%'`)
  // nameOf ends these names in .bin; the stored .txt comes from the type text/plain.
  expect(names).toEqual([1, 2].map(() => [expect.stringMatching(/^agent-image-[\w-]+\.txt$/)]))

  await getWorkspaceDb().run(sql`CREATE TRIGGER isFull BEFORE INSERT ON attachments BEGIN SELECT RAISE(ABORT, 'disk is full'); END`)
  // A failed save does not reject: the reply gets no reference, and the toast carries the name and
  // reason.
  expect(await saveAgentFiles([file])).toEqual([])
  expect(toasts.value).toMatchObject([{ description: expect.stringMatching(/report\.txt.*disk is full/) }])
})
