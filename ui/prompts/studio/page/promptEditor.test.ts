/*
 * Drives the prompt editor through saving, versioning, activating and deleting, with a test
 * workspace database opened and a new Pinia set before each test. openPrompt stores prompt 'p' and
 * hands back a loaded editor. The assertions then compare the editor's own state with
 * resolvedText, which asks the data layer for the text. A second usePromptEditor for the same id
 * plays the part of reopening the prompt: it has its own draft but shares the stores of the active
 * Pinia.
 */
import { sql } from 'drizzle-orm'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { fetchResolvedPromptsLibraryPrompt, saveNewPromptsLibraryPrompt } from '#ui/data/prompts/prompts.ts'
import { createPromptVersion } from '#ui/data/prompts/promptVersions.ts'
import { usePromptsLibraryStore } from '../../library/promptsLibraryStore.ts'
import { usePromptEditor } from './usePromptEditor.ts'

beforeEach(async () => {
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
})

const resolvedText = async (id: string) => (await fetchResolvedPromptsLibraryPrompt(id)).unwrap().text

async function openPrompt({ versions = [] as string[], source = 'custom' } = {}) {
  await saveNewPromptsLibraryPrompt([{ id: 'p', title: 'P', text: 'row', source }])
  // Awaited one by one, so that the last text is the newest version and stands first in
  // editor.versions.
  for (const text of versions)
    await createPromptVersion({ promptId: 'p', title: 'P', text, changelog: text })
  const editor = usePromptEditor({ promptId: 'p' })
  await editor.load()
  return editor
}

it('saves into the version that is shown, and a default prompt becomes the user\'s own', async () => {
  const editor = await openPrompt({ versions: ['one', 'two'], source: 'ootb' })
  expect([editor.draft.text, editor.isDirty.value]).toEqual(['two', false])
  // Index 1 is 'one', the older version. The newest, 'two', is still what chats get.
  editor.showVersion(editor.versions.value[1]!)
  editor.draft.text = 'one, better'
  // The library row briefly gets 'one, better' here; matchLibrary then puts 'two' back, as the
  // edited version is not the one for chats.
  expect(await editor.save()).toBe(true)
  expect(editor.versions.value.map(({ text, changelog }) => [text, changelog])).toEqual([['two', 'two'], ['one, better', 'one']])
  // The library goes on showing what chats get.
  expect(editor.prompt.value).toMatchObject({ text: 'two', source: 'custom' })
  expect([await resolvedText('p'), editor.isDirty.value]).toEqual(['two', false])
})

it('gives chats the active version, else the newest, and shows its text in the library', async () => {
  const editor = await openPrompt()
  editor.draft.text = 'v1'
  // A changelog of blanks is trimmed away, hence the null expected for version 2 below.
  await editor.saveAsVersion(' ')
  editor.draft.text = 'v2'
  await editor.saveAsVersion('Second')
  // The text from before the first version becomes a version, too.
  expect(editor.versions.value).toMatchObject([{ versionNumber: 3, changelog: 'Second' }, { versionNumber: 2, changelog: null }, { versionNumber: 1, text: 'row' }])
  expect([await resolvedText('p'), editor.prompt.value!.text]).toEqual(['v2', 'v2'])
  await editor.markActive(editor.versions.value[1]!.id)
  expect([await resolvedText('p'), editor.prompt.value!.text]).toEqual(['v1', 'v1'])
  // Deletes the active 'v1'. That clears activeVersionId, so the newest version, 'v2', holds
  // again.
  await editor.deleteVersion(editor.versions.value[1]!)
  expect([editor.prompt.value!.activeVersionId, await resolvedText('p'), editor.prompt.value!.text]).toEqual([null, 'v2', 'v2'])
  // Two versions are left here. The first call removes 'v2'; the second is refused, because the
  // last version has to stay.
  await editor.deleteVersion(editor.versions.value[0]!)
  await editor.deleteVersion(editor.versions.value[0]!)
  expect(editor.versions.value).toHaveLength(1)
})

it('has one name, also where an older version holds in chats', async () => {
  const editor = await openPrompt({ versions: ['one', 'two'] })
  await editor.markActive(editor.versions.value[1]!.id)
  editor.draft.title = 'New'
  // The new version gets title 'New' and text 'two', while 'one' stays active. The library row
  // must therefore take the new title together with the old text.
  await editor.saveAsVersion()
  const again = usePromptEditor({ promptId: 'p' })
  await again.load()
  expect([again.draft, again.prompt.value!.title]).toMatchObject([{ title: 'New', text: 'one' }, 'New'])
  again.draft.text += ', better'
  await again.save()
  // Index 0 is the version that was saved as 'New'. The name must outlast it, since it belongs to
  // the prompt.
  await again.deleteVersion(again.versions.value[0]!)
  expect(again.prompt.value!.title).toBe('New')
})

it('keeps what is typed while it saves, and what was not saved when its version is deleted', async () => {
  const editor = await openPrompt({ versions: ['one', 'two'] })
  editor.draft.text = 'saved'
  // Not awaited on purpose: save copies the draft before its first await, so the next assignment
  // comes too late for this save.
  const saving = editor.save()
  editor.draft.text = 'typed since'
  await saving
  expect([editor.version.value!.text, editor.draft.text, editor.isDirty.value]).toEqual(['saved', 'typed since', true])
  // The shown version goes and 'one' takes its place. The unsaved text stays in the draft and is
  // now compared with 'one'.
  await editor.deleteVersion(editor.version.value!)
  expect([editor.version.value!.text, editor.draft.text, editor.isDirty.value]).toEqual(['one', 'typed since', true])
})

it('makes a new prompt with its tags, named after its first line', async () => {
  const created: string[] = []
  const editor = usePromptEditor({ onCreated: id => created.push(id) })
  await editor.load()
  // The title is left empty, so that saving has to derive it from the text.
  Object.assign(editor.draft, { text: 'Say hello\nto {{name}}', tags: ['greeting'] })
  expect(await editor.save()).toBe(true)
  const [id] = created
  expect(usePromptsLibraryStore().prompts.get(id!)).toMatchObject({ title: 'Say hello' })
  const again = usePromptEditor({ promptId: id })
  await again.load()
  expect([again.draft.tags, again.isDirty.value, editor.isDirty.value]).toEqual([['greeting'], false, false])
})

it('counts tags as unsaved when only the text could be stored', async () => {
  const editor = await openPrompt()
  // Makes each insert of a tag link fail, while the prompt's own row can still be written.
  await getWorkspaceDb().run(sql`CREATE TRIGGER isFull BEFORE INSERT ON promptsToTags BEGIN SELECT RAISE(ABORT, 'disk is full'); END`)
  Object.assign(editor.draft, { text: 'better', tags: ['work'] })
  // The elements are evaluated from left to right, so both flags are read after the save has
  // ended.
  expect([await editor.save(), editor.isTextDirty.value, editor.isDirty.value]).toEqual([false, false, true])
  await getWorkspaceDb().run(sql`DROP TRIGGER isFull`)
  // The tags still differ from the stored ones, so saving again retries them.
  expect([await editor.save(), editor.isDirty.value]).toEqual([true, false])
})
