// @vitest-environment happy-dom
import type { AttachmentRow } from '#ui/data/schema/schema.ts'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { effectScope, nextTick, shallowRef } from 'vue'
import { useRouter } from 'vue-router'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { storedFiles } from '#test/testWorkspaceFiles.ts'
import { Result } from '#ui/core/result.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { fetchAttachmentsStudioFolders, saveAttachmentsStudioFolder } from '#ui/data/attachments/attachmentFolders.ts'
import { fetchAllAttachments, fetchAttachmentsByIds, saveAttachments, updateAttachmentMetadata } from '#ui/data/attachments/attachments.ts'
import { onAttachmentsChanged } from '#ui/data/attachments/attachmentsChanged.ts'
import { useMediaSessions } from '../attachments/useMediaSessions.ts'
import { parseAddresses } from './addToLibrary.ts'
import { useContextLibrary } from './contextLibrary.ts'
import { downloadNameOf, uniqueName } from './downloadNames.ts'
import { findAssociations } from './findAssociations.ts'
import { DEFAULT_LIST_SETTINGS, listItems } from './listedItems.ts'
import { useContextActions } from './useContextActions.ts'
import { useDescriptionDraft } from './useDescriptionDraft.ts'

// The factory imports its replacement itself because vi.mock() is hoisted above the imports. The
// storedFiles cleared below come from the same helper module.
vi.mock('#ui/data/files/workspaceFiles.ts', async () => (await import('#test/testWorkspaceFiles.ts')).workspaceFiles)
// The rest of vue-router stays real; only useRouter is a bare mock, which a test fills with its
// own router.
vi.mock('vue-router', async original => ({ ...await original<object>(), useRouter: vi.fn() }))
// Consent is given at once. The promise of onConfirm is passed back, so awaiting an action such as
// deleteFolders() also awaits the deletion itself.
vi.mock('#ui/kit/overlays/useConfirmDialogs.ts', () => ({ useConfirmDialogs: () => ({ confirmDelete: ({ onConfirm }: { onConfirm: () => unknown }) => onConfirm() }) }))

let scope = effectScope()
// Each test gets its own scope, since a stopped one cannot run anything again, and starts with no
// files, a new Pinia and a freshly opened database.
beforeEach(async () => {
  storedFiles.clear()
  scope = effectScope()
  setActivePinia(createPinia())
  await openTestWorkspaceDb()
})
afterEach(() => {
  // Disposes of the watchers and listeners that a test began in the scope. One test stops the
  // scope itself; stopping it twice does no harm.
  scope.stop()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/**
 * The id doubles as name and file id. The given row is spread last, so a test can override each
 * default, such as the type.
 */
const store = async (row: Partial<AttachmentRow> & { id: string }) => (await saveAttachments([{ type: 'document', name: row.id, fileId: row.id, ...row }])).unwrap()[0]!
const storedRow = async (id: string) => (await fetchAttachmentsByIds([id])).unwrap()[0]!

describe('the library on screen', () => {
  it('shows what was added and deleted while it was read', async () => {
    const [old] = [await store({ id: 'old' })]
    const library = scope.run(useContextLibrary)!
    // Not awaited yet on purpose: the next item has to be stored while this read is under way.
    const loading = library.load()
    await store({ id: 'new' })
    await loading
    // Sorted because only the presence of both items matters, not which of them reached the map
    // first.
    expect([...library.items.value.keys()].sort()).toEqual(['new', old.id])
  })

  it('deletes a folder with all that lies below it, however deep', async () => {
    let parentId: string | null = null
    // Builds a chain from Level 0 down to Level 8 with one item in each folder; every new folder
    // becomes the parent of the next.
    for (let depth = 0; depth < 9; depth++) {
      const folder: { id: string } = (await saveAttachmentsStudioFolder({ name: `Level ${depth}`, folderParentId: parentId })).unwrap()
      await store({ id: `item ${depth}`, folderId: folder.id })
      parentId = folder.id
    }
    await store({ id: 'elsewhere' })
    const library = scope.run(useContextLibrary)!
    await library.load()
    const root = [...library.folders.value.values()].find(({ name }) => name === 'Level 0')!
    // Only the top folder is named, so the eight below it have to be found by the deletion.
    await scope.run(() => useContextActions(library))!.deleteFolders([root.id])
    expect((await fetchAllAttachments()).unwrap().map(({ id }) => id)).toEqual(['elsewhere'])
    // Misc was not made by this test, and it has to survive.
    expect((await fetchAttachmentsStudioFolders()).unwrap().map(({ name }) => name)).toEqual(['Misc'])
    // The library has to drop the deleted items by itself, as load() is not called again.
    expect([...library.items.value.keys()]).toEqual(['elsewhere'])
  })
})

describe('descriptions that are being written', () => {
  // Plays the part of the open form: when the stored row changes, shown is replaced, and the draft
  // sees the new row just as it would on screen. Only the first row of a change is looked at,
  // which is enough for one attachment.
  const edit = async (row: AttachmentRow) => {
    const shown = shallowRef(row)
    scope.run(() => onAttachmentsChanged(([changed]) => changed?.id === row.id && (shown.value = changed)))
    return scope.run(() => useDescriptionDraft(() => shown.value))!.draft
  }

  it('keep what is typed while they are saved, spaces too', async () => {
    const draft = await edit(await store({ id: 'a' }))
    draft.shortDescription = 'red '
    // The save starts 500 ms after the last change, so the wait is longer than the default of
    // waitFor(). What is stored is trimmed: "red " arrives as "red".
    await vi.waitFor(async () => expect(await storedRow('a')).toMatchObject({ shortDescription: 'red' }), 2000)
    // Lets the draft's watcher handle the saved row before typing goes on. If it copied "red" over
    // "red ", the next step would give "redcar".
    await nextTick()
    draft.shortDescription += 'car'
    expect(draft.shortDescription).toBe('red car')
    await vi.waitFor(async () => expect(await storedRow('a')).toMatchObject({ shortDescription: 'red car' }), 2000)
  })

  it('are saved when another attachment is opened at once, and take over what a model wrote in other fields', async () => {
    const draft = await edit(await store({ id: 'a', longDescription: 'Old' }))
    draft.shortDescription = 'Mine'
    // Writes all three fields while "Mine" is still unsaved. The short description differs from
    // its stored value and is kept; the other two are untouched and take the new values.
    await Result.orThrow(updateAttachmentMetadata({ attachmentId: 'a', shortDescription: 'Model', longDescription: 'Model', tags: ['new'] }))
    await nextTick()
    expect(draft).toEqual({ shortDescription: 'Mine', longDescription: 'Model', tags: ['new'] })
    // Stopping the scope stands for closing the form, which saves at once instead of waiting out
    // the delay.
    scope.stop()
    await vi.waitFor(async () => expect(await storedRow('a')).toMatchObject({ shortDescription: 'Mine', longDescription: 'Model' }))
  })
})

it('tells who uses an attachment, though one room cannot answer', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const holder = { label: '', icon: '', remove: vi.fn(), removeAll: vi.fn() }
  const closeRoom = openRoomForTest({ attachmentHolders: [
    { ...holder, id: 'later', order: 2, find: async () => [{ id: 'p', name: 'Preset', extras: { index: 1 } }] },
    { ...holder, id: 'broken', order: 1, find: () => Promise.reject(new Error('No such table')) },
    { ...holder, id: 'first', order: 0, find: async id => [{ id: 's', name: `Uses ${id}` }] },
  ] })
  // The holders are registered as 2, 1, 0 but answer by their order. The one that rejects adds
  // nothing and does not hold back the others; extras appear only where a holder gave them.
  expect(await findAssociations('a')).toEqual([{ holder: 'first', id: 's', name: 'Uses a' }, { holder: 'later', id: 'p', name: 'Preset', extras: { index: 1 } }])
  closeRoom()
})

describe('the list', () => {
  // The length of the id sets the day of creation: "a" is from the 1st, "bb" from the 2nd and
  // "ccc" from the 3rd. Newest first is therefore ccc, bb, a.
  const item = (id: string, values: Partial<AttachmentRow> = {}) => ({ id, name: id, type: 'document', processingStatus: 'notProcessed', createdAt: `2026-01-0${id.length}T00:00:00Z`, ...values }) as AttachmentRow
  const items = [item('a', { tags: ['Outage'] }), item('bb', { extras: { isStarred: true }, type: 'image' }), item('ccc', { processingStatus: 'processed', metadata: { url: 'https://parrots.test' } })]
  // The search for " parrots " begins in the folder that holds only "a", yet finds "ccc" by the
  // address in its metadata: a search leaves the folder, and spaces around it do not count.
  it.each([
    ['everything, the newest first', { section: 'all' }, ['ccc', 'bb', 'a']],
    ['a folder', { section: 'folder' }, ['a']],
    ['favorites', { section: 'favorites' }, ['bb']],
    ['what is found in the whole library', { section: 'folder', search: ' parrots ' }, ['ccc']],
    ['tags that are found', { section: 'all', search: 'outage a' }, ['a']],
    ['only what is offered', { section: 'all', offered: ['image'] as const }, ['bb']],
    ['what is not described yet, by name', { section: 'all', settings: { ...DEFAULT_LIST_SETTINGS, metadata: 'missing', sortBy: 'name', direction: 'asc' } as const }, ['a', 'bb']],
  ])('shows %s', (_, query, ids) => {
    // The query is spread last, so a case replaces the empty search or the default settings only
    // where it names them.
    expect(listItems({ items, inFolder: [items[0]!], search: '', settings: DEFAULT_LIST_SETTINGS, ...query }).map(({ id }) => id)).toEqual(ids)
  })
})

// The content decides together with the name. Plain text under a PDF name gains .txt, while bytes
// that begin like a PDF keep the name. The GIF signature gives a picture its extension, and a
// slash becomes a hyphen.
it.each([
  ['the text of a document', { name: 'report.pdf', type: 'document' }, 'Parrots', 'report.pdf.txt'],
  ['a PDF that was stored as it is', { name: 'report.pdf', type: 'document' }, '%PDF-1.7', 'report.pdf'],
  ['a text', { name: 'a/b.md', type: 'document' }, '# Parrots', 'a-b.md'],
  ['a page', { name: 'Parrots.com', type: 'webpage' }, 'Parrots', 'Parrots.com.txt'],
  ['a picture that a model has made', { name: 'Red fox v1', type: 'image' }, 'GIF89a', 'Red fox v1.gif'],
] as const)('names the download of %s for what it is', async (_, row, content, name) => {
  expect(await downloadNameOf({ ...row, fileId: 'x' }, new Blob([content]))).toBe(name)
})

it('gives each file of an archive a name of its own', () => {
  const taken = new Set<string>()
  // Case is ignored when names are compared: "A.txt" clashes with "a.txt" and becomes "A (2).txt".
  // The third file then finds 2 taken as well and gets 3. uniqueName() itself adds to the set.
  expect(['a.txt', 'A.txt', 'a.txt', 'a'].map(name => uniqueName(name, taken))).toEqual(['a.txt', 'A (2).txt', 'a (3).txt', 'a'])
})

// Commas, spaces and line breaks all separate addresses. A repeated one is listed once, a bare www
// gets https, and a file address or, for videos, another site is left out.
it.each([
  ['webpage', 'https://a.test/x, www.b.test/y\nsee https://a.test/x file:///etc/passwd', ['https://a.test/x', 'https://www.b.test/y']],
  ['youTubeLink', 'https://youtu.be/abcdefghijk https://a.test', ['https://youtu.be/abcdefghijk']],
] as const)('finds the addresses for a %s in a pasted text', (kind, text, addresses) => {
  expect(parseAddresses(text, kind)).toEqual(addresses)
})

it('offers to begin a media session with a picture, once a room has such sessions', async () => {
  const push = vi.fn()
  // The bare mock returns undefined, so the router is supplied before useMediaSessions() is
  // called.
  vi.mocked(useRouter).mockReturnValue({ push } as never)
  const { entryFor } = useMediaSessions()
  const picture = await store({ id: 'p', type: 'image' })
  expect(entryFor(picture).visible).toBe(false)
  const closeRoom = openRoomForTest({
    conversationKinds: [{ id: 'media', storedType: 'imageStudio', mnemonic: 'is', icon: '', order: 1 }],
    answers: { findProjectForNewConversation: async () => 'work' },
  })
  // The same entryFor() that answered false before the room opened now answers true, so visibility
  // must be worked out on each call. The second row is a document by default and stays hidden.
  expect([picture, await store({ id: 'd' })].map(row => entryFor(row).visible)).toEqual([true, false])
  entryFor(picture, { id: 'm', providerId: 'v' }).command!({} as never)
  // The project comes from an asynchronous answer of the room, so the navigation has to be waited
  // for.
  await vi.waitFor(() => expect(push).toHaveBeenCalledWith(expect.objectContaining({ query: expect.objectContaining({ project: 'work', t: 'is', seedAttachmentId: 'p', seedModelId: 'm', seedProviderId: 'v' }) })))
  closeRoom()
})
