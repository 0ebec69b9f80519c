/*
 * Runs the prompt library's folders, prompts, versions and remembered variable values against a
 * test workspace database instead of mocks. The database is opened anew before each test, and the
 * expected lists and counts rely on it being empty then. Most steps go through the exported
 * functions and unwrap their Results; direct access to the tables is kept for states those
 * functions would refuse and for counting rows.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { DEFAULT_ORPHANAGE_FOLDER_ID } from '../folders.ts'
import { schemaPromptsLibraryFolders as folders, schemaPromptsLibraryPrompts as prompts } from '../schema/schema.ts'
import { deletePromptsLibraryFolder, fetchPromptsLibraryFolders, savePromptsLibraryFolder, updatePromptsLibraryFolder } from './promptFolders.ts'
import { deletePromptsLibraryPrompts, fetchPromptsLibraryPrompts, fetchResolvedPromptsLibraryPrompt, saveNewPromptsLibraryPrompt, upsertPromptByTitle } from './prompts.ts'
import { fetchPromptVariableValues, savePromptVariableValues } from './promptVariableValues.ts'
import { createPromptVersion, deletePromptVersion, fetchPromptVersions, setActiveVersion } from './promptVersions.ts'

// Outer hooks run before those inside a describe, so the rows saved there land in the newly opened
// database.
beforeEach(openTestWorkspaceDb)

/**
 * Gives undefined for a success, which is what the allowed move in the table below expects.
 */
const messageOf = async (result: Promise<{ isErr: boolean, error?: Error }>) => (await result).error?.message

describe('folders', () => {
  // Builds the chain a, b, c from the top down, as a folder can only be saved into a parent that
  // is already there.
  beforeEach(async () => {
    await savePromptsLibraryFolder({ id: 'a', name: 'A' })
    await savePromptsLibraryFolder({ id: 'b', name: 'B', folderParentId: 'a' })
    await savePromptsLibraryFolder({ id: 'c', name: 'C', folderParentId: 'b' })
  })

  // The cases are a move into a subfolder, into itself, into a missing folder, and to the top,
  // which is allowed.
  it.each([
    ['a', 'c', 'A folder cannot be moved into itself or one of its subfolders.'],
    ['a', 'a', 'A folder cannot be moved into itself or one of its subfolders.'],
    ['b', 'gone', 'The destination folder no longer exists.'],
    ['c', null, undefined],
  ])('%s moves to %s', async (id, folderParentId, message) => {
    expect(await messageOf(updatePromptsLibraryFolder(id, { folderParentId }))).toBe(message)
  })

  it('all show, also those that lie in each other', async () => {
    // Without a where clause this changes all three rows: b becomes its own parent, and a and c
    // hang below it. It is written straight to the table because updatePromptsLibraryFolder would
    // refuse it.
    await getWorkspaceDb().update(folders).set({ folderParentId: 'b' })
    const tree = (await fetchPromptsLibraryFolders()).unwrap()
    // All three stand at the top without children, the newest first.
    expect(tree.map(({ id, childrenFolders }) => [id, childrenFolders.length])).toEqual([['c', 0], ['b', 0], ['a', 0]])
  })

  it('go with all that lies in them', async () => {
    // Saving does not check the folder, so "other" can point to one that does not exist. It has to
    // survive the deletion of b, while "deep" goes with c, two levels below a.
    await saveNewPromptsLibraryPrompt([{ id: 'deep', title: 'x', text: '', folderId: 'c' }, { id: 'other', title: 'y', text: '', folderId: 'gone' }])
    expect((await deletePromptsLibraryFolder('b')).unwrap()).toEqual({ folderIds: ['b', 'c'], promptIds: ['deep'] })
    // A prompt whose folder is gone turns up in "Misc".
    expect((await fetchPromptsLibraryPrompts()).unwrap()).toMatchObject([{ id: 'other', folderId: DEFAULT_ORPHANAGE_FOLDER_ID }])
  })
})

it('stores thousands of prompts at once, or none', async () => {
  const rows = Array.from({ length: 5000 }, (_, index) => ({ title: `Prompt ${index}`, text: 'text' }))
  expect((await saveNewPromptsLibraryPrompt(rows)).unwrap()).toHaveLength(5000)
  // The second row repeats the id of the first, so the insert fails as a whole and "fine" must not
  // stay behind.
  expect((await saveNewPromptsLibraryPrompt([{ id: 'x', title: 'fine', text: '' }, { id: 'x', title: 'twice', text: '' }])).isErr).toBe(true)
  // The missing text is caught by the schema, before any insert.
  expect((await saveNewPromptsLibraryPrompt([{ title: 'no text' } as never])).isErr).toBe(true)
  // Still 5000, so neither failed call left a row.
  expect(await getWorkspaceDb().$count(prompts)).toBe(5000)
})

it('replaces a prompt only within its folder', async () => {
  // The folders a and b are not created here; for the match only the stored folderId counts.
  const first = (await upsertPromptByTitle({ title: 'Same', text: '1', folderId: 'a' })).unwrap()
  const other = (await upsertPromptByTitle({ title: 'Same', text: '2', folderId: 'b' })).unwrap()
  expect(other.id).not.toBe(first.id)
  // Title and folder both match the first prompt, so its row is changed and keeps its id.
  expect((await upsertPromptByTitle({ title: 'Same', text: '3', folderId: 'a' })).unwrap()).toMatchObject({ id: first.id, text: '3' })
})

describe('versions', () => {
  const save = async (text: string, promptId = 'p') => (await createPromptVersion({ promptId, title: 'P', text })).unwrap()
  const textOf = async (id: string) => (await fetchResolvedPromptsLibraryPrompt(id)).unwrap().text
  // The second prompt, q, is there to show that numbers and active versions do not mix between
  // prompts.
  beforeEach(() => saveNewPromptsLibraryPrompt([{ id: 'p', title: 'P', text: 'own' }, { id: 'q', title: 'Q', text: '' }]))

  it('get numbers of their own, also when saved at once', async () => {
    // Which text gets which number is open when the saves run together, so the numbers are
    // compared and not the texts.
    await Promise.all([save('a'), save('b'), save('c'), save('x', 'q')])
    const [last, middle] = (await fetchPromptVersions('p')).unwrap()
    expect([last!.versionNumber, middle!.versionNumber]).toEqual([3, 2])
    await deletePromptVersion(middle!.id)
    // Two versions are left, numbers 1 and 3. Counting rows would give 3 again, which is taken;
    // the next number has to be 4.
    expect((await save('d')).versionNumber).toBe(4)
  })

  it('get the text that takes the place of their prompt', async () => {
    await save('first')
    // The null folder matches p, which was saved without one. The version "first" would win over
    // the prompt's own text, so "replaced" shows up only if the version was rewritten too.
    await upsertPromptByTitle({ title: 'P', text: 'replaced', folderId: null })
    expect(await textOf('p')).toBe('replaced')
  })

  it('give the prompt its text: the active one, else the newest, else its own', async () => {
    expect(await textOf('p')).toBe('own')
    // The awaits run one after the other, so "second" surely gets the higher number.
    const [first] = [await save('first'), await save('second')]
    expect(await textOf('p')).toBe('second')
    await setActiveVersion({ promptId: 'p', versionId: first.id })
    expect(await textOf('p')).toBe('first')
    await deletePromptVersion(first.id)
    // The active version is gone, and the newest one left takes over.
    expect(await textOf('p')).toBe('second')
    // The version "third" belongs to p, so q may not use it.
    expect(await messageOf(setActiveVersion({ promptId: 'q', versionId: (await save('third')).id }))).toBe('Version does not belong to this prompt')
    expect(await messageOf(setActiveVersion({ promptId: 'p', versionId: 'gone' }))).toBe('Version not found')
    expect((await setActiveVersion({ promptId: 'p', versionId: null })).isOk).toBe(true)
  })
})

it('remembers the last value of each variable until its prompt goes', async () => {
  await saveNewPromptsLibraryPrompt([{ id: 'p', title: 'P', text: '' }])
  expect((await savePromptVariableValues('p', {})).unwrap()).toEqual([])
  await savePromptVariableValues('p', { name: 'Ann', tone: 'kind' })
  // Leaves tone out, which must keep its value from the call before.
  await savePromptVariableValues('p', { name: 'Bo' })
  expect((await fetchPromptVariableValues('p')).unwrap()).toEqual({ name: 'Bo', tone: 'kind' })
  await deletePromptsLibraryPrompts(['p'])
  // The remembered values have gone with the prompt.
  expect((await fetchPromptVariableValues('p')).unwrap()).toEqual({})
})
