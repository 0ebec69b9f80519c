/*
 * Takes stacks with a store of the older kind through migration, background watching, cloning and
 * an archive, and checks both the row and the chunks that remain. One such store is built up
 * front; a test that needs it copies it into its own user data folder, then inserts a row with id
 * `old` that points at it. Calls to the desktop go to the client of `openKnowledge`, and
 * embeddings come from a mock, so chunk texts rather than scores tell what was composed. Watching
 * starts after store and row are in place, and its results are polled for.
 */
import { existsSync, mkdtempSync } from 'node:fs'
import { cp, mkdir, rm, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { beforeAll, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { startChatWorld } from '#test/chatWorld.ts'
import { openKnowledge } from '#test/desktop/knowledgeClient.ts'
import { makeClassicStore } from '#test/world/classicStore.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { writeWorkspaceFile } from '#ui/data/files/workspaceFiles.ts'
import { fetchNotifications } from '#ui/data/notifications/notifications.ts'
import { schemaKnowledgeStacks } from '#ui/data/schema/schema.ts'
import { fullKnowledgeStackItemsOpfsPath } from '#ui/data/workspaces/workspacePaths.ts'
import { cloneStack } from '../archives/cloneStack.ts'
import { describeStack } from '../archives/exportStacks.ts'
import { importArchive } from '../archives/importStacks.ts'
import { composeStateOf } from '../page/composeState.ts'
import { fetchKnowledgeStackById } from '../records/knowledgeStacks.ts'
import { hasClassicStore } from '../records/nextGenMarker.ts'
import { isPinned, setStackMark } from '../records/stackMarks.ts'
import { searchStack } from '../retrieval/searchKnowledgeStack.ts'
import { removeStackItems } from '../store/itemActions.ts'
import { useKnowledgeStackV2Store } from '../store/knowledgeStacksStore.ts'
import { startBackgroundWatch } from '../watching/backgroundWatch.ts'
import { migrateStack } from './migrateStack.ts'

/**
 * Vitest moves `vi.mock` above the imports, so the mock that its factory uses has to be hoisted
 * too.
 */
const embed = vi.hoisted(() => vi.fn())
vi.mock('../embedding/generateEmbeddings.ts', () => ({ generateEmbeddings: embed }))
// Keeps the rest of the module. `desktopApi` is looked up at each call, so the stub that
// `beforeEach` sets for the current test is the one used.
vi.mock('#ui/core/desktop.ts', async original => ({ ...await original<object>(), isRunningAsApp: true, requireDesktopApi: () => globalThis.desktopApi }))

let desktop: ReturnType<typeof openKnowledge>
/**
 * Looks at the disk, not at the row: a row can drop its `classicStoreId` while the folder is still
 * there.
 */
const hasOldStore = () => existsSync(join(desktop.userDataPath, 'data.vectors', 'old'))

beforeEach(async () => {
  const world = await startChatWorld()
  desktop = openKnowledge()
  // With `isDirectory` true, `isSourceGone` takes a file that is not found for deleted, not for
  // one on a disk that is away.
  vi.stubGlobal('desktopApi', { sendAndReceive: desktop.call, send: () => {}, on: () => {}, off: () => {}, isDirectory: async () => true })
  // The reset drops what an earlier test made the mock do, such as refusing texts. Each text gets
  // the same vector, so a semantic search for [1, 0] ranks none above another, and the results
  // depend on which chunks exist.
  embed.mockReset().mockImplementation(async (texts: string[]) => texts.map(() => [1, 0]))
  // Vitest runs the returned function after each test.
  return async () => {
    vi.unstubAllGlobals()
    await world.stop()
  }
})

const note = (id: string, content: string, processingStatus = 'completed') => ({ id, type: 'note', title: id, content, processingStatus })
/**
 * Nothing here writes `/away/times.txt`, so a test that needs a readable file passes its own
 * `path`, which wins because `changes` is spread last.
 */
const file = (changes: object) => ({ id: 'times', name: 'times.txt', path: '/away/times.txt', processingStatus: 'completed', ...changes })

const made = mkdtempSync(join(homedir(), 'classic-'))
beforeAll(async () => {
  // With a window, the database library would take the test for a page.
  vi.stubGlobal('window', undefined)
  // Two documents with one chunk each and vectors of two numbers: the `totalChunks: 2` and
  // `dimensions: 2` that `makeOldStack` writes into the row.
  await makeClassicStore(made, 'old', (['times', 'pier'] as const).map(id => ({ id, documentType: id === 'times' ? 'file' : 'note', chunks: [[`What was known of ${id}`, [1, 0]]] })))
  vi.unstubAllGlobals()
})
/**
 * Each test gets its own copy, since some of them change or delete the store.
 */
const makeOldStore = () => cp(made, desktop.userDataPath, { recursive: true })

async function makeOldStack(lists: object) {
  // The id has to be that of the store. `lists` comes last and can also replace other columns, as
  // the paused case does with `status`. The row is inserted before `load`, so that the store has
  // it.
  await getWorkspaceDb().insert(schemaKnowledgeStacks).values({ id: 'old', title: 'Old', status: 'completed', composeSettings: { embeddingModel: { id: 'e', providerId: 'p' } }, vectorInfo: { source: 'desktop', path: 'data.vectors/old', totalChunks: 2, dimensions: 2 }, ...lists })
  const store = useKnowledgeStackV2Store()
  await store.load()
  return store
}

it('keeps the old store until every source has been composed or was removed', async () => {
  await makeOldStore()
  // An empty folder, as in the place of a disk that is not connected.
  const disk = join(desktop.userDataPath, 'disk')
  await mkdir(disk)
  const store = await makeOldStack({ files: [file({})], folders: [{ id: 'docs', name: 'docs', path: disk, processingStatus: 'completed' }], notes: [note('pier', 'The pier lies in the north.')] })
  // Pinned before the migration, to see that `migrateStack` carries the mark over into
  // `extras.ks2`.
  const pinned = (await setStackMark('old', 'pinnedAt', true)).unwrap()
  expect([isPinned(pinned), hasClassicStore(pinned)]).toEqual([true, true])
  const migrated = await migrateStack('old')
  expect(migrated).toMatchObject({ status: 'needsReprocessing', vectorInfo: null })
  expect([isPinned(migrated), hasClassicStore(migrated)]).toEqual([true, false])
  const composed = (await store.composeKnowledgeStackV2ById('old')).unwrap()
  // The note gives the one chunk. The file cannot be read, so the run ends with errors and
  // `classicStoreId` stays.
  expect(composed).toMatchObject({ status: 'completedWithErrors', vectorInfo: { totalChunks: 1 }, extras: { classicStoreId: 'old' } })
  expect(hasOldStore()).toBe(true)

  await Result.orThrow(removeStackItems('old', 'files', ['times']))
  expect(hasOldStore()).toBe(true)
  // With the file and the folder removed, the composed note is the last source. Now the condition
  // of `endMigration` holds: nothing needs processing and the new store has chunks.
  const settled = (await removeStackItems('old', 'folders', ['docs'])).unwrap()
  expect([settled.extras?.classicStoreId, hasOldStore()]).toEqual([undefined, false])
})

// The second column is the phase expected afterwards. `composeStateOf` sees just the row, so the
// third stack still counts as `classic`; that its copy is missing comes out when `migrateStack`
// looks for the file.
it.each([
  ['a file that lies elsewhere', 'classicBlocked', { files: [file({ path: 'times.txt', processingStatus: 'lockedPermanent' })] }],
  ['a folder that lies elsewhere', 'classicBlocked', { folders: [{ id: 'f', name: 'docs', path: 'docs', isImported: true, processingStatus: 'lockedPermanent' }] }],
  ['a locked file whose copy is missing', 'classic', { files: [file({ path: 'times.txt', opfsPath: 'workspaces/other/knowledge-stack-items/times', processingStatus: 'lockedPermanent' })] }],
])('does not migrate a stack with %s, which could not be composed again', async (_, phase, lists) => {
  await makeOldStack(lists)
  await expect(migrateStack('old')).rejects.toThrow('cannot be rebuilt safely')
  const stack = (await fetchKnowledgeStackById('old'))!
  // `extras` is still null: the refusal comes before anything is written to the row.
  expect([stack.extras, composeStateOf(stack).phase]).toEqual([null, phase])
})

it.each([
  ['', {}],
  // The page of an old stack has no way to resume it.
  [' after somebody has paused it', { status: 'paused', extras: { ks2ComposeResume: { isPausedByUser: true } } }],
])('composes a followed file of an old stack that has changed%s, and leaves the rest as it is', async (_, changes) => {
  const path = join(desktop.userDataPath, 'times.txt')
  await writeFile(path, 'The ferry leaves at 07:15 now.')
  await makeOldStore()
  // The recorded size of 3 differs from the 30 bytes on disk, so the file counts as changed when
  // the watch starts.
  const store = await makeOldStack({ files: [file({ path, size: 3, loadMode: 'sync' })], notes: [note('pier', 'x')], ...changes })
  onTestFinished(await startBackgroundWatch())
  const search = { knowledgeStackId: 'old', searchType: 'semantic', queryEmbedding: Float32Array.of(1, 0), matchCount: 5 } as const
  // The note's content is now `x`, yet its old chunk is expected: it must not be composed again.
  // Sorted, because equal scores give no order to rely on.
  await expect.poll(async () => (await desktop.call('knowledgeStack:search', search)).map(({ chunkText }) => chunkText).toSorted()).toEqual(['The ferry leaves at 07:15 now.', 'What was known of pier'])
  // The new chunk can be found before the run has written its final state to the row.
  await store.whenComposed('old')
  expect(store.knowledgeStacksById.get('old')).toMatchObject({ status: 'completed', vectorInfo: { path: 'data.vectors/old', totalChunks: 2 } })
})

it('reads the folders of an old stack again, and keeps what it had of files that fail or are away', async () => {
  const docs = join(desktop.userDataPath, 'docs')
  await mkdir(docs)
  await makeOldStore()
  // The item ids have nothing in common with the folder's id `f`, so the file path is what ties an
  // old chunk to its file.
  const placed = (name: string) => ({ knowledgeStackId: 'old', document: { itemId: `by-chance-${name}`, documentType: 'file', documentMetadata: { fileName: name, filePath: join(docs, name) } }, chunks: [{ chunkText: `Old ${name}`, chunkOrder: 0, startIndex: 0, vector: Float32Array.of(1, 0) }] })
  // `gone.txt` gets a chunk but is never written to disk.
  for (const name of ['a.txt', 'b.txt', 'gone.txt'])
    await desktop.call('knowledgeStack:replaceDocument', placed(name))
  await writeFile(join(docs, 'a.txt'), 'New a.txt')
  await writeFile(join(docs, 'b.txt'), 'New b.txt')
  embed.mockImplementation(async (texts: string[]) => {
    if (texts.includes('New b.txt'))
      throw new Error('Too many letters')
    return texts.map(() => [1, 0])
  })
  const store = await makeOldStack({ folders: [{ id: 'f', name: 'docs', path: docs, loadMode: 'dynamic', watchMode: 'watchCompose', processingStatus: 'completed' }] })
  onTestFinished(await startBackgroundWatch())
  // The filter leaves out the two chunks of the copied store, which do not end in `.txt`. With the
  // three placed here there are five, so a limit of 9 cuts none off.
  const texts = async () => (await desktop.call('knowledgeStack:search', { knowledgeStackId: 'old', searchType: 'semantic', queryEmbedding: Float32Array.of(1, 0), matchCount: 9 })).map(({ chunkText }) => chunkText).filter(text => text.endsWith('.txt')).toSorted()
  // `a.txt` is replaced, `b.txt` keeps its old text because embedding the new one fails, and
  // `gone.txt` is dropped, as the folder can be read and lacks it.
  await expect.poll(texts).toEqual(['New a.txt', 'Old b.txt'])
  await store.whenComposed('old')

  await rm(docs, { recursive: true })
  // An empty folder may stand for a disk that is away, so here, unlike with `gone.txt` before,
  // missing files keep their chunks.
  await mkdir(docs)
  await store.composeKnowledgeStackV2ById('old')
  expect(await texts()).toEqual(['New a.txt', 'Old b.txt'])
})

it.each([
  ['its store is missing', 'The index is missing or not whole', async () => {}],
  ['the file holds what the model refuses', 'Too many letters', async () => {
    await makeOldStore()
    embed.mockRejectedValue(new Error('Too many letters'))
  }],
])('tells which file of an old stack could not be taken in when %s, and makes no new store', async (_, reason, prepare) => {
  await prepare()
  // Read after `prepare`, so one check serves both cases: a missing store stays missing, an
  // existing one stays.
  const hadOldStore = hasOldStore()
  const path = join(desktop.userDataPath, 'times.txt')
  await writeFile(path, 'The ferry leaves at 07:15 now.')
  await makeOldStack({ files: [file({ path, size: 3, loadMode: 'sync' })] })
  onTestFinished(await startBackgroundWatch())
  const messages = async () => (await fetchNotifications({ limit: 9, offset: 0 })).map(({ message }) => message)
  await expect.poll(messages).toContain(`"times.txt" could not be composed again in "Old": ${reason}`)
  expect(hasOldStore()).toBe(hadOldStore)
})

it('is cloned as a current stack, with the copy of a file that is gone', async () => {
  // The copy lies under the workspace's present name, while `opfsPath` below has an earlier one;
  // `pathOfCopy` replaces that part. No old store is made, so the clone's one chunk has to come
  // from this copy.
  await writeWorkspaceFile(`${fullKnowledgeStackItemsOpfsPath('default')}/times`, 'The ferry leaves at nine.')
  const store = await makeOldStack({ files: [file({ opfsPath: 'workspaces/earlier-name/knowledge-stack-items/times' })] })
  const clone = (await cloneStack('old', { title: 'Copy', withChunks: true })).unwrap()
  expect(hasClassicStore(clone)).toBe(false)
  expect((await store.composeKnowledgeStackV2ById(clone.id)).unwrap()).toMatchObject({ status: 'completed', vectorInfo: { totalChunks: 1 } })
})

it('comes back out of an archive as it was, after it was deleted with its store', async () => {
  await makeOldStore()
  const store = await makeOldStack({ files: [file({})], notes: [note('pier', 'x')] })
  const outputPath = join(desktop.userDataPath, 'old.vornks')
  // Exported while the store still exists, since the deletion below takes it away.
  expect(await desktop.call('knowledgeStackV2:export', { metadata: await describeStack('old', 'default'), outputPath, exportId: 'e' })).toEqual({ success: true })
  await Result.orThrow(store.deleteKnowledgeStacks(['old']))
  expect(hasOldStore()).toBe(false)

  expect(await importArchive(outputPath)).toEqual({ imported: 1, skipped: [], failed: [] })
  const [row] = store.knowledgeStacksById.values()
  expect([row!.extras?.ks2, composeStateOf(row!).phase]).toEqual([undefined, 'classicBlocked'])
  const found = (await searchStack(row!, { query: 'times', searchType: 'keyword', matchCount: 5 })).unwrap()
  // The file is not on disk and the note says `x`, so this text can only come from the chunks in
  // the archive.
  expect(found).toMatchObject([{ chunkText: 'What was known of times' }])
})
