/*
 * Tests the channels that read source files, keep copies of them, list folders and watch for
 * changes. Each test has a new folder with its sources, and the program's data folder lies inside
 * it, so listings and watches of that folder also meet the program's own files and must leave them
 * out. Unusable files and paths are mostly answered by a record with an error code, whereas a
 * folder that cannot be listed rejects. Streams and watches answer first and report later by
 * events, so their tests wait for those events.
 */
import type { Knowledge } from './knowledgeClient.ts'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { openKnowledge } from './knowledgeClient.ts'

let knowledge: Knowledge
let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(homedir(), 'sources-'))
  // This folder is not created here, which lets a test check that a refused request did not create
  // data.ks in it either.
  knowledge = openKnowledge({ userDataPath: join(folder, 'data') })
})

function put(name: string, content: string | Uint8Array = ''): string {
  const path = join(folder, name)
  // Parent folders are made as needed, so a name such as "web/build/a.js" sets up a whole branch.
  mkdirSync(join(path, '..'), { recursive: true })
  writeFileSync(path, content)
  return path
}

const ids = { knowledgeStackId: 's', workspaceSlug: 'w', fileId: 'f1' }

describe('source files', () => {
  it('come as bytes, texts too, with the type of their names', async () => {
    // The data are the two UTF-8 bytes of "é", although isBinary is false: the flag describes the
    // type and does not turn the content into a string.
    expect(await knowledge.call('knowledgeStackV2:fetchFile', put('a.md', 'é'))).toEqual({ data: Buffer.from('é'), mimeType: 'text/markdown', isBinary: false })
    // The type follows from the name, not the content, so plain text without an extension counts
    // as binary.
    expect(await knowledge.call('knowledgeStackV2:fetchFile', put('b', 'x'))).toMatchObject({ data: Buffer.from('x'), mimeType: 'application/octet-stream', isBinary: true })
  })

  // The paths are functions because this table is built before beforeEach has set the folder.
  it.each([
    ['a relative path', () => 'a.txt', 'PATH_INVALID', 'File path must be absolute'],
    ['a missing file', () => join(folder, 'gone'), 'FILE_NOT_FOUND', 'File not found at the specified path'],
    ['a folder', () => folder, 'PATH_INVALID', 'Path points to a directory, not a file'],
  ])('are refused by a record for %s', async (_, path, error, message) => {
    expect(await knowledge.call('knowledgeStackV2:fetchFile', path())).toEqual({ error, message })
  })

  it('stream in pieces of a bounded size, with one end', async () => {
    const { eventsOf, call } = knowledge
    // The 1000 bytes asked for are below the smallest piece that is sent, so the pieces come out
    // at 16,384 bytes.
    const answer = await call('knowledgeStackV2:fetchFileStream', { filePath: put('a.txt', '0123456789'.repeat(4000)), chunkSize: 1000 })
    expect(answer).toMatchObject({ size: 40_000, isBinary: false })
    await vi.waitFor(() => expect(eventsOf('knowledgeStackV2:fileStreamEnd')).toHaveLength(1))
    const chunks = eventsOf('knowledgeStackV2:fileStreamChunk').map(({ chunk }) => chunk)
    // 40,000 bytes are two full pieces, 32,768 together, and a rest of 7,232.
    expect(chunks.map(({ length }) => length)).toEqual([16_384, 16_384, 7232])
    expect(Buffer.concat(chunks).toString()).toBe('0123456789'.repeat(4000))
  })

  it('stop streaming when the page says so, and when it goes', async () => {
    // 50 MB are enough that the stream is still running when the abort arrives.
    const filePath = put('a.txt', new Uint8Array(50_000_000))
    const { call, eventsOf, leave } = knowledge
    const answer = await call('knowledgeStackV2:fetchFileStream', { filePath })
    const streamId = 'streamId' in answer ? answer.streamId : ''
    expect(await call('knowledgeStackV2:fetchFileStreamAbort', streamId)).toEqual({ success: true })
    // The first abort has already ended the stream, so its id is no longer known.
    expect(await call('knowledgeStackV2:fetchFileStreamAbort', streamId)).toEqual({ success: false })
    const { length } = eventsOf('knowledgeStackV2:fileStreamChunk')
    await call('knowledgeStackV2:fetchFileStream', { filePath })
    leave()
    await sleep(100)
    // The aborted stream reports its end; the one cut off by the page's leaving does not, as there
    // is nobody left to tell.
    expect(eventsOf('knowledgeStackV2:fileStreamEnd')).toEqual([{ streamId, aborted: true }])
    // Some pieces may go out before the leaving is noticed, so the limit is loose but far below an
    // unbounded run.
    expect(eventsOf('knowledgeStackV2:fileStreamChunk').length).toBeLessThan(length + 100)
  })
})

describe('copies of source files', () => {
  it('report their progress and are deleted by their path', async () => {
    // Both kinds of slash in the name become underscores and the file's id goes in front, which
    // gives "f1_a_b_c.txt" and no subfolder.
    const answer = await knowledge.call('knowledgeStackV2:cacheFile', { ...ids, fileName: 'a/b\\c.txt', sourcePath: put('a.txt', 'text'), requestId: 'r' })
    const storagePath = join(knowledge.userDataPath, 'data.ks/files/w/s/f1_a_b_c.txt')
    expect(answer).toEqual({ success: true, storagePath })
    expect(readFileSync(storagePath, 'utf8')).toBe('text')
    expect(knowledge.eventsOf('knowledgeStackV2:cacheFileProgress').at(-1)).toMatchObject({ requestId: 'r', progress: 100, bytesCopied: 4 })
    // The second round deletes a file that is already gone, which counts as success too.
    for (let time = 0; time < 2; time++)
      expect(await knowledge.call('knowledgeStackV2:deleteCachedFile', { storagePath })).toEqual({ success: true })
    expect(existsSync(storagePath)).toBe(false)
  })

  it('never reach outside their folder', async () => {
    const victim = put('victim.txt', 'mine')
    const detour = join(knowledge.userDataPath, 'data.ks/files/..', '..', '..', folder.split('/').at(-1)!, 'victim.txt')
    for (const storagePath of [victim, detour])
      expect(await knowledge.call('knowledgeStackV2:deleteCachedFile', { storagePath })).toMatchObject({ error: 'PATH_INVALID' })
    // Workspace and folder ids become parts of a path, so ".." in them has to be refused just like
    // a foreign path.
    expect(await knowledge.call('knowledgeStackV2:writeCachedFile', { ...ids, workspaceSlug: '..', fileName: 'x', content: 'x' })).toMatchObject({ error: 'PATH_INVALID' })
    expect(await knowledge.call('knowledgeStackV2:writeFolderManifest', { ...ids, folderId: '../x', content: 'x' })).toMatchObject({ error: 'PATH_INVALID' })
    expect(readFileSync(victim, 'utf8')).toBe('mine')
    // Refusal comes before anything is written: not even the folder for copies was created.
    expect(existsSync(join(knowledge.userDataPath, 'data.ks'))).toBe(false)
  })

  it('have every name that a source may have, and are found after the data folder was moved', async () => {
    // Each of the 80 characters takes three bytes in UTF-8: 240, or 247 with "f1_" and ".txt",
    // close to the 255 that common file systems allow. The pattern below accepts a shortened name
    // but demands the prefix and the extension.
    const fileName = `${'渡'.repeat(80)}.txt`
    const answer = await knowledge.call('knowledgeStackV2:cacheFile', { ...ids, fileName, sourcePath: put(fileName, 'text'), requestId: 'r' })
    const storagePath = answer.error ? '' : answer.storagePath
    expect(storagePath).toMatch(/f1_渡+\.txt$/)
    // A path recorded under another data folder. The part below that folder is the same, and by it
    // the copy must be found in the present one.
    const earlierPlace = storagePath.replace(knowledge.userDataPath, '/home/ann/before')
    expect(await knowledge.call('knowledgeStackV2:fetchFileInfo', earlierPlace)).toMatchObject({ size: 4 })
    expect(await knowledge.call('knowledgeStackV2:deleteCachedFile', { storagePath: earlierPlace })).toEqual({ success: true })
    expect(existsSync(storagePath)).toBe(false)
  })

  it('leave the earlier copy whole when the source cannot be read', async () => {
    const written = await knowledge.call('knowledgeStackV2:writeCachedFile', { ...ids, fileName: '', content: 'earlier' })
    const storagePath = written.error ? '' : written.storagePath
    // This name is what fileName "f1.txt" leads to as well, so both failing calls below aim at
    // this very copy.
    expect(storagePath.endsWith('f1_f1.txt')).toBe(true)
    // The source is a folder: it exists but cannot be read as a file, unlike the missing source in
    // the next call.
    expect(await knowledge.call('knowledgeStackV2:cacheFile', { ...ids, fileName: 'f1.txt', sourcePath: folder, requestId: 'r' })).toMatchObject({ error: 'CACHE_READ_FAILED' })
    expect(await knowledge.call('knowledgeStackV2:copyCachedFile', { ...ids, fileName: 'f1.txt', sourcePath: join(folder, 'gone') })).toEqual({ error: 'FILE_NOT_FOUND', message: 'Source file not found' })
    expect(readFileSync(storagePath, 'utf8')).toBe('earlier')
  })

  it('lie beside the notes on composed folders', async () => {
    const { call } = knowledge
    const manifest = { ...ids, folderId: 'd' }
    // A manifest that was not written yet is a success with null, not an error.
    expect(await call('knowledgeStackV2:readFolderManifest', manifest)).toEqual({ success: true, content: null })
    await call('knowledgeStackV2:writeFolderManifest', { ...manifest, content: '{"ä":1}' })
    expect(await call('knowledgeStackV2:readFolderManifest', manifest)).toEqual({ success: true, content: '{"ä":1}' })
    expect(await call('knowledgeStackV2:deleteFolderManifest', manifest)).toEqual({ success: true })
  })
})

describe('a folder\'s contents', () => {
  it('are marked by the rules given and by those found on the way', async () => {
    put('logs/app.log')
    // "/build" applies to the folder that holds the rules, "cache/" to folders of that name.
    put('web/.gitignore', '/build\ncache/\n')
    put('web/build/a.js')
    put('web/cache/a.js')
    // Where both rule files lie in one folder, .vornignore counts and .gitignore does not: a.md
    // stays in although "*.md" is listed here, and b.tmp is left out.
    put('both/.gitignore', '*.md')
    put('both/.vornignore', '*.tmp')
    put('both/a.md')
    put('both/b.tmp')
    // Lock files of office programs are left out without any rule asking for it.
    put('both/~$a.docx')
    put('both/.~lock.a.odt#')
    put('node_modules/x/readme.md')
    put('lost+found/a.md')
    put('System Volume Information/a.md')
    // This file marks "home" as a workspace. Its own attachments folder is then left out, while
    // the folder of the same name under chapters is kept.
    put('home/vorn.workspace.json')
    put('home/vorn.cloud.db')
    put('home/attachments/payslip.md')
    put('home/chapters/one.md')
    put('home/chapters/attachments/map.md')
    put('home/title.md')
    put('home.md')
    put('vault/.trash/old.md')
    // "bak" is left out inside logseq but kept directly in the vault.
    put('vault/logseq/bak/page.md')
    put('vault/bak/page.md')
    put('data/secrets.json')
    // A link back to the top would make a listing that follows links endless. It does not appear
    // in the result at all.
    symlinkSync(folder, join(folder, 'again'))
    const nodes = await knowledge.call('knowledgeStackV2:getFolderContents', folder, '*.log\nnode_modules/\n')
    // Writes each node as "+" for kept or "-" for ignored, followed by its path below the folder.
    // Ignored folders show up as a single line, so their contents are not listed.
    const flatten = (list: typeof nodes): string[] => list.flatMap(node => [`${node.ignored ? '-' : '+'}${node.path.slice(folder.length + 1)}`, ...'children' in node ? flatten(node.children) : []])
    expect(flatten(nodes).sort()).toEqual([
      '+both',
      '+both/.gitignore',
      '+both/.vornignore',
      '+both/a.md',
      '+home',
      '+home.md',
      '+home/chapters',
      '+home/chapters/attachments',
      '+home/chapters/attachments/map.md',
      '+home/chapters/one.md',
      '+home/title.md',
      '+logs',
      '+vault',
      '+vault/bak',
      '+vault/bak/page.md',
      '+vault/logseq',
      '+web',
      '+web/.gitignore',
      '-System Volume Information',
      '-both/.~lock.a.odt#',
      '-both/b.tmp',
      '-both/~$a.docx',
      '-data',
      '-home/attachments',
      '-home/vorn.cloud.db',
      '-home/vorn.workspace.json',
      '-logs/app.log',
      '-lost+found',
      '-node_modules',
      '-vault/.trash',
      '-vault/logseq/bak',
      '-web/build',
      '-web/cache',
    ])
  })

  it('cannot be listed without the folder', async () => {
    await expect(knowledge.call('knowledgeStackV2:getFolderContents', 'a')).rejects.toThrow('Folder path must be absolute')
    await expect(knowledge.call('knowledgeStackV2:getFolderContents', join(folder, 'gone'))).rejects.toThrow('Folder not found')
  })
})

describe('watches', () => {
  it('tell of a folder\'s files but not of what its rules leave out, until the page goes', async () => {
    put('node_modules/a.md', 'old')
    const changed = put('notes/a.md', 'old')
    // If the watch followed links, the write to node_modules/a.md would be reported by way of this
    // one.
    symlinkSync(join(folder, 'node_modules'), join(folder, 'notes/link'))
    const { call, eventsOf, leave } = knowledge
    expect(await call('knowledgeStackV2:startFolderWatch', { knowledgeStackId: 's', folderId: 'd', folderPath: folder, ignoreRules: '*.tmp\nnode_modules/' })).toEqual({ success: true })
    // Lets the watch settle, so that the writes below count as changes to what it already knows.
    await sleep(300)
    // This write and the next three must stay silent: two fall under the rules given, the other
    // two touch a workspace's database and the program's data folder.
    put('node_modules/a.md', 'new text')
    put('notes/a.tmp', 'new')
    put('home/vorn.cloud.db-wal', 'new')
    put('data/secrets.json', 'new')
    writeFileSync(changed, 'new text')
    const added = put('notes/b.md', 'new')
    await vi.waitFor(() => expect(eventsOf('knowledgeStackV2:folderChanged')).toHaveLength(2), { timeout: 5000 })
    expect(eventsOf('knowledgeStackV2:folderChanged')).toEqual(expect.arrayContaining([
      { knowledgeStackId: 's', folderId: 'd', filePath: changed, changeType: 'changed' },
      { knowledgeStackId: 's', folderId: 'd', filePath: added, changeType: 'added' },
    ]))
    leave()
    await sleep(50)
    put('notes/c.md', 'late')
    // Waits long enough for a late event, be it from the file written after the page left or from
    // the ignored ones, to break the count of two.
    await sleep(1500)
    expect(eventsOf('knowledgeStackV2:folderChanged')).toHaveLength(2)
  })

  it('take a folder that goes away for no error', async () => {
    const filePath = put('away/a.md', 'old')
    const { call, eventsOf } = knowledge
    await call('knowledgeStackV2:startFolderWatch', { knowledgeStackId: 's', folderId: 'd', folderPath: join(folder, 'away'), ignoreRules: '*.tmp' })
    await sleep(300)
    // Moves the watched folder itself away. The file in it is reported as deleted, and the loss of
    // the folder must not become a watch error.
    renameSync(join(folder, 'away'), join(folder, 'elsewhere'))
    await vi.waitFor(() => expect(eventsOf('knowledgeStackV2:folderChanged')).toMatchObject([{ filePath, changeType: 'deleted' }]), { timeout: 5000 })
    expect(eventsOf('knowledgeStackV2:folderWatchError')).toEqual([])
  })

  it('take a file whose disk is away for no deletion, and tell when it is back', async () => {
    const filePath = put('disk/a.txt', 'old')
    const { call, eventsOf } = knowledge
    await call('knowledgeStackV2:startFileWatch', { knowledgeStackId: 's', fileId: 'f', filePath })
    // The folder of this file does not exist yet, so the watch has to start without it and notice
    // when it appears.
    await call('knowledgeStackV2:startFileWatch', { knowledgeStackId: 's', fileId: 'away from the start', filePath: join(folder, 'other disk/a.txt') })
    await sleep(300)
    // The folder goes together with the file, which is read as a disk that was removed. In the
    // last test the file goes and its folder stays, and that is a deletion.
    await rm(join(folder, 'disk'), { recursive: true })
    await sleep(1000)
    expect(eventsOf('knowledgeStackV2:fileChanged')).toEqual([])
    put('disk/a.txt', 'old')
    put('other disk/a.txt', 'old')
    // "returned" is told even though the content is the same as before.
    await vi.waitFor(() => expect(eventsOf('knowledgeStackV2:fileChanged')).toMatchObject([{ changeType: 'returned' }, { changeType: 'returned' }]), { timeout: 10_000 })
  }, 20_000)

  it.each(['knowledgeStackV2', 'knowledgeStack'] as const)('tell once of a file that is written or deleted, by the name "%s" by which they were asked for', async (name) => {
    const filePath = put('a.txt', 'old')
    const { call, eventsOf } = knowledge
    // Asking twice for the same watch must not double the events.
    for (let time = 0; time < 2; time++)
      await call(`${name}:startFileWatch`, { knowledgeStackId: 's', fileId: 'f', filePath })
    await sleep(300)
    // Many editors save by putting a new file in the old one's place.
    renameSync(put('a.txt~', 'new text'), filePath)
    // Replacing the file by a rename gives one "changed" and no "deleted" for the old file.
    await vi.waitFor(() => expect(eventsOf(`${name}:fileChanged`)).toHaveLength(1), { timeout: 5000 })
    await rm(filePath)
    await vi.waitFor(() => expect(eventsOf(`${name}:fileChanged`).map(({ changeType }) => changeType)).toEqual(['changed', 'deleted']), { timeout: 5000 })
    expect(await call(`${name}:stopFileWatch`, { knowledgeStackId: 's', fileId: 'f' })).toEqual({ success: true })
  })
})
