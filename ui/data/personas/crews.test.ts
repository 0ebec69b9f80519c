import { beforeEach, describe, expect, it } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { DEFAULT_CREW_ORPHANAGE_FOLDER_ID } from '../folders.ts'
import { deleteCrewFolder, saveCrewFolder } from './crewFolders.ts'
import { parseCrewMentions } from './crewMentions.ts'
import { addPersonaToCrew, createCrew, fetchCrews, orderCrewMembers } from './crews.ts'
import { addPersona, deletePersonaRecords } from './personas.ts'

describe('mentions', () => {
  it.each([
    ['hi @ann, and (@Bob)', ['Ann', 'Bob'], ['Ann', 'Bob']],
    ['@Bob @Ann @bob', ['Ann', 'Bob'], ['Bob', 'Ann']],
    ['@Ann Marie and again @Ann Marie', ['Ann', 'Ann Marie'], ['Ann Marie']],
    ['@Ann @Ann Marie', ['Ann', 'Ann Marie'], ['Ann', 'Ann Marie']],
    ['@Anna, me@ann.org, @@Ann', ['Ann'], []],
    ['@Max @Maxine', ['Max', 'max', 'Maxine', ' '], ['Maxine']],
    ['İ @Ann\'s', ['Ann'], ['Ann']],
    ['これは@校閲者さん、見て。@Annさんも，@編集長', ['校閲者', 'Ann', '編集', '編集長'], ['校閲者', 'Ann', '編集長']],
    ['＠田中先生、見て', ['田中先生'], ['田中先生']],
    ['@민수야, 봐', ['민수'], ['민수']],
    ['¿@Ana, „@Bo“ und @Cy’s …@Di…', ['Ana', 'Bo', 'Cy', 'Di'], ['Ana', 'Bo', 'Cy', 'Di']],
    ['@Ann/package x/@Ann @Ann_b', ['Ann'], []],
  ])('%s', (prompt, names, expected) => {
    expect(parseCrewMentions(prompt, names.map(name => ({ personaId: name, persona: { name } })))).toEqual(expected)
  })
})

describe('crews', () => {
  beforeEach(openTestWorkspaceDb)
  const add = async (name: string) => (await addPersona({ name, systemPrompt: { text: name } })).unwrap().id
  // Looks at the first crew alone, which is enough where a test makes just one.
  const turns = async () => (await fetchCrews()).unwrap()[0]!.personas.map(({ personaId }) => personaId)

  it('keep the order of their members', async () => {
    const [ann, bob, cid] = [await add('Ann'), await add('Bob'), await add('Cid')]
    const { id } = (await createCrew({ name: 'Crew', personaIds: [bob, ann] })).unwrap()
    await addPersonaToCrew(id, cid)
    expect(await turns()).toEqual([bob, ann, cid])
    // Takes the ids of the places in the crew, not those of the personas. Reversed, cid gets rank
    // 0, ann 1 and bob 2.
    await orderCrewMembers((await fetchCrews()).unwrap()[0]!.personas.map(member => member.id).reverse())
    expect(await turns()).toEqual([cid, ann, bob])
    // Ranks 0 and 2 remain, and the gap does not disturb the order.
    await deletePersonaRecords([ann])
    expect(await turns()).toEqual([cid, bob])
  })

  it('exist with all their members or not at all', async () => {
    // No persona has the id 'gone', so storing the members fails and the crew must not remain
    // either.
    expect((await createCrew({ name: 'Crew', personaIds: [await add('Ann'), 'gone'] })).isErr).toBe(true)
    expect((await fetchCrews()).unwrap()).toEqual([])
  })

  it('are kept where every list shows them when their folder has gone meanwhile', async () => {
    expect((await createCrew({ name: 'Crew', folderId: 'gone' })).unwrap().folderId).toBe(DEFAULT_CREW_ORPHANAGE_FOLDER_ID)
  })

  it('go with their folder', async () => {
    const { id: folderId } = (await saveCrewFolder({ name: 'Work' })).unwrap()
    await createCrew({ name: 'Gone', folderId, personaIds: [await add('Ann')] })
    // Without a folder this one lands in the orphanage folder, out of reach of the deletion.
    await createCrew({ name: 'Stays' })
    await deleteCrewFolder(folderId)
    expect((await fetchCrews()).unwrap().map(({ name }) => name)).toEqual(['Stays'])
  })
})
