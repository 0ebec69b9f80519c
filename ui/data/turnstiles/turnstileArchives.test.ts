/*
 * Runs export and import of turnstile archives against a test database and a map that stands in
 * for the stored files. The tests cover the round trip into a second workspace, what an archive
 * from elsewhere may bring along, the choice of folder, and archives that must be refused as a
 * whole. Setup opens the database and empties the map before each test, and the round trip repeats
 * both midway to play the other workspace.
 */
import { strToU8, zipSync } from 'fflate'
import { beforeEach, expect, it, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { storedFiles } from '#test/testWorkspaceFiles.ts'
import { fetchAllAttachments, saveAttachments } from '../attachments/attachments.ts'
import { NewerArchiveError } from '../attachments/itemArchives.ts'
import { exportTurnstilesZip, importTurnstilesZip } from './turnstileArchives.ts'
import { fetchTurnstileFolders, saveTurnstileFolder, updateTurnstileFolder } from './turnstileFolders.ts'
import { addTurnstile, fetchTurnstiles } from './turnstiles.ts'

// Vitest hoists this call above the imports, so the archive code gets the mocked files too. The
// factory imports its module itself because the file's own imports are not ready at that time.
vi.mock('../files/workspaceFiles.ts', async () => (await import('#test/testWorkspaceFiles.ts')).workspaceFiles)

const workspace = { slug: 'w' }
const refuse = async () => false
/**
 * Models of provider `here` count as known, those of another one as foreign.
 */
const providers = { ids: ['here'], onForeign: vi.fn() }
beforeEach(async () => {
  // The refused archives log their validation errors, which would clutter the test output.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  storedFiles.clear()
  await openTestWorkspaceDb()
})

/**
 * Gives "folder/name" for each turnstile. The 13 digits that a taken name receives change with
 * each run, so they become `now`, and sorting makes the result independent of the query's order.
 */
async function listed(): Promise<string[]> {
  const folders = (await fetchTurnstileFolders()).unwrap()
  return (await fetchTurnstiles()).unwrap().map(({ name, folderId }) => `${folders.find(({ id }) => id === folderId)?.name}/${name.replace(/\d{13}/, 'now')}`).toSorted()
}

it('carries turnstiles with their folders and files into another workspace', async () => {
  await saveAttachments(['guide', 'salary'].map(id => ({ id, type: 'document', name: id, fileId: `${id}.txt` })))
  for (const name of ['guide.txt', 'salary.txt'])
    storedFiles.set(`workspaces/w/attachments/${name}`, new File(['text'], name))
  // One reference is ticked, one unticked, and one is ticked but has no attachment row. The first
  // alone should arrive with its file.
  const partialSelectableAttachments = [{ id: 'guide', isSelected: true }, { id: 'salary', isSelected: false }, { id: 'deleted since', isSelected: true }]
  const folder = (await saveTurnstileFolder({ name: 'Work' })).unwrap()
  const steps = [{ prompt: 'one', partialSelectableAttachments }, { isMeta: true as const, type: 'c' as const, repeat: 2 }]
  await addTurnstile({ name: 'Review', folderId: folder.id, entries: steps })
  await addTurnstile({ name: 'Plan', entries: [{ prompt: 'x' }] })
  // Plan was added without a folder and so lies in the built-in one. Renaming that shows below
  // that an import doesn't carry the name `Theirs` over the receiver's `Misc`.
  await updateTurnstileFolder((await fetchTurnstiles()).unwrap().find(({ name }) => name === 'Plan')!.folderId!, { name: 'Theirs' })
  const { archive } = (await exportTurnstilesZip((await fetchTurnstiles()).unwrap(), workspace)).unwrap()

  await openTestWorkspaceDb()
  storedFiles.clear()
  // Takes the name before the import, so the arriving Review must get another one, and creates the
  // built-in folder here.
  await addTurnstile({ name: 'Review', entries: [] })
  const imported = (await importTurnstilesZip(archive, workspace, refuse, providers)).unwrap()
  expect(await listed()).toEqual(['Misc/Plan', 'Misc/Review', 'Work/Review-now'])
  const [attachment] = (await fetchAllAttachments()).unwrap()
  // The reference must carry the id of the attachment row in this workspace, and the repeat step
  // must arrive unchanged.
  expect(imported.find(({ name }) => name !== 'Plan')!.entries).toEqual([{ prompt: 'one', partialSelectableAttachments: [{ id: attachment!.id, isSelected: true }] }, steps[1]])
  expect(storedFiles.size).toBe(1)
})

it('asks before one from elsewhere gets the user\'s variables, and gives it no files and models but its own', async () => {
  const prompt = 'Use {VORN_KEY}'
  const fallbackModelInfo = { id: 'm', providerId: 'here' }
  // The fallback model is known here and stays. The partial model belongs to `there`, and the
  // dynamic selection would reach for the receiver's own attachments, so both must go.
  const archive = new Blob([packed({ turnstiles: [{ name: 'Theirs', entries: [{ prompt, fallbackModelInfo, partialModelInfo: { id: 'm', providerId: 'there' }, partialAttachmentsStudioDynamicSelection: { includeAllAttachments: true, folderIds: [] } }] }] })])
  const ask = vi.fn(async () => false)
  // After a refusal the turnstile is still imported, but the space behind the brace keeps the
  // variable from being filled in.
  expect((await importTurnstilesZip(archive, workspace, ask, providers)).unwrap()[0]!.entries).toEqual([{ prompt: 'Use { VORN_KEY}', fallbackModelInfo }])
  expect(ask).toHaveBeenCalledExactlyOnceWith([expect.stringMatching(/Theirs.*KEY/)])
  // Counted before the second import, which is given the same mock.
  expect(providers.onForeign).toHaveBeenCalledOnce()
  expect((await importTurnstilesZip(archive, workspace, async () => true, providers)).unwrap()[0]!.entries).toEqual([{ prompt, fallbackModelInfo }])
})

it('puts them all into the folder that was asked for', async () => {
  const { id } = (await saveTurnstileFolder({ name: 'Here' })).unwrap()
  // The payload lies under another file name and is still found. It brings its own turnstile id,
  // which must not be taken over.
  const archive = new Blob([zipSync({ 'other.json': strToU8(JSON.stringify({ turnstiles: [{ id: 'theirs', name: 'A', folderId: 'f', entries: [{ prompt: '' }] }], folders: [{ id: 'f', name: 'There' }] })) })])
  expect((await importTurnstilesZip(archive, workspace, refuse, providers, id)).unwrap()[0]!.id).not.toBe('theirs')
  expect(await listed()).toEqual(['Here/A'])
  await importTurnstilesZip(archive, workspace, refuse, providers)
  // Without a target the archive's folder `There` is created. The name A is taken by the turnstile
  // in `Here`, so names are unique across folders.
  expect(await listed()).toEqual(['Here/A', 'There/A-now'])
  // An import leaves a folder the name that the user gave it.
  await updateTurnstileFolder('f', { name: 'Mine' })
  await importTurnstilesZip(archive, workspace, refuse, providers)
  expect(await listed()).toEqual(['Here/A', 'Mine/A-now', 'Mine/A-now'])
})

/**
 * The test further up can use this constant because its body runs after the module has loaded.
 */
const packed = (payload: unknown) => zipSync({ 'vorn.turnstiles/turnstiles.json': strToU8(JSON.stringify(payload)) })
const good = { name: 'Good', entries: [{ prompt: 'x' }] }
// The row with personas also has a version above 1, yet it fails for lack of turnstiles, as the
// shape is checked before the version. The last row has a valid shape and so reaches the version
// check with its own error class.
it.each([
  ['no archive', new Uint8Array([80, 75, 3, 4, 9, 9]), Error],
  ['half of one', packed({ turnstiles: [good] }).slice(0, 60), Error],
  ['that of other things', packed({ version: 2, personas: [good] }), Error],
  ['one with a damaged turnstile', packed({ turnstiles: [good, { name: 'Bad', entries: [{ isMeta: true, type: 'dance' }] }] }), Error],
  ['one without the attached file', packed({ turnstiles: [{ name: 'Bad', entries: [{ prompt: 'x', partialSelectableAttachments: [{ id: 'a' }] }] }] }), Error],
  ['one of a newer version', packed({ version: 9, turnstiles: [good] }), NewerArchiveError],
])('imports nothing from %s', async (_, bytes, kind) => {
  expect(await importTurnstilesZip(new Blob([bytes as Uint8Array<ArrayBuffer>]), workspace, refuse, providers)).toMatchObject({ error: expect.any(kind) })
  // Matters most for the row in which a good turnstile comes before the damaged one: the good one
  // must not be stored either.
  expect(await listed()).toEqual([])
})
