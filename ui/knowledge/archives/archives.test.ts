/*
 * Follows knowledge stacks out of one workspace and into another: rows become archive metadata,
 * the metadata is checked and read into records, and a record becomes a row for its new place. The
 * tests look at what must survive that way, such as the search index and the embedding model, and
 * at what must not, such as local paths. Others cover refused archives and the notices to the
 * user, for which the toasts are replaced by a mock and one test opens a database.
 */
import type { KnowledgeStackExportMetadata } from '#shared/channels/knowledgeArchives.ts'
import type { KnowledgeStackFolderRow, KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import { describe, expect, it, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaKnowledgeStackFolders, schemaKnowledgeStacks } from '#ui/data/schema/schema.ts'
import { getKnowledgeStackIndexState, isSearchable } from '../records/indexState.ts'
import { archiveName, folderMetadata, stackMetadata } from './exportRecords.ts'
import { tellLeftOut } from './exportStacks.ts'
import { findEmbeddingModel, readArchive, toStackRow } from './importRecords.ts'
import { feedbackOf } from './importStacks.ts'

/**
 * vi.mock is lifted above the imports, so the function that its factory hands out is created with
 * vi.hoisted to exist by then.
 */
const addToast = vi.hoisted(() => vi.fn())
vi.mock('#ui/core/notices/toast.ts', () => ({ useAppToast: () => ({ add: addToast }) }))

/**
 * Local paths are spread over the index, the files, the links, the folders and even the error
 * messages, so that an export that misses one of these places is noticed.
 */
const stack = {
  id: 's',
  title: 'Ferry',
  text: 'Times',
  status: 'completed',
  composeSettings: { embeddingModel: { id: 'embed', providerId: 'here' }, chunkSize: 500 },
  querySettings: { numberOfChunks: 5 },
  vectorInfo: { source: 'sqlite-vec', path: '/home/me/data.ks/s.db', totalChunks: 3, embeddingModel: 'embed', embeddingProviderId: 'here' },
  extras: { ks2: { version: 2, vectorStore: 'sqlite-vec' }, processingError: { lastError: { message: 'Not found: /home/me/b.txt' } } },
  files: [{ id: 'f', name: 'a.txt', path: '/home/me/a.txt', storagePath: '/home/me/cache/a.txt', processingStatus: 'completed' }],
  folders: [{ id: 'd', name: 'docs', path: '/home/me/docs', processingStatus: 'error', error: { message: 'One file failed', context: { failedFiles: [{ path: '/home/me/docs/c.txt' }] } } }],
  notes: [{ id: 'n', type: 'note', title: 'Pier', content: 'North', processingStatus: 'completed' }],
  webLinks: [{ id: 'w', title: '', url: 'https://a.example/', storagePath: '/home/me/cache/w.md', processingStatus: 'completed' }],
} as unknown as KnowledgeStackRow

/**
 * The workspace that receives the stack. It has the model embed, but under the provider elsewhere
 * instead of here, which forces a new mapping.
 */
const place = { folderId: 'misc', workspaceSlug: 'there', providers: [{ id: 'elsewhere', models: [{ id: 'embed' }] }] }

describe('an exported stack', () => {
  it('can be searched elsewhere, and names no place of the machine that it comes from', () => {
    const metadata = stackMetadata(stack, 'home')
    // Searches the whole metadata as text, so a path is found at any depth and inside messages.
    expect(JSON.stringify(metadata)).not.toContain('/home/me')
    // An archive with a single stack is read as a list as well, here with one record.
    const [record] = readArchive(metadata).records
    const row = toStackRow(record!, place)
    // The file keeps only its name and is locked, because its source did not come along. The note
    // carries its content with it and stays completed.
    expect(row).toMatchObject({
      id: record!.exportId,
      title: 'Ferry',
      text: 'Times',
      folderId: 'misc',
      // The same model, with the provider that has it in this workspace.
      composeSettings: { embeddingModel: { id: 'embed', providerId: 'elsewhere' }, chunkSize: 500 },
      vectorInfo: { totalChunks: 3, embeddingProviderId: 'elsewhere' },
      files: [{ path: 'a.txt', processingStatus: 'lockedPermanent' }],
      notes: [{ content: 'North', processingStatus: 'completed' }],
      extras: { embeddingMappingStatus: 'providerRemapped' },
    })
    // Locked files do not stand in the way: the imported index is enough for searching.
    expect(getKnowledgeStackIndexState(row as unknown as KnowledgeStackRow)).toBe('ready')
    // The stack's sources are missing, so a new index could not be made.
    const withOtherModel = { ...row, composeSettings: { embeddingModel: { id: 'other', providerId: 'elsewhere' } } }
    expect(getKnowledgeStackIndexState(withOtherModel as unknown as KnowledgeStackRow)).toBe('sourceUnavailable')
  })

  it.each([
    ['of an older version', {}, undefined],
    ['with its data in an older store', { ks2: { version: 2, pinnedAt: 'x' } }, { version: 2, vectorStore: 'pglite', pinnedAt: null }],
  ])('%s is searched where its store was put', (_, extras, marker) => {
    // The date has no time zone here; the export is expected to take it as UTC and write it in ISO
    // form.
    const metadata = stackMetadata({ ...stack, extras, createdAt: '2026-01-31 12:00:00' }, 'home')
    const [record] = readArchive(metadata).records
    // The place of the imported data is set by hand and decides the path and the marker of the
    // row.
    const row = toStackRow({ ...record!, vectorStore: 'pglite' }, place) as unknown as KnowledgeStackRow
    // The version follows from the ks2 marker of the stack: with it the archive and its record are
    // 2.0.0, without it 1.0.0.
    expect([metadata.version, record!.exportVersion]).toEqual(marker ? ['2.0.0', '2.0.0'] : ['1.0.0', '1.0.0'])
    expect(record!.createdAt).toBe('2026-01-31T12:00:00.000Z')
    // A stack without a marker must not gain one. With a marker, pinnedAt is emptied and the store
    // is the one that was set above.
    expect(row.extras?.ks2).toEqual(marker && expect.objectContaining(marker))
    // The path is built from the id of the new row, so that id and the name of the data's
    // directory have to agree.
    expect(row.vectorInfo?.path).toBe(`data.vectors/${row.id}`)
    // The state blocks a migration, yet the stack can still be searched: the two answers are
    // independent of each other.
    expect([getKnowledgeStackIndexState(row), isSearchable(row)]).toEqual(['classicMigrationBlocked', true])
  })

  it('has the id of its store, also from an archive that gives it no new one', () => {
    const [record] = readArchive(stackMetadata(stack, 'home')).records
    // Without an exportId the record falls back to the id that the stack had where it was
    // exported.
    expect(toStackRow({ ...record!, exportId: undefined }, place).id).toBe('s')
  })

  it('keeps the name of its folder', () => {
    const metadata = folderMetadata({ id: 'x', name: ' Trips ', folderParentId: null, createdAt: '' } as never, [stack, stack], 'home')
    // The spaces around the name are gone, and the same stack given twice stays two records.
    expect(readArchive(metadata)).toMatchObject({ folderName: 'Trips', records: [{ name: 'Ferry' }, { name: 'Ferry' }] })
  })

  it.each([['My Notes!', 'my-notes.knowledge-stack.vornks'], ['???', 'knowledge-stack.knowledge-stack.vornks'], [' a  b_c ', 'a-b_c.knowledge-stack.vornks'], ['Договоры', 'договоры.knowledge-stack.vornks'], ['道'.repeat(100), `${'道'.repeat(66)}.knowledge-stack.vornks`]])('named %j lies in %s', (name, file) => {
    // A name without a usable character gives way to the second argument. The long name is cut
    // between characters: 66 of them at three bytes each make 198 bytes in UTF-8, and one more
    // would pass 200.
    expect(archiveName(name, 'knowledge-stack')).toBe(file)
  })
})

it('tells which stacks a folder keeps to itself, since they go when it is deleted', async () => {
  await openTestWorkspaceDb()
  // north lies inside trips, while other stands beside it.
  await getWorkspaceDb().insert(schemaKnowledgeStackFolders).values([{ id: 'trips', name: 'Trips' }, { id: 'north', name: 'North', folderParentId: 'trips' }, { id: 'other', name: 'Other' }])
  const composed = { vectorInfo: { source: 'desktop', path: '' } }
  // Only the stack with the title Exported is both composed and directly in trips. The next two
  // each fail one of these conditions, and the last has nothing to do with the folder.
  await getWorkspaceDb().insert(schemaKnowledgeStacks).values([
    { id: 'a', title: 'Exported', folderId: 'trips', ...composed },
    { id: 'b', title: 'Never composed', folderId: 'trips' },
    { id: 'c', title: 'In a subfolder', folderId: 'north', ...composed },
    { id: 'd', title: 'Elsewhere', folderId: 'other', ...composed },
  ])
  await tellLeftOut({ id: 'trips' } as KnowledgeStackFolderRow)
  // Both stacks are named in a single toast, and the one from another folder is not mentioned.
  expect(addToast).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ detail: 'In a subfolder, Never composed' }))
})

/**
 * A valid archive for one stack. The cases below mostly copy it and spoil one thing, so that the
 * error can come only from that.
 */
const single = { version: '2.0.0', exportType: 'single', data: { knowledgeStack: { name: 'a' } } }
it.each([
  ['no object', [], 'Invalid import metadata: Import metadata must be an object'],
  ['no version', { ...single, version: ' ' }, 'Import metadata.version must be a non-empty string'],
  ['another type', { ...single, exportType: 'all' }, 'must be "single" or "folder"'],
  ['no stack', { ...single, data: {} }, 'data.knowledgeStack is required for single exports'],
  ['a stack without a name', { ...single, data: { knowledgeStack: { name: '' } } }, 'knowledgeStack.name must be a non-empty string'],
  ['no list', { ...single, exportType: 'folder', data: { folder: {} } }, 'data.folder.knowledgeStacks must be an array'],
  ['a list with something else', { ...single, exportType: 'folder', data: { folder: { knowledgeStacks: [null] } } }, 'Each folder knowledge stack must be an object with a non-empty name'],
  ['a later version', { ...single, version: '3.1.0' }, 'Incompatible export version: 3.1.0'],
])('an archive with %s is refused', (_, metadata, reason) => {
  // A string given to toThrow has to occur somewhere in the message, so most cases name only the
  // part that tells them apart.
  expect(() => readArchive(metadata as unknown as KnowledgeStackExportMetadata)).toThrow(reason)
})

it.each([
  ['is there', { id: 'm', providerId: 'a' }, { model: { providerId: 'a' } }],
  ['another provider has', { id: 'm', providerId: 'gone' }, { model: { providerId: 'a' }, status: 'providerRemapped' }],
  ['nobody has', { id: 'x', providerId: 'a' }, { model: { providerId: 'a' }, status: 'modelNotFound' }],
  ['nobody knows', { id: 'x', providerId: 'gone' }, { status: 'bothNotFound', details: 'Model x and provider gone not found' }],
  ['is not named', undefined, { status: 'bothNotFound', details: 'No embedding model configured' }],
])('an embedding model that %s', (_, model, expected) => {
  // The only provider is a, with the model m. If x is asked of a, the provider is kept and only
  // the model is missing; if the provider is unknown as well, no model is expected. Fields that a
  // case does not name are not compared.
  expect(findEmbeddingModel(model, [{ id: 'a', models: [{ id: 'm' }] }])).toMatchObject(expected)
})

it.each([
  [{ imported: 0, skipped: ['Ferry'], failed: [] }, 'warn', '"Ferry" is in this workspace already.'],
  [{ imported: 2, skipped: ['Ferry'], failed: [] }, 'success', '2 stacks imported, one was here already'],
  [{ imported: 1, skipped: [], failed: ['Ferry'] }, 'warn', 'One stack imported, one could not be read'],
  [{ imported: 0, skipped: [], failed: ['Ferry'] }, 'error', 'one could not be read'],
])('tells what became of %j', (outcome, severity, detail) => {
  // A failure weighs more than a skipped stack: with one import it turns success into a warning,
  // and with none it is an error. Skipped stacks give a warning only when nothing was imported.
  expect(feedbackOf(outcome)).toEqual({ severity, detail })
})
