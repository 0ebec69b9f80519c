/*
 * Exercises attachments, their folders and their archives against a test database and a map that
 * stands in for the workspace's files. Rows are made with add, file contents with write, and the
 * two are independent, so a test can have a row without a file or a file without a row. Results
 * are unwrapped where success is expected and matched by message where an error is. Database and
 * files start anew before each test.
 */
import type { AttachmentRow } from '../schema/schema.ts'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { storedFiles } from '#test/testWorkspaceFiles.ts'
import { onDeleted } from '#ui/core/deletions.ts'
import { Result } from '#ui/core/result.ts'
import { deleteAttachmentsStudioFolderById, fetchAttachmentsStudioFolders, saveAttachmentsStudioFolder, updateAttachmentsStudioFolder } from './attachmentFolders.ts'
import { fetchAllAttachments, fetchAttachmentsByIds, releaseInterruptedProcessing, saveAttachments, updateAttachmentMetadata, updateAttachmentName, updateAttachmentProcessingState, updateAttachmentStarState } from './attachments.ts'
import { deleteAttachments } from './deleteAttachments.ts'
import { readAttachmentsStudioFolderMetadata, refreshAttachmentsStudioFolderMetadataIfDue } from './folderSummaries.ts'
import { exportZippedItemsFile, importZippedItemsFile } from './itemArchives.ts'
import { textCachePath } from './textCaches.ts'

// Code under test that reads or writes workspace files through this module reaches storedFiles
// instead of a disk, which lets the tests look at the files directly.
vi.mock('../files/workspaceFiles.ts', async () => (await import('#test/testWorkspaceFiles.ts')).workspaceFiles)

const pathOf = (name: string) => `workspaces/w/attachments/${name}`
const write = (name: string, content: string) => storedFiles.set(pathOf(name), new File([content], name))
const names = () => [...storedFiles.keys()].map(path => path.split('/').at(-1))

/**
 * Fills in what a test does not care about: { id: 'a' } becomes a document named 'a' with the file
 * 'a.txt'. Given fields come last and win.
 */
async function add(...rows: (Partial<AttachmentRow> & { id: string })[]): Promise<AttachmentRow[]> {
  return (await saveAttachments(rows.map(row => ({ type: 'document', name: row.id, fileId: `${row.id}.txt`, ...row })))).unwrap()
}
const find = async (id: string) => (await fetchAttachmentsByIds([id])).unwrap()[0]

beforeEach(async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  storedFiles.clear()
  await openTestWorkspaceDb()
})

it('keeps a file until the last attachment that shares it goes, and takes its converted texts along', async () => {
  const [one, other] = await add({ id: 'a', fileId: 'r.pdf.migrated' }, { id: 'b', fileId: 'r.pdf.migrated' })
  const told: string[] = []
  onDeleted('attachment', ids => told.push(...ids))
  // Besides the shared file there are one without the '.migrated' ending, a converted text of it,
  // and 'r.pdf2', which merely begins with the same letters and must survive.
  for (const name of ['r.pdf.migrated', 'r.pdf', textCachePath('r.pdf', 'Meta'), 'r.pdf2'])
    write(name, 'text')
  expect((await deleteAttachments([one!], 'w')).isOk).toBe(true)
  // Attachment b still names the file, so all four files remain. Once b goes too, the three that
  // belong to it disappear.
  expect(names()).toHaveLength(4)
  await deleteAttachments([other!], 'w')
  expect(names()).toEqual(['r.pdf2'])
  expect(told).toEqual(['a', 'b'])
})

it('changes one thing of an attachment and leaves the others', async () => {
  await add({ id: 'a', metadata: { type: 'text/plain', size: 5, title: 'T' }, extras: { source: 'upload' }, tags: ['old'] })
  const attachmentId = 'a'
  // Both updates write to extras at the same time. Each must merge into the stored value within
  // its own statement, or the later one would wipe out the key of the other.
  await Promise.all([updateAttachmentStarState({ attachmentId, isStarred: true }), updateAttachmentProcessingState({ attachmentId, processingStatus: 'failed', extras: { processingErrorMessage: 'No' } })])
  expect(await find('a')).toMatchObject({ extras: { source: 'upload', isStarred: true, processingErrorMessage: 'No' }, metadata: { type: 'text/plain', size: 5, title: 'T' }, tags: ['old'], processedAt: null })
  // The undefined message asks for that key to be removed, while the star and the source must
  // stay. The status 'processed' without a time also fills processedAt with the current one.
  await updateAttachmentProcessingState({ attachmentId, processingStatus: 'processed', extras: { processingErrorMessage: undefined } })
  // Tags are trimmed and blank ones dropped, so these three become 'a' and 'b'.
  await updateAttachmentMetadata({ attachmentId, tags: [' a ', ' ', 'b'] })
  expect(await find('a')).toMatchObject({ extras: { source: 'upload', isStarred: true }, tags: ['a', 'b'], processedAt: expect.stringContaining('T') })
  // A name of blanks is refused before the database is asked; an unknown id is noticed because the
  // update returns no row.
  expect((await updateAttachmentName({ attachmentId, name: ' ' })).isErr).toBe(true)
  expect((await updateAttachmentName({ attachmentId: 'x', name: 'n' }))).toMatchObject({ error: { message: 'Attachment not found' } })
  await updateAttachmentProcessingState({ attachmentId, processingStatus: 'processing' })
  await releaseInterruptedProcessing()
  expect((await find('a'))!.processingStatus).toBe('notProcessed')
})

describe('folders', () => {
  const addFolder = async (name: string, folderParentId: string | null = null) => (await saveAttachmentsStudioFolder({ name, folderParentId })).unwrap().id

  it('cannot be moved into themselves, and go with all that lies below', async () => {
    const ids = [await addFolder('0')]
    // Builds a chain of nine folders, '0' to '8', each inside the one before. Moving '0' into '8'
    // would close a loop, and deleting '0' must return all nine rows.
    for (let depth = 1; depth < 9; depth++)
      ids.push(await addFolder(String(depth), ids.at(-1)))
    expect(await updateAttachmentsStudioFolder(ids[0]!, { folderParentId: ids[8] })).toMatchObject({ error: { message: 'A folder cannot be moved into itself or one of its subfolders.' } })
    expect(await updateAttachmentsStudioFolder(ids[0]!, { folderParentId: 'gone' })).toMatchObject({ error: { message: 'The destination folder no longer exists.' } })
    expect((await deleteAttachmentsStudioFolderById(ids[0]!)).unwrap()).toHaveLength(9)
  })

  it('are summarised anew when something in them changes, and show what lies nowhere in the default one', async () => {
    const folderId = await addFolder('Birds')
    const below = await addFolder('Owls', folderId)
    // The folder 'elsewhere' was never made, so 'stray' belongs to no known folder and should turn
    // up in the default one.
    await add({ id: 'a', folderId: below, tags: ['night', 'owl'] }, { id: 'b', folderId, type: 'image', tags: ['owl'] }, { id: 'stray', folderId: 'elsewhere' })
    const refresh = async () => (await refreshAttachmentsStudioFolderMetadataIfDue({ folderIds: [folderId] })).unwrap().updatedFolderIds
    expect(await refresh()).toEqual([folderId])
    // Nothing has changed since the first refresh, so no folder is due.
    expect(await refresh()).toEqual([])
    // The changed attachment lies in Owls, yet Birds must become due, since its summary covers the
    // subfolders too.
    await updateAttachmentProcessingState({ attachmentId: 'a', processingStatus: 'processed' })
    expect(await refresh()).toEqual([folderId])
    const folders = (await fetchAttachmentsStudioFolders()).unwrap()
    // Birds counts its own image and the document in Owls. The tag 'owl' occurs twice and 'night'
    // once, which puts 'owl' first.
    expect(readAttachmentsStudioFolderMetadata(folders.find(({ id }) => id === folderId))).toMatchObject({ summary: 'Contains 2 attachments (1 document, 1 image). Top topics: owl, night.', processedCount: 1 })
    expect(folders.find(({ name }) => name === 'Misc')!.attachments).toMatchObject([{ id: 'stray' }])
  })
})

it('brings attachments of exported items along but for lost ones, and replaces no file of the workspace', async () => {
  await add({ id: 'a', fileId: 'r.pdf' }, { id: 'b', fileId: 'same.txt' }, { id: 'lost', name: 'Plan', fileId: 'plan.pdf' })
  const partialSelectableAttachments = ['a', 'b', 'lost', 'deleted'].map(id => ({ id }))
  // No content is written for 'plan.pdf', so Plan is reported as missing. The id 'deleted' has no
  // row at all, hence no name to report.
  write('r.pdf', 'theirs')
  write('same.txt', 'same')
  const { archive, missing } = await exportZippedItemsFile({ folder: 'any', payloadFileName: 'items.json', attachmentIds: ['a', 'b', 'a', 'lost', 'deleted'], workspaceSlug: 'w', buildPayload: attachments => ({ attachments, items: [{ partialSelectableAttachments }] }) })
  expect(missing).toEqual(['Plan'])

  // A newly opened database plays the receiving workspace, while storedFiles keeps its content. So
  // 'same.txt' is already there with the same text, and 'r.pdf' is overwritten to differ from the
  // archived one.
  await openTestWorkspaceDb()
  await add({ id: 'mine', fileId: 'r.pdf' }, { id: 'known', fileId: 'same.txt' })
  write('r.pdf', 'mine')
  const ids = (await importZippedItemsFile(archive, { slug: 'w' }, 'items.json', async (payload, restore) => {
    const { attachments, items: [item] } = JSON.parse(payload)
    return Result.ok(await restore({ attachments, attachmentIds: item.partialSelectableAttachments.map(({ id }: { id: string }) => id) }))
  })).unwrap()
  // Name and content agree, so the existing attachment is used. For a, the name is taken by other
  // content, so its file must arrive under another name and leave 'r.pdf' alone.
  expect(ids.get('b')).toBe('known')
  const added = (await fetchAllAttachments()).unwrap().find(({ id }) => id === ids.get('a'))!
  expect(await storedFiles.get(pathOf(added.fileId))!.text()).toBe('theirs')
  expect(await storedFiles.get(pathOf('r.pdf'))!.text()).toBe('mine')
})
