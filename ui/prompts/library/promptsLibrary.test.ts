/*
 * Tests the prompt library against a test database: how the folder tree follows writes and
 * reloads, what survives copying and files, and how ready-made prompts come in. Expectations look
 * at the store's tree in a short form, or at the stored rows. Where a test writes versions
 * straight to the database, it reloads the store before going on, because such writes go past it.
 */
import { sql } from 'drizzle-orm'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, describe, expect, it } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { DEFAULT_OOTB_FOLDER_ID, DEFAULT_ORPHANAGE_FOLDER_ID } from '#ui/data/folders.ts'
import { fetchResolvedPromptsLibraryPrompt } from '#ui/data/prompts/prompts.ts'
import { createPromptVersion, fetchPromptVersions, setActiveVersion } from '#ui/data/prompts/promptVersions.ts'
import { schemaPromptsLibraryPrompts } from '#ui/data/schema/schema.ts'
import { fetchPromptTagsMap, setPromptTags } from '#ui/data/tags/tags.ts'
import { extractPromptVariables } from '../steps/promptVariables.ts'
import { fetchPromptsRegistry, importOOTBPrompts, installRegistryPrompts } from './defaultPrompts.ts'
import { deriveTitle } from './deriveTitle.ts'
import { normalizeRegistryPrompt } from './promptCategories.ts'
import { usePromptsLibraryStore } from './promptsLibraryStore.ts'
import { useQuickPromptSave } from './useQuickPromptSave.ts'

// A new database and a new Pinia for each test keep prompts and folders from passing from one to
// the next.
beforeEach(async () => {
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
})

/**
 * Plays a user who says no to the question that an import may ask.
 */
const refuse = async () => false
/**
 * Puts each folder's label before those of its prompts, as in Mine, Quick. The assertion on
 * children expects folders at the top level, not loose prompts.
 */
const shape = () => usePromptsLibraryStore().tree.map(({ label, children }) => [label, ...children!.map(child => child.label)])

describe('the library', () => {
  it('shows what is written at once, in the folder that new prompts go to', async () => {
    const store = usePromptsLibraryStore()
    // These names tell the sort orders apart: compared as plain text, "B 10" would come first, but
    // the tree ignores case and puts 9 before 10.
    await store.savePrompts([{ title: 'B 10', text: '' }, { title: 'b 9', text: '' }])
    const folder = (await store.saveFolder({ name: 'Mine' })).unwrap()
    await store.setDefaultFolder(folder.id)
    await store.upsertPromptByName({ title: 'Quick', text: '1' })
    // The same title again must replace the text and not add a second "Quick". Neither call names
    // a folder, so the prompt belongs in the default one.
    await store.upsertPromptByName({ title: 'Quick', text: '2' })
    expect(shape()).toEqual([['Mine', 'Quick'], ['Misc', 'b 9', 'B 10']])
    await store.reload()
    expect(shape().map(([name]) => name)).toEqual(['Mine', 'Misc'])
    expect(store.defaultFolderId).toBe(folder.id)
    await store.deleteFolder(folder.id)
    // The folder's prompt goes with it: "Quick" does not turn up under Misc. The default falls
    // back to null.
    expect([shape(), store.defaultFolderId]).toEqual([[['Misc', 'b 9', 'B 10']], null])
    // The user began this prompt while the folder was still there.
    await store.savePrompts([{ title: 'C', text: '', folderId: folder.id }])
    // A folder id that no longer exists must not make the save fail or hide the prompt, which
    // lands in Misc.
    expect(shape()).toEqual([['Misc', 'b 9', 'B 10', 'C']])
    await store.reload()
    // Reading again shows that the reset of the default folder was stored, not just changed in
    // memory.
    expect(store.defaultFolderId).toBeNull()
  })

  it('keeps quick prompts that begin alike, and one that is saved again only once', async () => {
    // This beginning has 49 characters and deriveTitle keeps 40, so the three texts below get the
    // same derived title and differ only in what follows.
    const beginning = 'You are an experienced assistant who helps people'
    for (const text of [`${beginning} to cook`, `${beginning} to write`, `${beginning} to cook`]) {
      const { openDialog, save } = useQuickPromptSave(text)
      await openDialog()
      await save()
    }
    expect([...usePromptsLibraryStore().prompts.values()].map(({ text }) => text)).toEqual([`${beginning} to cook`, `${beginning} to write`])
  })

  it('says that it could not be read, keeps what it knew and can be read again', async () => {
    const store = usePromptsLibraryStore()
    await store.savePrompts([{ title: 'A', text: '' }])
    // With its table renamed, the next read of the prompts fails.
    await getWorkspaceDb().run(sql`ALTER TABLE ${schemaPromptsLibraryPrompts} RENAME TO elsewhere`)
    await store.reload()
    expect([store.hasFailed, shape()]).toEqual([true, [['Misc', 'A']]])
    await getWorkspaceDb().run(sql`ALTER TABLE elsewhere RENAME TO ${schemaPromptsLibraryPrompts}`)
    // After a failed read, ensureLoaded has to read again and not take the kept prompts as loaded.
    await store.ensureLoaded()
    expect(store.hasFailed).toBe(false)
  })

  it('takes copied prompts over as new ones, without the versions of the others', async () => {
    const store = usePromptsLibraryStore()
    const [source] = (await store.savePrompts([{ title: 'A', text: 'a', source: 'ootb', extras: { colorIcon: { name: 'x' } } }])).unwrap()
    const version = (await createPromptVersion({ promptId: source!.id, title: 'A', text: 'old' })).unwrap()
    // The source gets an active version, so that the null expected in the copies below shows
    // something was left behind.
    await setActiveVersion({ promptId: source!.id, versionId: version.id })
    await store.reload()
    const imported = (await store.importPromptsFromClipboard(DEFAULT_ORPHANAGE_FOLDER_ID, store.promptsAsJson([source!.id]), refuse)).unwrap()
    expect(imported).toMatchObject({ folder: 'Misc', prompts: [{ title: 'A', text: 'a', source: 'custom', activeVersionId: null, extras: { colorIcon: { name: 'x' } } }] })
    expect(imported.prompts[0]!.id).not.toBe(source!.id)
    await setPromptTags(source!.id, ['work'])
    const clone = (await store.clonePrompt(source!.id)).unwrap()
    expect(clone).toMatchObject({ title: 'A (Copy)', activeVersionId: null, source: 'custom' })
    expect((await fetchPromptTagsMap()).unwrap().get(clone.id)).toEqual(['work'])
  })

  it('brings back from a file tags, versions, and the one that holds', async () => {
    const store = usePromptsLibraryStore()
    const [source] = (await store.savePrompts([{ title: 'A', text: 'draft', isBookmarked: true }])).unwrap()
    const first = (await createPromptVersion({ promptId: source!.id, title: 'A', text: 'one', changelog: 'Shorter' })).unwrap()
    await createPromptVersion({ promptId: source!.id, title: 'A', text: 'two' })
    // The older of two versions is made active, so a copy that simply took the newest one would
    // fail.
    await setActiveVersion({ promptId: source!.id, versionId: first.id })
    await setPromptTags(source!.id, ['work'])
    await store.reload()
    const file = (await store.promptsAsFile([source!.id])).unwrap()
    const { prompts: [copy] } = (await store.importPromptsFromClipboard(DEFAULT_ORPHANAGE_FOLDER_ID, file, refuse)).unwrap()
    expect(copy).toMatchObject({ text: 'draft', isBookmarked: true })
    // The row keeps its draft text, while the resolved prompt takes the text of the active
    // version. Both must survive the file.
    expect((await fetchResolvedPromptsLibraryPrompt(copy!.id)).unwrap().text).toBe('one')
    // The copy's versions get ids of their own, so these are left out. Everything else, times
    // included, has to be equal.
    const past = async (id: string) => (await fetchPromptVersions(id)).unwrap().map(({ id: _, promptId: __, ...version }) => version)
    expect(await past(copy!.id)).toEqual(await past(source!.id))
    expect((await fetchPromptTagsMap()).unwrap().get(copy!.id)).toEqual(['work'])
  })

  it('names an imported prompt without a title after its text, leaves out an icon and tags that are none, and asks before it gets variables', async () => {
    // One record covers several repairs: a blank title, tags that are null, and an icon whose name
    // is a number, next to an extra that must stay.
    const imported = await usePromptsLibraryStore().importPromptsFromClipboard(DEFAULT_ORPHANAGE_FOLDER_ID, '[{"title":" ","text":"First line\\nof {VORN_KEY}","tags":null,"extras":{"colorIcon":{"name":5},"kept":1}}]', refuse)
    const { title, text, extras } = imported.unwrap().prompts[0]!
    // As the question was answered with no, a blank now follows the brace of the placeholder.
    expect([title, text, extras]).toEqual(['First line', 'First line\nof { VORN_KEY}', { kept: 1 }])
  })

  // In the last case the first record is fine, yet the second lacks a text, and so neither may be
  // taken.
  it.each(['{"title":"one","text":""}', 'no JSON', '[1]', '[]', '[{"title":"fine","text":""},{"title":"no text"}]'])('takes nothing from %s', async (text) => {
    const store = usePromptsLibraryStore()
    expect((await store.importPromptsFromClipboard(DEFAULT_ORPHANAGE_FOLDER_ID, text, refuse)).isErr).toBe(true)
    expect(store.prompts.size).toBe(0)
  })
})

describe('ready-made prompts', () => {
  it('come with a first version that is not active', async () => {
    const entries = await fetchPromptsRegistry()
    const [first] = (await importOOTBPrompts(entries)).unwrap()
    expect(first).toMatchObject({ title: entries[0]!.act, folderId: DEFAULT_OOTB_FOLDER_ID, source: 'ootb', activeVersionId: null })
    // Stored tags come back sorted, hence the sorting of the expected ones.
    expect((await fetchPromptTagsMap()).unwrap().get(first!.id)).toEqual(entries[0]!.tags!.toSorted())
    expect((await fetchPromptVersions(first!.id)).unwrap()).toMatchObject([{ versionNumber: 1, text: first!.text }])
  })

  it('never send a placeholder that nobody has to fill', async () => {
    // Collects optional text variables without a default, each with its prompt's title, so that a
    // failure names the entry to mend.
    const open = (await fetchPromptsRegistry()).flatMap(({ act, prompt }) => extractPromptVariables(prompt).filter(({ type, required, defaultValue }) => type === 'text' && !required && !defaultValue).map(({ name }) => `${act}: ${name}`))
    expect(open).toEqual([])
  })

  it('are installed one after the other as the user\'s own', async () => {
    const store = usePromptsLibraryStore()
    // Not awaited yet: the pending titles are set before the first wait, so the next line can
    // already see both.
    const installing = installRegistryPrompts([{ act: 'A', prompt: 'a' }, { act: 'B', prompt: 'b' }])
    expect([store.isBulkInstallingDiscoverPrompts, store.bulkInstallPendingPromptIds]).toEqual([true, ['A', 'B']])
    expect(await installing).toEqual({ installed: 2, failed: 0 })
    expect([store.isBulkInstallingDiscoverPrompts, shape()]).toEqual([false, [['Misc', 'A', 'B']]])
  })

  // The cases are a given category without an icon, a category without a colour of its own, a
  // guess from a tag in capitals, and the fallback when nothing matches.
  it.each([
    [{ act: 'X', prompt: '', category: 'Legal' }, 'Legal', { name: 'tabler:checkbox', color: '#7c3aed' }],
    [{ act: 'X', prompt: '', category: 'Cooking', colorIcon: { name: 'a', color: '#123456' } }, 'Cooking', { name: 'a', color: '#123456' }],
    [{ act: 'X', prompt: '', tags: ['SQL'] }, 'Data', { name: 'tabler:database', color: '#3b82f6' }],
    [{ act: 'X', prompt: '' }, 'Productivity', { name: 'tabler:checkbox', color: '#14b8a6' }],
  ])('get a category with its colour (%#)', (entry, category, colorIcon) => {
    expect(normalizeRegistryPrompt(entry)).toMatchObject({ category, colorIcon })
  })
})

it('names a quick prompt after its first line', () => {
  // Ten times "word " makes 50 characters, and the first 40 are eight repeats. The last blank
  // stays because trimming comes before cutting.
  expect(deriveTitle(`\n\n ${'word '.repeat(10)}\nmore`)).toBe('word '.repeat(8))
  expect(deriveTitle('Short\nmore')).toBe('Short')
  // A line of dashes has no letter or digit, so the title comes from the next line, without its
  // indent.
  expect(deriveTitle('---\n name: a\n---')).toBe('name: a')
})
