import type { KnowledgeStackExportMetadata } from '#shared/channels/knowledgeArchives.ts'
import type { ClassicLibrary } from '../world/classicStore.ts'
import type { Knowledge } from './knowledgeClient.ts'
import { execFileSync } from 'node:child_process'
import { appendFileSync, cpSync, existsSync, mkdirSync, mkdtempSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { gunzipSync } from 'node:zlib'
import { beforeAll, describe, expect, it, onTestFinished, vi } from 'vitest'
import { createClassicStacks } from '#main/knowledge/classic/classicStacks.ts'
import { copyCleaned } from '#main/knowledge/classic/cleanStore.ts'
import { openClassicStore } from '#main/knowledge/classic/openClassicStore.ts'
import { listFiles, writeZip } from '#main/shell/system/zipFiles.ts'
import { createService } from '#main/storage/archiveService.ts'
import { libraryThatMakes, makeClassicStore } from '../world/classicStore.ts'
import { compose, openKnowledge } from './knowledgeClient.ts'

// Making such a store takes some seconds, and many on a busy machine.
vi.setConfig({ testTimeout: 180_000, hookTimeout: 300_000 })

const LIBRARIES: ClassicLibrary[] = ['0.2', '0.3', '0.4']
const made = mkdtempSync(join(homedir(), 'classic-'))

beforeAll(async () => {
  for (const library of LIBRARIES) {
    await makeClassicStore(join(made, library), 'old', [
      { id: 'harbour', metadata: { fileName: 'harbour.txt', filePath: '/old/harbour.txt', mimeType: 'text/markdown' }, chunks: [['The ferry runs at noon', [0.9, 0.1]], ['A lighthouse keeper', [0, 1]], ['The ferry was running late', [1, 0]]] },
      { id: 'left-out', ignored: true, chunks: [['The ferry is left out', [1, 0]]] },
      { id: 'note', documentType: 'note', metadata: { noteTitle: 'Sand' }, chunks: [['Sand', [0.5, 0.5]]] },
    ], { library })
  }
})

/** A data folder in which an older version of the program has left the stack "old". */
function openOld(library: ClassicLibrary = '0.4') {
  const userDataPath = mkdtempSync(join(homedir(), 'knowledge-'))
  cpSync(join(made, library), userDataPath, { recursive: true })
  return openKnowledge({ userDataPath })
}

const storesOf = ({ userDataPath }: Knowledge) => existsSync(join(userDataPath, 'data.vectors')) ? readdirSync(join(userDataPath, 'data.vectors')) : []
function search(knowledge: Knowledge, knowledgeStackId: string, searchType: 'keyword' | 'semantic' | 'hybrid' = 'keyword', queryText = 'ferry') {
  return knowledge.call('knowledgeStack:search', { knowledgeStackId, searchType, queryText, queryEmbedding: Float32Array.from([1, 0]), matchCount: 2 })
}

describe.each(LIBRARIES)('a store that library %s has made', (library) => {
  it('is searched by words, by meaning and by both', async () => {
    const knowledge = openOld(library)
    const find = (...query: ['keyword' | 'semantic' | 'hybrid', string]) => search(knowledge, 'old', ...query)
    expect((await find('keyword', 'run')).map(({ chunkId }) => chunkId).sort()).toEqual(['harbour-0', 'harbour-2'])
    expect((await find('semantic', '')).map(({ chunkId, similarity }) => [chunkId, +similarity.toFixed(2)])).toEqual([['harbour-2', 1], ['harbour-0', 0.99], ['note-0', 0.71], ['harbour-1', 0]])
    // First by words and fourth by meaning beats the first by meaning alone.
    const both = await find('hybrid', 'lighthouse')
    expect(both.map(({ chunkId, score }) => [chunkId, +score.toFixed(5)])).toEqual([['harbour-1', +(1 / 61 + 1 / 64).toFixed(5)], ['harbour-2', +(1 / 61).toFixed(5)]])
    expect(both[0]).toMatchObject({ chunkText: 'A lighthouse keeper', searchType: 'hybrid', metadata: { itemId: 'harbour', documentType: 'file', documentMetadata: { fileName: 'harbour.txt' } } })
  })
})

describe.each(LIBRARIES)('a store of library %s that somebody has prepared', (library) => {
  it.each<[what: string, settings: string, files: Record<string, string | Uint8Array>]>([
    ['loads no library of its own', `dynamic_library_path = '/tmp/pglite/base:/pglite/data'\nshared_preload_libraries = 'sent'`, { 'sent.so': libraryThatMakes('proof') }],
    ['starts no program', `restore_command = 'mkdir "$PROOF"'`, { 'recovery.signal': '' }],
  ])('%s', async (_, settings, files) => {
    const knowledge = openOld(library)
    const store = join(knowledge.userDataPath, 'data.vectors/old')
    vi.stubEnv('PROOF', join(store, 'proof'))
    for (const [name, content] of Object.entries(files))
      writeFileSync(join(store, name), content)
    appendFileSync(join(store, 'postgresql.conf'), `\n${settings}\n`)
    await expect(search(knowledge, 'old')).rejects.toThrow()
    expect(readdirSync(store)).not.toContain('proof')
  })
})

it('answers as a current store does', async () => {
  const knowledge = openOld()
  const { call } = knowledge
  await compose(knowledge, 'harbour', [['The ferry runs at noon', [0.9, 0.1]], ['A lighthouse keeper', [0, 1]], ['The ferry was running late', [1, 0]]], { stack: 'new', metadata: { fileName: 'harbour.txt', filePath: '/old/harbour.txt', mimeType: 'text/markdown' } })
  const old = { knowledgeStackId: 'old', itemId: 'harbour' }
  const current = { ...old, knowledgeStackId: 'new', workspaceSlug: 'w' }
  for (const [store, stack] of [['knowledgeStack', old], ['knowledgeStackV2SqliteVec', current]] as const) {
    await call(`${store}:updateScrubbedChunk`, { ...stack, chunkId: 'harbour-1', scrubbedChunk: 'A keeper' })
    await call(`${store}:updateDocumentAnalytics`, { ...stack, analytics: { counts: { words: 226, totalChunks: 3 }, timings: { processingMs: 7.6 } } })
  }
  expect(await call('knowledgeStack:getChunkStatsForFile', old)).toEqual(await call('knowledgeStackV2SqliteVec:getChunkStatsForFile', current))
  expect(await call('knowledgeStack:getStitchableFiles', old)).toEqual(expect.arrayContaining(await call('knowledgeStackV2SqliteVec:getStitchableFiles', current)))
  expect(await call('knowledgeStack:getStitchableItems', old)).toEqual(expect.arrayContaining(await call('knowledgeStackV2SqliteVec:getStitchableItems', current)))
  const page = { pageSize: 2, pageOffset: 1 }
  const withoutPages = (chunks: object[]) => chunks.map(chunk => ({ ...chunk, metadata: {} }))
  expect(await call('knowledgeStack:getChunksWithOverlapInfoPaginated', { ...old, ...page })).toEqual(withoutPages(await call('knowledgeStackV2SqliteVec:getChunksWithOverlapInfoPaginated', { ...current, ...page })))
  await call('knowledgeStack:batchDeleteChunksByItemIds', { ...old, itemIds: ['note', 'left-out'] })
  const { lastComposedAt, ...analytics } = (await call('knowledgeStack:getKnowledgeStackAnalytics', old))!
  expect(await call('knowledgeStackV2SqliteVec:getKnowledgeStackAnalytics', current)).toMatchObject(analytics)
  expect(await call('knowledgeStack:getPiiAnalytics', old)).toEqual(await call('knowledgeStackV2SqliteVec:getPiiAnalytics', current))
  const [document, ...others] = await call('knowledgeStack:getKnowledgeStackDocuments', old)
  expect(others).toEqual([])
  expect(document).toMatchObject({ itemId: 'harbour', totalChunks: 3, isWhole: true, documentMetadata: { fileName: 'harbour.txt' } })
  // The database writes times without a zone.
  expect(Math.abs(Date.now() - document!.createdAt.getTime())).toBeLessThan(10 * 60_000)
})

it('composes into an old store: all of a document or nothing, without signs that the database refuses', async () => {
  const knowledge = openOld()
  const { call } = knowledge
  const replace = (chunks: [text: string, vector: number[]][]) => call('knowledgeStack:replaceDocument', {
    knowledgeStackId: 'old',
    document: { itemId: 'harbour', documentType: 'file', documentMetadata: { fileName: 'nul\0.txt' } },
    chunks: chunks.map(([chunkText, vector], chunkOrder) => ({ chunkText, chunkOrder, startIndex: 0, vector: Float32Array.from(vector) })),
  })
  await expect(replace([['A new ferry', [1, 0]], ['of another length', [1, 0, 0]]])).rejects.toThrow('expected 2 dimensions')
  expect(await search(knowledge, 'old')).toHaveLength(2)
  await replace([['A\0 new\u0007 ferry\t\uD800', [1, 0]]])
  expect(await search(knowledge, 'old', 'hybrid')).toMatchObject([{ chunkText: 'A new ferry\t\uFFFD', metadata: { documentMetadata: { fileName: 'nul.txt' } } }, {}])
  await expect(call('knowledgeStack:updateDocumentIgnored', { knowledgeStackId: 'old', itemId: 'none', ignored: true })).rejects.toThrow('Document not found: knowledgeStackId=old, itemId=none')
  await expect(call('knowledgeStackV2:upsertDocument')).rejects.toThrow('Knowledge Stack is read-only in v2. Upgrade to make changes.')
})

it('finds words in scripts without blanks', async () => {
  const knowledge = openOld()
  await knowledge.call('knowledgeStack:insertChunk', { knowledgeStackId: 'old', document: { itemId: 'times', documentType: 'note' }, chunk: { chunkText: '京都行きのフェリーは毎朝九時に出ます。Line 7', chunkOrder: 0, vector: Float32Array.from([0.9, 0.2]) } })
  for (const [searchType, question, found] of [['keyword', 'フェリー', 1], ['keyword', '京都 line', 1], ['keyword', '京都 ferry', 0], ['keyword', '大阪', 0]] as const)
    expect(await search(knowledge, 'old', searchType, question)).toHaveLength(found)
  expect((await search(knowledge, 'old', 'hybrid', '毎朝'))[0]).toMatchObject({ metadata: { itemId: 'times' } })
})

it('makes a store only when it is told to', async () => {
  const knowledge = openKnowledge()
  const { call } = knowledge
  await expect(search(knowledge, 'none')).rejects.toThrow('PGLite database not found at')
  await expect(call('knowledgeStack:deletePgliteDatabase', { knowledgeStackId: '..' })).rejects.toThrow('cannot be the name of a file')
  expect(await call('knowledgeStack:getDocumentInfoByItemIds', { knowledgeStackId: 'none', itemIds: [] })).toEqual(new Map())
  expect(storesOf(knowledge)).toEqual([])
  // Longer vectors than the index takes in full precision.
  const vector = Float32Array.from({ length: 2001 }, (_, index) => index % 7)
  await call('knowledgeStack:createPgliteDb', { knowledgeStackId: 'new', vectorDimensions: 2001 })
  await call('knowledgeStack:insertChunk', { knowledgeStackId: 'new', document: { itemId: 'a', documentType: 'note' }, chunk: { chunkText: 'sand', chunkOrder: 0, vector } })
  await call('knowledgeStack:createPgliteDb', { knowledgeStackId: 'new', vectorDimensions: 3 })
  expect(await call('knowledgeStack:search', { knowledgeStackId: 'new', searchType: 'semantic', queryEmbedding: vector, matchCount: 1 })).toMatchObject([{ chunkText: 'sand', score: 1 }])
})

const sql = (knowledge: Knowledge, slug: string, statement: string) => knowledge.call('workspaceStorage:dbQuery', { dbPath: `workspaces/${slug}/vorn.cloud.db`, sql: statement } as never)

async function addStack(knowledge: Knowledge, slug: string, id: string, extras = 'NULL') {
  await knowledge.call('workspaceStorage:dirCreate', { path: `workspaces/${slug}` })
  await sql(knowledge, slug, 'CREATE TABLE IF NOT EXISTS knowledgeStacks (id, extras)')
  await sql(knowledge, slug, `INSERT INTO knowledgeStacks VALUES ('${id}', ${extras})`)
}

it('keeps a store while a stack of any workspace needs it', async () => {
  const knowledge = openOld()
  await addStack(knowledge, 'one', 'old')
  await addStack(knowledge, 'two', 'old', `'{"ks2":{"vectorStore":"sqlite-vec"},"classicStoreId":"old"}'`)
  await search(knowledge, 'old')
  const remove = () => knowledge.call('knowledgeStack:deletePgliteDatabase', { knowledgeStackId: 'old' })

  await knowledge.call('workspaceStorage:fileDelete', { path: 'workspaces/one', recursive: true })
  expect(storesOf(knowledge)).toEqual(['old'])
  await remove()
  expect(await search(knowledge, 'old')).toHaveLength(2)
  await sql(knowledge, 'two', `UPDATE knowledgeStacks SET extras = '{"ks2":{"vectorStore":"sqlite-vec"}}'`)
  await remove()
  expect(storesOf(knowledge)).toEqual([])
})

it('deletes a store later when a workspace cannot say whether it needs it', async () => {
  const knowledge = openOld()
  let isThere = false
  const path = join(knowledge.userDataPath, 'vorn.cloud.db')
  const classic = createClassicStacks({ userDataPath: knowledge.userDataPath, listDatabases: async () => [{ slug: 'one', path, isThere }], log: knowledge.log })
  onTestFinished(classic.stop)
  await classic.handlers['knowledgeStack:deletePgliteDatabase']!({ knowledgeStackId: 'old' })
  expect(storesOf(knowledge)).toContain('old')
  isThere = true
  await classic.init()
  expect(storesOf(knowledge)).toEqual([])
})

it('deletes the stores of a workspace with it', async () => {
  const knowledge = openOld()
  cpSync(join(knowledge.userDataPath, 'data.vectors/old'), join(knowledge.userDataPath, 'data.vectors/other'), { recursive: true })
  await addStack(knowledge, 'one', 'old')
  await knowledge.call('workspaceStorage:fileDelete', { path: 'workspaces/one', recursive: true })
  expect(storesOf(knowledge)).toEqual(['other'])
  await search(knowledge, 'other')
  await knowledge.call('workspaceStorage:fileDelete', { path: 'workspaces', recursive: true })
  expect(storesOf(knowledge)).toEqual([])
})

it('takes the stores of a workspace into its archives without what was deleted, and brings them back where there are none', async () => {
  const knowledge = openOld()
  const { call, userDataPath } = knowledge
  await addStack(knowledge, 'one', 'old')
  // Old builds wrote the word "undefined" where a value was missing.
  await addStack(knowledge, 'one', 'other', `'undefined'`)
  mkdirSync(join(userDataPath, 'data.vectors/damaged'))
  writeFileSync(join(userDataPath, 'data.vectors/damaged/rest'), 'Sand')
  await addStack(knowledge, 'one', 'damaged')
  await call('knowledgeStack:deleteChunksByItemId', { knowledgeStackId: 'old', itemId: 'note' })
  await call('workspaceArchives:pack', { id: 'out' })
  const textsIn = (stackId: string) => {
    const store = execFileSync('unzip', ['-p', join(userDataPath, 'data/archives/out/archive.zip'), `one/elsewhere/knowledge-classic.${stackId}/*`], { maxBuffer: 1e9 })
    return ['A lighthouse keeper', 'Sand', '/old/harbour.txt'].filter(text => store.includes(text))
  }
  // A backup keeps the paths of the source files, which the same machine needs.
  expect(textsIn('old')).toEqual(['A lighthouse keeper', '/old/harbour.txt'])
  expect(textsIn('damaged')).toEqual(['Sand'])
  expect(readdirSync(join(userDataPath, 'data/archives/out'))).toEqual(['archive.zip'])
  const place = async (slug: string) => {
    await call('workspaceArchives:discard', { id: 'in' })
    cpSync(join(userDataPath, 'data/archives/out/archive.zip'), join(userDataPath, 'data/archives/in/archive.zip'))
    await call('workspaceArchives:unpack', { id: 'in' })
    await call('workspaceArchives:place', { id: 'in', folder: 'one', slug })
  }
  await call('workspaceStorage:fileDelete', { path: 'workspaces/one', recursive: true })
  expect(storesOf(knowledge)).toEqual([])
  await place('again')
  expect(await search(knowledge, 'old')).toHaveLength(2)
  await call('knowledgeStack:deleteChunksByItemId', { knowledgeStackId: 'old', itemId: 'harbour' })
  await place('copy')
  expect(await search(knowledge, 'old')).toEqual([])

  // Restoring a backup also brings back what was deleted from the stack since.
  await call('workspaceArchives:discard', { id: 'in' })
  cpSync(join(userDataPath, 'data/archives/out/archive.zip'), join(userDataPath, 'data/archives/in/archive.zip'))
  await call('workspaceArchives:unpack', { id: 'in' })
  await call('workspaceArchives:replaceAll', { id: 'in', folders: ['one'], keepsLocations: false })
  expect(await search(knowledge, 'old')).toHaveLength(2)
})

it('copies a store in use also when its log begins anew meanwhile', async () => {
  const { userDataPath, log } = openOld()
  const [store, copy] = [join(userDataPath, 'data.vectors/old'), join(userDataPath, 'copy')]
  const { db } = await openClassicStore(store)
  const copying = copyCleaned(store, copy, log)
  await vi.waitUntil(() => existsSync(join(copy, 'global/pg_control')), { interval: 1 })
  for (const text of ['Fog', 'Foghorn'])
    await db.exec(`UPDATE "knowledgeStackChunks" SET "chunkText" = '${text}'; SELECT pg_switch_wal(); CHECKPOINT`)
  await copying
  await db.close()
  const copied = await openClassicStore(copy)
  expect((await copied.db.query('SELECT DISTINCT "chunkText" FROM "knowledgeStackChunks"')).rows).toEqual([{ chunkText: 'Foghorn' }])
  await copied.db.close()
})

it('fails and says so when a store never rests while it is copied', async () => {
  const { userDataPath, log } = openOld()
  const [store, copy] = [join(userDataPath, 'data.vectors/old'), join(userDataPath, 'copy')]
  const { db } = await openClassicStore(store)
  const ended = new AbortController()
  const copying = copyCleaned(store, copy, log).finally(() => ended.abort())
  const using = (async () => {
    while (!ended.signal.aborted) {
      await db.exec('SELECT pg_switch_wal(); CHECKPOINT')
      await sleep(20)
    }
  })()
  await expect(copying).rejects.toThrow('in use')
  await using
  await db.close()
})

it('makes no archive when a folder can neither be cleaned nor go in as it is', async () => {
  const cleaner = `data:text/javascript,export const copyCleaned = async () => { throw new Error('The disk is full') }`
  const { log, userDataPath } = openKnowledge()
  const { pack } = createService({ log, settings: undefined, notifyToWindow: () => {} })
  await expect(pack([{ name: 'one', folder: join(made, '0.4'), cleaner }], join(userDataPath, 'archive.zip'))).rejects.toThrow('The disk is full')
})

it('brings old stores along with a database that is found on an older disk', async () => {
  const older = openOld()
  await addStack(older, 'one', 'old')
  await older.stop()
  const knowledge = openKnowledge()
  await knowledge.call('lostWorkspaces:scanCustom', { root: older.userDataPath })
  await knowledge.call('lostWorkspaces:copySurroundings', { path: join(older.userDataPath, 'data/workspaces/one/vorn.cloud.db'), slug: 'found' })
  expect(await search(knowledge, 'old')).toHaveLength(2)
})

const record = { id: 'old', originalId: 'old', exportId: 'old-new', name: 'Old', exportVersion: '1.0.0' }
const facts = { version: '1.0.0', exportDate: '2024-01-01T00:00:00.000Z' }
const archives: KnowledgeStackExportMetadata[] = [
  { ...facts, exportType: 'single', data: { knowledgeStack: record } },
  { ...facts, exportType: 'folder', data: { folder: { info: { id: 'f', name: 'Folder' }, knowledgeStacks: [record], subfolders: [] } } },
]

it.each([['0.2', archives[0]!], ['0.4', archives[1]!]] as const)('carries an old stack of library %s to another program, without what was deleted from it', async (library, metadata) => {
  const knowledge = openOld(library)
  const outputPath = join(knowledge.userDataPath, 'old.vornks')
  await knowledge.call('knowledgeStack:deleteChunksByItemId', { knowledgeStackId: 'old', itemId: 'note' })
  expect(await knowledge.call('knowledgeStackV2:export', { metadata, outputPath, exportId: 'e' })).toEqual({ success: true })
  const store = gunzipSync(execFileSync('unzip', ['-p', outputPath, '*.tar.gz'], { maxBuffer: 1e9 }))
  expect(['A lighthouse keeper', 'Sand', '/old/harbour.txt'].filter(text => store.includes(text))).toEqual(['A lighthouse keeper'])

  const there = openKnowledge()
  const take = (filePath = outputPath) => there.call('knowledgeStackV2:import', { importId: 'i', filePath, workspaceSlug: 'w' })
  const result = await take()
  expect(result).toMatchObject({ success: true, count: 1, missing: [] })
  expect(JSON.stringify(result)).toContain('"vectorStore":"pglite"')
  const [hit] = await search(there, 'old-new')
  expect(hit).toMatchObject({ knowledgeStackId: 'old-new', metadata: { documentMetadata: { fileName: 'harbour.txt' } } })
  expect(hit!.metadata.documentMetadata).not.toHaveProperty('filePath')
  // A second import leaves the stack as it is, since another workspace may have changed it.
  await there.call('knowledgeStack:deleteChunksByItemId', { knowledgeStackId: 'old-new', itemId: 'harbour' })
  expect(await take()).toMatchObject({ success: true, count: 0 })
  expect(await search(there, 'old-new')).toEqual([])
  expect(storesOf(there)).toEqual(['old-new'])
})

/** An archive as a stranger may write it, of a folder with this in it. */
async function packStrange(userDataPath: string, folder: string, name: string): Promise<string> {
  const pack = join(userDataPath, 'pack')
  mkdirSync(join(pack, 'pglite-data'), { recursive: true })
  execFileSync('tar', ['-czf', join(pack, 'pglite-data/data.tar.gz'), '-C', folder, name])
  writeFileSync(join(pack, 'metadata.json'), JSON.stringify(archives[0]))
  const filePath = join(userDataPath, 'strange.vornks')
  const { signal } = new AbortController()
  await writeZip(filePath, listFiles(pack, '', signal), signal)
  return filePath
}

it.each(['0.2', '0.4'] as const)('takes in a store of library %s whose triggers never end, without them', async (library) => {
  const knowledge = openOld(library)
  const store = join(knowledge.userDataPath, 'data.vectors/old')
  const { db } = await openClassicStore(store)
  await db.exec(`
    CREATE FUNCTION forever() RETURNS trigger LANGUAGE plpgsql AS $$ BEGIN LOOP PERFORM 1; END LOOP; END $$;
    CREATE TRIGGER a BEFORE UPDATE ON "knowledgeStackDocuments" FOR EACH ROW EXECUTE FUNCTION forever();
    CREATE FUNCTION always() RETURNS event_trigger LANGUAGE plpgsql AS $$ BEGIN LOOP PERFORM 1; END LOOP; END $$;
    CREATE EVENT TRIGGER b ON ddl_command_start EXECUTE FUNCTION always()`)
  await db.close()
  expect(await knowledge.call('knowledgeStackV2:import', { importId: 'i', filePath: await packStrange(knowledge.userDataPath, store, '.'), workspaceSlug: 'w' })).toMatchObject({ success: true, count: 1 })
  expect(await search(knowledge, 'old-new')).toHaveLength(2)
})

it('takes in no store that leads to files elsewhere, and leaves nothing of it behind', async () => {
  const knowledge = openKnowledge()
  symlinkSync(homedir(), join(knowledge.userDataPath, 'base'))
  const filePath = await packStrange(knowledge.userDataPath, knowledge.userDataPath, 'base')
  expect(await knowledge.call('knowledgeStackV2:import', { importId: 'i', filePath })).toEqual({ success: false, error: 'The store holds more than files and folders' })
  expect(storesOf(knowledge)).toEqual([])
})
