/*
 * Checks that personas survive export and import, and what an import changes in data from
 * elsewhere. The workspace files are replaced by a test store, `storedFiles`, and the database is
 * opened anew for each test. `archiveOf` zips payloads by hand, so that they can hold what
 * `exportPersonas` would not write.
 */
import { strToU8, zipSync } from 'fflate'
import { beforeEach, expect, it, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { storedFiles } from '#test/testWorkspaceFiles.ts'
import { fetchAllAttachments, saveAttachments } from '../attachments/attachments.ts'
import { fetchPersonaTagNames, setPersonaTags } from '../tags/tags.ts'
import { exportPersonas, importPersonas } from './personaArchives.ts'
import { addPersona, listPersonas } from './personas.ts'
import { createPersonaVersion, deletePersonaVersion, listPersonaVersions, personaVersions, resolvePersonaVersion, setActivePersonaVersion } from './personaVersions.ts'

// Vitest moves this call above the imports, so the factory has to import its module itself.
vi.mock('../files/workspaceFiles.ts', async () => (await import('#test/testWorkspaceFiles.ts')).workspaceFiles)

const workspace = { slug: 'w' }
/**
 * Answers no whenever an import asks about variables.
 */
const refuse = async () => false
const providers = { ids: [], onForeign() {} }
beforeEach(async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  storedFiles.clear()
  await openTestWorkspaceDb()
})

it('carries a persona with its versions, tags and files into another workspace, beside one of the same name', async () => {
  await saveAttachments(['guide', 'salary'].map(id => ({ id, type: 'document', name: id, fileId: `${id}.txt` })))
  for (const name of ['guide.txt', 'salary.txt'])
    storedFiles.set(`workspaces/w/attachments/${name}`, new File(['text'], name))
  // The salary file was taken out of the persona, so it must not travel: one attachment and one
  // file are expected at the end.
  const partialSelectableAttachments = [{ id: 'guide', isSelected: true }, { id: 'salary', isSelected: false }]
  const ann = (await addPersona({ name: 'Ann', systemPrompt: { text: 'v1' }, partialSelectableAttachments })).unwrap()
  const [two, three] = [await createPersonaVersion({ ...ann, systemPrompt: { text: 'v2' } }, 'Second'), await createPersonaVersion(ann)].map(version => version.unwrap())
  await createPersonaVersion({ ...ann, systemPrompt: { text: 'v4' } })
  // Leaves the numbers 1, 2 and 4. The import must keep this gap and not count anew.
  await deletePersonaVersion(three!.id)
  await personaVersions.updateById(two!.id, { createdAt: '2025-01-01 00:00:00' })
  // The active version is not the newest one, so an import that simply took the latest would fail
  // the test.
  await setActivePersonaVersion(ann.id, two!.id)
  await setPersonaTags(ann.id, ['work'])
  const { archive } = (await exportPersonas((await listPersonas()).unwrap(), workspace)).unwrap()

  // An empty database and an empty file store play the part of the other workspace.
  await openTestWorkspaceDb()
  storedFiles.clear()
  // Takes the name 'Ann', so that the imported persona needs another.
  await addPersona({ name: 'Ann', systemPrompt: { text: 'mine' } })
  const [imported] = (await importPersonas(archive, workspace, refuse, providers)).unwrap()
  const stored = (await listPersonas()).unwrap().find(({ id }) => id === imported!.id)!
  expect(stored.name).not.toBe('Ann')
  // Three rows also show that the version which `addPersona` makes during the import was removed
  // again.
  expect((await listPersonaVersions(stored.id)).unwrap().map(({ versionNumber, changelog }) => [versionNumber, changelog])).toEqual([[4, null], [2, 'Second'], [1, null]])
  expect((await listPersonaVersions(stored.id)).unwrap()[1]!.createdAt).toBe('2025-01-01 00:00:00')
  const inForce = (await resolvePersonaVersion(stored)).unwrap()
  // Version 2 was named 'Ann' like its persona, so it must bear the new name too.
  expect([inForce.name, inForce.systemPrompt.text]).toEqual([stored.name, 'v2'])
  // The id is read from the database because restoring may give the file a new one.
  expect(inForce.partialSelectableAttachments).toEqual([{ id: (await fetchAllAttachments()).unwrap()[0]!.id, isSelected: true }])
  expect((await fetchPersonaTagNames()).unwrap().get(stored.id)).toEqual(['work'])
  expect(storedFiles.size).toBe(1)
})

/**
 * The folder and the capitals differ from what the export writes, and the payload must be found
 * all the same.
 */
const archiveOf = (personas: unknown[]) => new Blob([zipSync({ 'deep/PERSONAS.json': strToU8(JSON.stringify({ personas })) })])

it('asks before one from elsewhere gets the user\'s variables in any version, and gives it no files but its own', async () => {
  const theirs = { name: 'Theirs', systemPrompt: { text: 'Use {VORN_KEY}' }, extras: { attachmentsStudioDynamicSelection: { includeAllAttachments: true, folderIds: [] }, mood: 'calm' } }
  const archive = archiveOf([{ persona: theirs, versions: [{ ...theirs, versionNumber: 1 }], activeVersionNumber: 1 }])
  const ask = vi.fn(refuse)
  const [imported] = (await importPersonas(archive, workspace, ask, providers)).unwrap()
  // The version is checked beside the persona, since making it active would bring its content into
  // force.
  for (const row of [imported!, (await listPersonaVersions(imported!.id)).unwrap()[0]!])
    expect([row.systemPrompt.text, row.extras]).toEqual(['Use { VORN_KEY}', { mood: 'calm' }])
  // The variable occurs in the persona and in its version, yet the user is asked once.
  expect(ask).toHaveBeenCalledExactlyOnceWith([expect.stringMatching(/Theirs.*KEY/)])
})

it('reads archives that hold the personas alone, and refuses what is none', async () => {
  // An unreadable toolset choice becomes null, a file that is not in the archive is dropped, and
  // the foreign id gives way to a new one.
  expect((await importPersonas(archiveOf([{ name: 'Old', systemPrompt: { text: 'x' }, id: 'theirs', partialToolsetsInfo: { toolsetIds: 'odd' }, partialSelectableAttachments: [{ id: 'left behind' }], extras: { avatarImageDataUrl: 'https://elsewhere.example/me.png', mood: 'calm' } }]), workspace, refuse, providers)).unwrap()[0])
    .toMatchObject({ name: 'Old', activeVersionId: expect.any(String), partialToolsetsInfo: null, partialSelectableAttachments: [], extras: { avatarImageDataUrl: null, mood: 'calm' } })
  // A prompt of null and one without text both turn into an empty text.
  const withoutPrompt = archiveOf([{ name: 'Silent', systemPrompt: null }, { name: 'Empty', systemPrompt: { mode: 'append' } }])
  expect((await importPersonas(withoutPrompt, workspace, refuse, providers)).unwrap().map(({ systemPrompt }) => systemPrompt.text)).toEqual(['', ''])
  // A prompt that is a bare string is no object, which fails the whole archive.
  expect((await importPersonas(archiveOf([{ name: 'Bad', systemPrompt: 'x' }]), workspace, refuse, providers)).isErr).toBe(true)
  expect((await listPersonas()).unwrap().map(({ id }) => id)).not.toContain('theirs')
  // These are Old, Silent and Empty; the refused archive has added nothing.
  expect((await listPersonas()).unwrap()).toHaveLength(3)
})
