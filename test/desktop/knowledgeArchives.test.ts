/*
 * Exports knowledge stacks to an archive and imports them again through the channels a page calls,
 * checking both the result and what is left on disk. Each test starts with stacks "one" and "two"
 * in workspace "w" of a new data folder; an import goes to workspace "there", where a stack takes
 * the id in its exportId, so "one" is searched as "one-new". Packing and unpacking share one
 * output path and the fixed ids "e" and "i", which the cancel and skip messages must name to reach
 * the right run. Leftovers are judged by listing the data folder and its arrivals folder.
 */
import type { AddressInfo } from 'node:net'
import type { KnowledgeStackExportMetadata } from '#shared/channels/knowledgeArchives.ts'
import type { Knowledge } from './knowledgeClient.ts'
import { once } from 'node:events'
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { basename, dirname, join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { readZip, writeZip } from '#main/shell/system/zipFiles.ts'
import { compose, openKnowledge } from './knowledgeClient.ts'

let home: Knowledge
let outputPath: string
beforeEach(async () => {
  home = openKnowledge()
  // The archive lies directly in the data folder, so staging(), which lists that folder, also sees
  // temporary names made beside it.
  outputPath = join(home.userDataPath, 'stacks.vornks')
  for (const stack of ['one', 'two'])
    await compose(home, 'a', [[`ferry ${stack}`, [1, 0]]], { stack, metadata: { fileName: 'a.txt', filePath: '/home/me/a.txt' } })
})

/**
 * The dimensions must agree with compose, which creates stores for vectors of two numbers. Fields
 * in more come last and so replace the defaults.
 */
const record = (id: string, more = {}) => ({ id, name: `Stack ${id}`, originalId: id, exportId: `${id}-new`, exportVersion: '2.0.0', vectorInfo: { dimensions: 2 }, ...more })
const facts = { version: '2.0.0', exportDate: '2026-01-01T00:00:00.000Z', workspaceSlug: 'w' }
const single = (more = {}): KnowledgeStackExportMetadata => ({ ...facts, exportType: 'single', data: { knowledgeStack: record('one', more) } })
function folder(...ids: string[]): KnowledgeStackExportMetadata {
  return { ...facts, exportType: 'folder', data: { folder: { info: { id: 'f', name: 'Folder' }, knowledgeStacks: ids.map(id => record(id)), subfolders: [] } } }
}

const pack = (metadata: KnowledgeStackExportMetadata, exportId = 'e') => home.call('knowledgeStackV2:export', { metadata, outputPath, exportId })
/**
 * Fields in request come last, so a test can replace the path or the workspace, or add
 * knownStackIds.
 */
const unpack = (target: Knowledge, request = {}) => target.call('knowledgeStackV2:import', { importId: 'i', filePath: outputPath, workspaceSlug: 'there', ...request })
function search(target: Knowledge, knowledgeStackId: string) {
  // The query vector equals that of the "ferry" chunks, which therefore come first. With room for
  // five matches, a chunk at a right angle to it, such as [0, 1], can still be among the hits.
  return target.store('search', { knowledgeStackId, workspaceSlug: 'there', searchType: 'hybrid', queryText: 'ferry', queryEmbedding: Float32Array.from([1, 0]), matchCount: 5 })
}

const arrivals = () => join(home.userDataPath, 'data.ks/arrivals')
/** What an archive needs only while it is made or read. */
const staging = () => [...readdirSync(home.userDataPath).filter(name => /knowledge-archive|\.part$/.test(name)), ...existsSync(arrivals()) ? readdirSync(arrivals()) : []]

it('carries a stack to another program, without the paths of this one', async () => {
  // The next export writes over this one, and must keep nothing of it.
  await pack(folder('one', 'two'))
  expect(await pack(single())).toEqual({ success: true })
  const there = openKnowledge()
  // The metadata comes back as it was given, with vectorStore added to the stack's record.
  expect(await unpack(there)).toEqual({ success: true, count: 1, metadata: single({ vectorStore: 'sqlite-vec' }), missing: [] })
  const [hit] = await search(there, 'one-new')
  expect(hit).toMatchObject({ chunkText: 'ferry one', knowledgeStackId: 'one-new', metadata: { documentMetadata: { fileName: 'a.txt' } } })
  expect(hit!.metadata.documentMetadata).not.toHaveProperty('filePath')
  // The negated matcher refuses just this name, so other files beside the imported store do no
  // harm. A "two-new.db" would mean that the first, larger export had left something in the
  // archive.
  expect(readdirSync(join(there.userDataPath, 'data.ks/dbs/there'))).toEqual(expect.not.arrayContaining(['two-new.db']))
  // Repeated values count too: a step added, dropped or merged in the import changes this list.
  expect(there.eventsOf('knowledgeStackV2:importProgress').map(({ overallProgress }) => overallProgress)).toEqual([0, 20, 20, 40, 40, 70, 90])
})

it.each([
  ['an exported stack', async () => {
    await pack(single())
    return outputPath
  }, 'sqlite-vec.db'],
  ['an archive of its workspace', async () => {
    await home.call('workspaceStorage:dirCreate', { path: 'workspaces/w' })
    await home.call('workspaceArchives:pack', { id: 'out' })
    return join(home.userDataPath, 'data/archives/out/archive.zip')
  }, 'w/elsewhere/knowledge-stores/one.db'],
])('holds nothing in %s that was removed from the stack', async (_, makeArchive, store) => {
  // Fifty chunks go in and are deleted again below. Their text could outlive the deletion in
  // unused parts of the database file, which a search would not show, so the test reads the raw
  // bytes.
  await compose(home, 'private', Array.from({ length: 50 }, (_, index) => [`secretword${index}`, [0, 1]]), { stack: 'one' })
  await compose(home, 'b', [['lighthouse', [0, 1]]], { stack: 'one' })
  await home.store('deleteChunksByItemId', { knowledgeStackId: 'one', workspaceSlug: 'w', itemId: 'private' })
  const unpacked = join(home.userDataPath, 'unpacked')
  await readZip(await makeArchive(), unpacked, { isWanted: name => name === store, signal: new AbortController().signal })
  // Latin-1 turns each byte into one character, so ASCII words can be looked for in a binary file.
  const bytes = readFileSync(join(unpacked, store), 'latin1')
  // Shows that stored text is readable in these bytes at all; without it the next check could pass
  // on an empty or compressed file.
  expect(bytes).toContain('lighthouse')
  expect(bytes).not.toContain('secretword')
  // The backup of a workspace keeps the paths of its files; an exported stack does not.
  expect(bytes.includes('/home/me')).toBe(store.startsWith('w/'))
  // Vectors are found by the numbers of their chunks' rows.
  const target = join(home.userDataPath, 'data.ks/dbs/there/one.db')
  mkdirSync(dirname(target), { recursive: true })
  renameSync(join(unpacked, store), target)
  // If copying had renumbered the chunks' rows, the vectors would point at wrong or missing
  // chunks, and the hits or their order would differ.
  expect((await search(home, 'one')).map(({ chunkText }) => chunkText)).toEqual(['ferry one', 'lighthouse'])
})

it('keeps a downloaded archive where no other user can change it, until it is imported', async () => {
  await pack(single())
  const server = createServer((_, response) => response.end(readFileSync(outputPath))).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  const filePath = await home.call('knowledgeStackV2:downloadImportFile', { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`, importId: 'i' })
  // The mask keeps the permission bits of group and others: a folder with 0o700 gives 0, one with
  // 0o755 would give 0o055.
  expect(statSync(dirname(filePath!)).mode & 0o077).toBe(0)
  expect(await unpack(home, { filePath })).toMatchObject({ success: true, count: 1 })
  expect(existsSync(dirname(filePath!))).toBe(false)
})

it('leaves nothing of an export beside the archive when the program ends, nor after the next start when it was killed', async () => {
  // About 3.2 million characters of text keep the export busy long enough to be caught halfway.
  await compose(home, 'large', Array.from({ length: 3000 }, (_, index) => [`ferry ${index} `.repeat(100), [1, index]]), { stack: 'one' })
  const exporting = pack(single())
  // More than one name means that both the note in the arrivals folder and a temporary item beside
  // the archive exist.
  await vi.waitUntil(() => staging().length > 1, { interval: 1 })
  const [note] = readdirSync(arrivals())
  // The note holds one path per line, naming what has to be removed if the program cannot do it
  // itself.
  const paths = readFileSync(join(arrivals(), note!), 'utf8').split('\n')
  await home.stop()
  // Stopping settles the running export with a failure record; the call does not reject.
  expect(await exporting).toMatchObject({ success: false })
  expect(staging()).toEqual([])

  // Rebuilds by hand what a killed program leaves: the note and the paths it names. The finished
  // archive's path is added to show that a note cannot cause the user's file to be deleted.
  writeFileSync(join(arrivals(), note!), [...paths, outputPath].join('\n'))
  // Without the recursive option this throws if a path still exists, so it also relies on stop()
  // having removed them.
  paths.forEach(path => mkdirSync(path))
  writeFileSync(outputPath, 'of the user')
  openKnowledge({ userDataPath: home.userDataPath })
  // The new start clears up in the background, hence the polling.
  await expect.poll(staging).toEqual([])
  expect(existsSync(outputPath)).toBe(true)
})

it('leaves out the stacks that were skipped', async () => {
  // The skip arrives before the export starts and must be kept under its exportId until then.
  home.channels.deliver(home.page, 'knowledgeStackV2:skipExportItem', [{ exportId: 'e', itemId: 'one' }])
  expect(await pack(folder('one', 'two'))).toEqual({ success: true })
  const result = await unpack(home)
  expect(result).toMatchObject({ success: true, count: 1, missing: ['Stack one'] })
  // The conditions narrow the union types; if one of them fails, the value is false or undefined
  // and the comparison fails as well.
  expect(result.success && result.metadata.exportType === 'folder' && result.metadata.data.folder.knowledgeStacks.map(({ id }) => id)).toEqual(['two'])
})

it('never replaces the store of a stack that is there', async () => {
  await pack(single())
  await unpack(home)
  // Empties the store but leaves it in place, so a search that finds nothing afterwards proves
  // that the import did not write over it.
  await home.store('deleteKnowledgeStackData', { knowledgeStackId: 'one-new', workspaceSlug: 'there' })
  for (const request of [{}, { knownStackIds: ['one-new'] }]) {
    expect(await unpack(home, request)).toMatchObject({ success: true, count: 0 })
    expect(await search(home, 'one-new')).toEqual([])
  }
  // A store that belongs to no stack was left by an import that broke off, and is replaced.
  expect(await unpack(home, { knownStackIds: [] })).toMatchObject({ success: true, count: 1 })
  expect(await search(home, 'one-new')).toHaveLength(1)
})

it.each([
  ['a stack that was never composed', () => pack({ ...single(), data: { knowledgeStack: record('never') } } as KnowledgeStackExportMetadata), 'Source sqlite-vec database not found'],
  ['an old stack without a store', () => pack(single({ extras: { ks2: { vectorStore: 'pglite' } } })), 'PGLite database not found'],
  ['a cancelled export', () => {
    // Delivered before the export begins, so a cancellation that comes early has to be remembered
    // for that id.
    home.channels.deliver(home.page, 'knowledgeStackV2:cancelExport', [{ exportId: 'e' }])
    return pack(single())
  }, 'Export cancelled by user'],
  ['a cancelled import', async () => {
    await pack(single())
    home.channels.deliver(home.page, 'knowledgeStackV2:cancelImport', [{ importId: 'i' }])
    return unpack(home)
  }, 'Import cancelled by user'],
  ['an import that is cancelled while it unpacks', async () => {
    // The running Node executable serves as a big entry, so that unpacking lasts long enough to be
    // interrupted.
    await writeZip(outputPath, [{ name: 'large', path: process.execPath }], new AbortController().signal)
    const importing = unpack(home)
    await vi.waitUntil(() => staging().some(name => readdirSync(join(arrivals(), name)).length > 0), { interval: 5 })
    home.channels.deliver(home.page, 'knowledgeStackV2:cancelImport', [{ importId: 'i' }])
    return importing
  }, 'Import cancelled by user'],
  ['what is no archive', () => {
    writeFileSync(outputPath, 'nothing')
    return unpack(home)
  }, 'no ZIP file'],
  ...['CREATE TRIGGER trap AFTER INSERT ON a BEGIN SELECT 1; END', 'CREATE TABLE b (x CHECK (hex(x)))'].map((rule): [string, () => Promise<unknown>, string] => [`a store that runs something by itself: ${rule}`, async () => {
    const [store, record] = ['sqlite-vec.db', 'metadata.json'].map(name => join(home.userDataPath, name)) as [string, string]
    using db = new DatabaseSync(store)
    // Each statement commits by itself, so the file is complete for writeZip although the
    // connection closes only when this function is left.
    db.exec(`CREATE TABLE a (x); ${rule}`)
    writeFileSync(record, JSON.stringify(single()))
    await writeZip(outputPath, [store, record].map(path => ({ name: basename(path), path })), new AbortController().signal)
    return unpack(home)
  }, 'would run by themselves']),
  ['a small archive that would fill the disk', async () => {
    await writeZip(outputPath, [{ name: 'metadata.json', path: import.meta.filename }], new AbortController().signal)
    const bytes = readFileSync(outputPath)
    // Offset 24 of a central directory record is the entry's unpacked size. 0xFFFFFFFE is the
    // largest value that is not the ZIP64 marker 0xFFFFFFFF, so one entry claims almost 4 GiB.
    bytes.writeUInt32LE(0xFFFFFFFE, bytes.lastIndexOf('PK\u0001\u0002') + 24)
    // Repeats the record of one entry until the archive promises more than any disk here has.
    const end = bytes.lastIndexOf('PK\u0005\u0006')
    const directory = bytes.subarray(bytes.lastIndexOf('PK\u0001\u0002'), end)
    const count = 20_000
    // The end record has the number of entries at offset 10 and the directory's size at 12. Both
    // must fit the repeated records: 20,000 entries of almost 4 GiB promise about 86 TB.
    bytes.writeUInt16LE(count, end + 10)
    bytes.writeUInt32LE(directory.length * count, end + 12)
    // The directory still starts at the same offset, so the end record's pointer to it stays
    // right.
    writeFileSync(outputPath, Buffer.concat([bytes.subarray(0, end - directory.length), ...Array.from<Buffer>({ length: count }).fill(directory), bytes.subarray(end)]))
    return unpack(home)
  }, 'not enough free space'],
  ['an archive whose ids lead elsewhere', async () => {
    await pack(single())
    return unpack(home, { workspaceSlug: '../..' })
  }, 'cannot be the name of a file'],
])('says what is wrong with %s, and leaves nothing behind', async (_, work, message) => {
  // Failures come back as a record, not as a rejection, and each case must have cleared its
  // temporary files by the time it answers.
  expect(await work()).toEqual({ success: false, error: expect.stringContaining(message) })
  expect(staging()).toEqual([])
})
