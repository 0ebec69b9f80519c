/*
 * Checks personas, their versions and their folders through the same functions that the program
 * calls, on a test database opened before each test. The central question is which prompt text a
 * persona answers with after edits, imports and deletions, so the tests use short markers such as
 * 'ONE' and 'TWO' and read them back through the resolved version. Refusals are compared by their
 * exact message.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { Result } from '#ui/core/result.ts'
import { saveAttachments } from '../attachments/attachments.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { DEFAULT_PERSONA_ORPHANAGE_FOLDER_ID } from '../folders.ts'
import { schemaPersonas } from '../schema/schema.ts'
import { fetchPersonaTagNames, setPersonaTags } from '../tags/tags.ts'
import { contextOf, findMissingContext } from './missingContext.ts'
import { deletePersonaFolder, listPersonaFolders, savePersonaFolder, updatePersonaFolder } from './personaFolders.ts'
import { addPersona, clonePersonaRecord, deletePersonaRecords, installRegistryPersonas, listPersonas, updatePersonaRecord, upsertPersonaRecordByName } from './personas.ts'
import { createPersonaVersion, deletePersonaVersion, importPersonaVersions, listPersonaVersions, resolvePersonaVersion, setActivePersonaVersion } from './personaVersions.ts'

beforeEach(openTestWorkspaceDb)

const prompt = (text: string) => ({ text, mode: 'replace' as const })
const add = async (name: string, text = 'ONE') => (await addPersona({ name, systemPrompt: prompt(text) })).unwrap()
/**
 * Reads the stored row again instead of taking one from the test, since rows returned earlier
 * still carry the old `activeVersionId`.
 */
const textInForce = async (id: string) => (await resolvePersonaVersion((await listPersonas()).unwrap().find(persona => persona.id === id)!)).unwrap().systemPrompt.text
/**
 * Gives undefined for a success, so one helper can expect a refusal as well as its absence.
 */
const messageOf = async (result: Promise<{ isErr: boolean, error?: Error }>) => (await result).error?.message

describe('versions of a persona', () => {
  it('answers in the active one, else in the newest', async () => {
    const writer = await add('Writer')
    // Changes only the persona row. The first version still holds 'ONE' and stays active, which is
    // why 'ONE' is expected below even after two more versions exist.
    const edited = (await updatePersonaRecord(writer.id, { systemPrompt: prompt('TWO') })).unwrap()
    // Two at once get two numbers.
    const [two, three] = await Promise.all([createPersonaVersion(edited), createPersonaVersion({ ...edited, systemPrompt: prompt('THREE') })])
    // Which of the two calls gets 2 is left open, hence the sorting.
    expect([two.unwrap().versionNumber, three.unwrap().versionNumber].sort()).toEqual([2, 3])
    expect(await textInForce(writer.id)).toBe('ONE')

    await setActivePersonaVersion(writer.id, null)
    // For the same reason the newest may be 'TWO' or 'THREE', so the expected text is taken from
    // the head of the list.
    expect(await textInForce(writer.id)).toBe((await listPersonaVersions(writer.id)).unwrap()[0]!.systemPrompt.text)
    await setActivePersonaVersion(writer.id, two.unwrap().id)
    expect(await textInForce(writer.id)).toBe('TWO')

    await deletePersonaVersion(two.unwrap().id)
    // Left are 'ONE' with number 1 and 'THREE' with 2 or 3, so 'THREE' is the newest either way.
    expect(await textInForce(writer.id)).toBe('THREE')
    for (const { id } of (await listPersonaVersions(writer.id)).unwrap())
      await Result.orThrow(deletePersonaVersion(id))
    // With no version left the persona row itself counts, and that was edited to 'TWO' at the
    // start.
    expect(await textInForce(writer.id)).toBe('TWO')
  })

  it('belongs to its own persona', async () => {
    const [ann, bob] = [await add('Ann'), await add('Bob')]
    // The id belongs to an existing version, so it is the owner that gets refused. 'gone' in the
    // next case already fails at the lookup.
    expect(await messageOf(setActivePersonaVersion(ann.id, bob.activeVersionId))).toBe('Version does not belong to this persona')
    expect(await messageOf(setActivePersonaVersion(ann.id, 'gone'))).toBe('Version not found')
  })

  it('keeps its number when it comes from elsewhere', async () => {
    const { id } = await add('Ann', 'mine')
    // Out of order, with gaps, and clear of number 1, which `add` has already used. Making 5
    // active while 9 is the newest shows that the pointer decides.
    const rows = [5, 2, 9].map(versionNumber => ({ versionNumber, name: 'Ann', systemPrompt: prompt(`v${versionNumber}`) }))
    expect((await importPersonaVersions(id, rows, 5)).unwrap().map(row => row.versionNumber)).toEqual([2, 5, 9])
    expect(await textInForce(id)).toBe('v5')
  })
})

describe('personas', () => {
  it('of a known name get a version that does not hold yet', async () => {
    const entry = { name: 'Clerk', icon: 'tabler:user', description: '' }
    const [first] = (await installRegistryPersonas([{ ...entry, systemPrompt: 'ONE' }])).unwrap()
    // The same name leads to the same persona: its row now says 'TWO' and a second version is
    // stored, but the first remains active.
    const again = (await upsertPersonaRecordByName({ name: 'Clerk', systemPrompt: prompt('TWO') })).unwrap()
    expect(again.id).toBe(first!.id)
    expect((await listPersonaVersions(again.id)).unwrap()).toHaveLength(2)
    expect(await textInForce(again.id)).toBe('ONE')
    // The second call gave no description, so the stored empty string has to survive.
    expect(again.description).toBe('')
  })

  it('are copied with their tags', async () => {
    const writer = await add('Writer')
    await setPersonaTags(writer.id, [' Research'])
    const clone = (await clonePersonaRecord(writer)).unwrap()
    // The suffix is `Date.now()`, which has 13 digits.
    expect(clone.name).toMatch(/^Writer \d{13}$/)
    expect((await fetchPersonaTagNames()).unwrap().get(clone.id)).toEqual(['research'])
    // Deleting the original proves that the copy has a version of its own.
    await deletePersonaRecords([writer.id])
    expect(await textInForce(clone.id)).toBe('ONE')
  })

  it('without a folder or a name that can be shown', async () => {
    const ann = await add('Ann')
    expect(ann.folderId).toBe(DEFAULT_PERSONA_ORPHANAGE_FOLDER_ID)
    // Without a `where` this empties the folder of every persona, here just the one. The next
    // listing has to put it back into "Misc".
    await getWorkspaceDb().update(schemaPersonas).set({ folderId: null })
    expect((await listPersonas()).unwrap()[0]!.folderId).toBe(DEFAULT_PERSONA_ORPHANAGE_FOLDER_ID)
    // Two spaces are trimmed to nothing, which is below the minimum length of 1.
    expect((await addPersona({ name: '  ', systemPrompt: prompt('') })).isErr).toBe(true)
  })
})

describe('persona folders', () => {
  // Builds the chain a > b > c in the assistant studio, and one folder of the user studio beside
  // it.
  beforeEach(async () => {
    await savePersonaFolder({ id: 'a', name: 'A' })
    await savePersonaFolder({ id: 'b', name: 'B', folderParentId: 'a' })
    await savePersonaFolder({ id: 'c', name: 'C', folderParentId: 'b' })
    await savePersonaFolder({ id: 'user', name: 'U', extras: { personaStudioScope: 'user' } })
  })

  // Putting 'a' below 'c' would close a circle. The undefined message in the last case means that
  // the move to the top succeeds.
  it.each([
    ['a', { folderParentId: 'c' }, 'A folder cannot be moved into itself or one of its subfolders.'],
    ['a', { folderParentId: 'user' }, 'Choose a parent folder in the same Persona Studio.'],
    ['a', { extras: { personaStudioScope: 'user' } }, 'A folder and its children must belong to the same Persona Studio.'],
    ['c', { folderParentId: null }, undefined],
  ])('%s with %o', async (id, changes, message) => {
    expect(await messageOf(updatePersonaFolder(id, changes))).toBe(message)
  })

  it('take their personas along and leave their subfolders', async () => {
    await addPersona({ name: 'Ann', systemPrompt: prompt(''), folderId: 'b' })
    // 'b' is in the middle of the chain: it holds Ann and is the parent of 'c', so one call shows
    // both effects.
    await deletePersonaFolder('b')
    expect((await listPersonas()).unwrap()).toEqual([])
    expect((await listPersonaFolders()).unwrap().find(({ id }) => id === 'c')!.folderParentId).toBeNull()
  })
})

it('finds what a persona brings along and is not here', async () => {
  await saveAttachments([{ id: 'guide', type: 'document', name: 'Guide', fileId: 'guide.txt' }])
  // Only 'guide' was stored above, so 'lost' must be reported and 'guide' must not.
  const partialSelectableAttachments = [{ id: 'guide', isSelected: true }, { id: 'lost', isSelected: true }]
  const persona = (await addPersona({ name: 'Ann', systemPrompt: prompt('x'), partialSelectableAttachments, partialToolsetsInfo: { toolsetIds: ['elsewhere'] } })).unwrap()
  expect(await findMissingContext(contextOf(persona))).toEqual(['lost', 'elsewhere'])
})
