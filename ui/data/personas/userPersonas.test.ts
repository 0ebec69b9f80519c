/*
 * Runs the user persona functions against a workspace database that is opened before each test.
 * The helpers unwrap their results, so an unexpected error fails the test at once, while expected
 * errors are read from isErr. The tests follow the version in force through edits and deletions,
 * add memories at the same time, and check which folder a listing gives to personas without a
 * valid one.
 */
import type { UserPersonaContent } from './userPersonas.ts'
import { beforeEach, expect, it } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { DEFAULT_USER_PERSONA_ORPHANAGE_FOLDER_ID } from '../folders.ts'
import { savePersonaFolder } from './personaFolders.ts'
import { addUserPersona, addUserPersonaMemory, addUserPersonaVersion, deleteUserPersonaVersion, listUserPersonas, listUserPersonaVersions, setActiveUserPersonaVersion, updateUserPersonaVersion } from './userPersonas.ts'

beforeEach(openTestWorkspaceDb)

const content = (name: string): UserPersonaContent => ({ name, description: null, avatarImageDataUrl: null, avatarIconName: null, memories: [] })
const add = async (name: string, folderId?: string) => (await addUserPersona({ ...content(name), folderId })).unwrap()
const shown = async () => (await listUserPersonas()).unwrap()

it('shows a user persona as its version in force has it', async () => {
  const { id, activeVersionId } = await add('One')
  // Both additions run at once, so either may get number 2. What follows holds for both orders:
  // once 'Two' is deleted, 'Three' is newer than version 1, whether its number is 2 or 3.
  const [two, three] = (await Promise.all(['Two', 'Three'].map(name => addUserPersonaVersion(id, content(name))))).map(version => version.unwrap())
  expect([two!.versionNumber, three!.versionNumber].toSorted()).toEqual([2, 3])
  expect(await shown()).toMatchObject([{ name: 'One' }])

  await updateUserPersonaVersion(two!.id, content('Second'))
  expect(await shown()).toMatchObject([{ name: 'One' }])
  await setActiveUserPersonaVersion(id, two!.id)
  expect(await shown()).toMatchObject([{ name: 'Second' }])
  await deleteUserPersonaVersion(two!.id)
  expect(await shown()).toMatchObject([{ name: 'Three', activeVersionId: three!.id }])
  // The first version of the other persona still exists here, so it is refused for its owner and
  // not for being gone.
  expect((await setActiveUserPersonaVersion((await add('Other')).id, activeVersionId)).isErr).toBe(true)
})

it('remembers what two chats add at once, in the version in force alone', async () => {
  const { id, activeVersionId } = await add('Mara')
  await addUserPersonaVersion(id, content('Draft'))
  // Both kinds of quotes must survive the way through JSON and SQL.
  const memory = (title: string) => ({ id: title, type: 'note' as const, title, detail: 'It\'s "quoted"' })
  await Promise.all(['a', 'b'].map(title => addUserPersonaMemory(id, memory(title))))
  expect((await shown())[0]!.memories).toEqual([memory('a'), memory('b')])
  const versions = (await listUserPersonaVersions(id)).unwrap()
  // Newest first: the draft has no memories, and version 1, which is in force, has both.
  expect(versions.map(version => [version.id === activeVersionId, version.memories?.length])).toEqual([[false, 0], [true, 2]])
  expect((await addUserPersonaMemory('gone', memory('c'))).isErr).toBe(true)
})

it('finds a place for those without a folder of their own studio', async () => {
  await savePersonaFolder({ id: 'assistants', name: 'Assistants' })
  await savePersonaFolder({ id: 'mine', name: 'Mine', extras: { personaStudioScope: 'user' } })
  // 'B' names a folder that does not exist and 'C' one without the user scope, so both end up like
  // 'A', which names none.
  await Promise.all([add('A'), add('B', 'gone'), add('C', 'assistants'), add('D', 'mine')])
  expect((await shown()).map(({ folderId }) => folderId)).toEqual([...Array.from({ length: 3 }).fill(DEFAULT_USER_PERSONA_ORPHANAGE_FOLDER_ID), 'mine'])
})
