/*
 * Sends requests to the storage area of the desktop's main process as a page does, and checks both
 * the answers and what then lies on the disk. openStorage builds a registry with one storage area
 * over a data folder and returns a function that binds a page; calling it again for the same
 * folder plays a restart of the program, and for a copied folder a second installation. Every test
 * gets a fresh data folder with the workspace t1. Tests that restart the storage assign the shared
 * call anew, and query follows, since it looks call up each time it runs.
 */
import type { Caller, DesktopArea } from '#main/shell/channelRegistry.ts'
import type { Uploads } from '#main/shell/uploads.ts'
import { execFileSync } from 'node:child_process'
import { chmodSync, cpSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as sleep } from 'node:timers/promises'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { createChannelRegistry } from '#main/shell/channelRegistry.ts'
import { createWorkspaceStorageArea } from '#main/storage/workspaceStorageArea.ts'
import { readNativeFile, writeNativeFileBytes } from '#ui/data/files/nativeFiles.ts'
import { startBridge } from './bridgeClient.ts'
import { silentPage } from './silentPage.ts'

/**
 * Taken before a test replaces the global fetch; the replacement calls this one and would
 * otherwise call itself.
 */
const realFetch = fetch

/**
 * Relative to the data folder. The part after workspaces/ is the slug, by which the storage
 * decides where the files really lie.
 */
const D = 'workspaces/t1/vorn.cloud.db'
let userDataPath: string
let callFrom: ReturnType<typeof openStorage>
let call: ReturnType<typeof callFrom>

/**
 * One result can serve several pages: each call of the returned function binds another caller to
 * the same storage, while another openStorage shares nothing with it but the disk. The areas come
 * as a function that returns the list.
 */
function openStorage(userDataPath: string, areas?: () => DesktopArea[], uploads?: Uploads) {
  const channels = createChannelRegistry()
  const log = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() }
  createWorkspaceStorageArea({ userDataPath, uploads, log, areas }).register(channels)
  return (page: Caller) => async (action: string, request: unknown): Promise<any> => channels.answer(page, `workspaceStorage:${action}`, [request])
}

beforeEach(async () => {
  userDataPath = mkdtempSync(join(homedir(), 'storage-'))
  callFrom = openStorage(userDataPath)
  call = callFrom(silentPage())
  await call('dirCreate', { path: 'workspaces/t1' })
})

/**
 * Uses the page that call is bound to at this moment, so after a restart the same helper reaches
 * the new storage.
 */
const query = (sql: string, method = 'all', params: unknown[] = []) => call('dbQuery', { dbPath: D, sql, method, params })

describe('statements', () => {
  it('answers rows as arrays, and nothing for a missing one', async () => {
    // Two statements in one text pass with 'run'; the same kind of text sent with 'all' is refused
    // further down.
    await query('CREATE TABLE a(x); CREATE TABLE b(x);', 'run')
    expect(await query('INSERT INTO a VALUES (?)', 'all', ['one'])).toEqual({ rows: [], changes: 1, lastInsertRowid: 1 })
    expect(await query('SELECT x, 2 FROM a')).toEqual({ rows: [['one', 2]] })
    // A missing row is undefined here, so that it differs from a row without values.
    expect((await query('SELECT 1 WHERE 0', 'get')).rows).toBeUndefined()
    // With 'get' the rows field is the one row itself, not a list of rows. True arrives as 1 and
    // undefined as null, while bytes stay bytes.
    expect(await query('SELECT ?, ?, ?', 'get', [true, undefined, new Uint8Array([7])])).toEqual({ rows: [1, null, new Uint8Array([7])] })
    await query('ALTER TABLE a ADD COLUMN y')
    // The very same text is sent again after each added column. A statement kept from an earlier
    // run must not answer with its old number of columns.
    expect(await query('SELECT * FROM a')).toEqual({ rows: [['one', null]] })
    await query('ALTER TABLE a ADD COLUMN z')
    expect(await query('SELECT * FROM a')).toEqual({ rows: [['one', null, null]] })
    await expect(query('INSERT INTO a (x) VALUES (1)', 'get')).rejects.toThrow('does not return data')
    // Text without any statement counts as done with no changes, not as an error.
    expect(await query(' -- nothing', 'run')).toEqual({ rows: [], changes: 0, lastInsertRowid: 0 })
    await expect(query('CREATE TABLE c(x); CREATE TABLE d(x);')).rejects.toThrow('more than one statement')
    await expect(query('no sql')).rejects.toThrow('syntax error')
  })

  it('runs a batch as a whole or not at all', async () => {
    await query('CREATE TABLE a(x UNIQUE)')
    const insert = { sql: 'INSERT INTO a VALUES (1)', method: 'run' }
    // The second insert breaks the UNIQUE rule, and the first must go with it, so the table is
    // empty afterwards. In a batch the missing row comes back as an empty list, not as undefined.
    await expect(call('dbBatch', { dbPath: D, statements: [insert, insert] })).rejects.toThrow('UNIQUE')
    expect(await call('dbBatch', { dbPath: D, statements: [{ sql: 'SELECT x FROM a', method: 'get' }] })).toEqual([{ rows: [] }])
  })
})

describe('a transaction over several requests', () => {
  // Runs after the outer setup, which has bound call to the new folder by then.
  beforeEach(() => query('CREATE TABLE a(x)'))

  it('keeps the writes of another page out', async () => {
    const other = callFrom(silentPage())
    await query('begin', 'run')
    await query('INSERT INTO a VALUES (1)')
    // Not awaited on purpose: this write has to wait for the transaction of the first page, so
    // awaiting it before the rollback would block the test.
    const outside = other('dbQuery', { dbPath: D, sql: 'INSERT INTO a VALUES (2)' })
    await query('rollback', 'run')
    await outside
    // The 1 was rolled back and the 2 came through, so the waiting write was neither lost nor
    // drawn into the foreign transaction.
    expect((await query('SELECT x FROM a')).rows).toEqual([[2]])
  })

  it('ends with the connection of its page, and what still comes of it is not stored', async () => {
    const page = new AbortController()
    // The signal is how the storage learns that this page has gone away.
    const lost = callFrom({ ...silentPage(), gone: page.signal })
    await lost('dbQuery', { dbPath: D, sql: 'begin', method: 'run' })
    await lost('dbQuery', { dbPath: D, sql: 'INSERT INTO a VALUES (1)', isInTransaction: true })
    // Without a rollback at this point, the open transaction would keep the next write waiting.
    page.abort()
    await query('INSERT INTO a VALUES (2)')
    const again = callFrom(silentPage())
    // The flag says that the sender believes a transaction is open. None is, so the statement is
    // refused; run alone, it would store a part of something that was undone.
    await expect(again('dbQuery', { dbPath: D, sql: 'INSERT INTO a VALUES (3)', isInTransaction: true })).rejects.toThrow('rolled back')
    expect((await query('SELECT x FROM a')).rows).toEqual([[2]])
  })
})

describe('paths', () => {
  it.each([
    ['../x', 'Invalid storage path'],
    ['a/../../x', 'Invalid storage path'],
    ['/x', 'Invalid storage path'],
    ['C:\\x', 'Invalid storage path'],
    ['', 'Invalid storage path'],
    ['workspaces/a b/x', 'Invalid workspace slug'],
  ])('refuses %j', async (path, message) => {
    // Folder and database requests must refuse the same paths. 'a/../../x' is among them because
    // it begins harmlessly and still ends above the data folder.
    await expect(call('dirCreate', { path })).rejects.toThrow(message)
    await expect(call('dbQuery', { dbPath: path, sql: 'SELECT 1' })).rejects.toThrow(message)
  })

  it('folds a path before it decides whose it is', async () => {
    // Read piece by piece, this path seems to belong to workspace a; folded, it is workspaces/b/x,
    // and the folder must appear there.
    await call('dirCreate', { path: 'workspaces/a/../b/x' })
    expect(existsSync(join(userDataPath, 'data/workspaces/b/x'))).toBe(true)
  })
})

describe('whole files', () => {
  it('replaces a database in one step and keeps a damaged one aside', async () => {
    await query('CREATE TABLE a(x)')
    await query('INSERT INTO a VALUES (7)')
    // Writes a blob of 2 MiB and deletes it again, so the export is taken from a database that was
    // once far larger than its one remaining row.
    await query('INSERT INTO a VALUES (?)', 'run', [new Uint8Array(2 << 20)])
    await query('DELETE FROM a WHERE x != 7')
    const { data } = await call('dbExport', { dbPath: D })
    // Emptied after the export, so the 7 can come back from the imported file alone, through a
    // storage that had the old one open.
    await query('DELETE FROM a')
    await call('dbImport', { dbPath: D, data })
    expect((await query('SELECT x FROM a')).rows).toEqual([[7]])

    // The import takes these 100 bytes without complaint; they are refused at the next query, with
    // the full path in the message.
    await call('dbImport', { dbPath: D, data: new Uint8Array(100).fill(1) })
    await expect(query('SELECT x FROM a')).rejects.toThrow(`not a database: ${join(userDataPath, 'data', D)}`)
    // A sound file can replace the damaged one, which stays in the folder under another name.
    await call('dbImport', { dbPath: D, data })
    expect((await query('SELECT x FROM a')).rows).toEqual([[7]])
    expect(readdirSync(join(userDataPath, 'data/workspaces/t1')).some(name => name.includes('.damaged-'))).toBe(true)
  })
})

it('takes a large file, a shorter one in its place, and says why it takes none', async () => {
  const { port, uploads, stop } = await startBridge()
  // Hides the outer call: this storage works on the same folder but hands large data over through
  // the bridge's uploads.
  const call = openStorage(userDataPath, undefined, uploads)(silentPage())
  // The prefix is cut off because call puts it in front again.
  vi.stubGlobal('desktopApi', { sendAndReceive: (channel: string, request: unknown) => call(channel.replace('workspaceStorage:', ''), request) })
  const expired: string[] = []
  vi.stubGlobal('fetch', (address: string, init: RequestInit) => {
    // The browser comes too late to the first file.
    if (address.startsWith('/desktop-download/') && expired.length === 0 && uploads.take(address))
      expired.push(address)
    return realFetch(`http://127.0.0.1:${port}${address}`, init)
  })
  // The values repeat every 251 bytes, a length that fits no power of two, so chunks that are
  // swapped or shifted show up in the comparison.
  const large = Uint8Array.from({ length: 1_500_001 }, (_, index) => index % 251)
  // The order matters: 1,500,001 bytes, then 2, then none, all at the same path. A write that did
  // not shorten the file would leave the tail of the one before.
  for (const bytes of [large, new Uint8Array([1, 2]), new Uint8Array()]) {
    await writeNativeFileBytes('workspaces/t1/attachments/a', bytes)
    const read = new Blob([await readNativeFile('workspaces/t1/attachments/a')])
    expect(Buffer.compare(await read.bytes(), bytes)).toBe(0)
  }
  // Shows that the first download address really was used up beforehand, so reading went on by way
  // of another one.
  expect(expired).toHaveLength(1)
  // The earlier writes made attachments a folder, so writing a file there must fail, and the
  // reason must reach the caller.
  await expect(writeNativeFileBytes('workspaces/t1/attachments', large)).rejects.toThrow('EISDIR')
  expect((await realFetch(`http://127.0.0.1:${port}/desktop-upload/guessed`, { method: 'PUT', body: 'x' })).status).toBe(405)
  vi.unstubAllGlobals()
  await stop()
})

it('searches beside what is written, and in the file that lies there now', async () => {
  await query('CREATE TABLE a(x)')
  await query('INSERT INTO a VALUES (7)')
  const search = (sql: string) => call('dbQuery', { dbPath: D, sql, isSearch: true })
  const ended: string[] = []
  // Counts from 7 up to 5,000,000, which takes long enough for a write to overtake it.
  const long = 'WITH RECURSIVE n(i) AS (SELECT x FROM a UNION ALL SELECT i + 1 FROM n WHERE i < 5000000) SELECT count(*) FROM n'
  // Started first and not awaited. The write below must still finish earlier, giving ['write',
  // 'search'].
  const slow = search(long).then(() => ended.push('search'))
  await query('INSERT INTO a VALUES (8)').then(() => ended.push('write'))
  await slow
  expect(ended).toEqual(['write', 'search'])
  expect((await search('SELECT x FROM a')).rows).toEqual([[7], [8]])
  // A search can read but not change anything, whatever statement it is given.
  await expect(search('DELETE FROM a')).rejects.toThrow('readonly')

  const { data } = await call('dbExport', { dbPath: D })
  await query('DELETE FROM a')
  // Puts another file in the place of the one that searches have read. Had they kept the old one
  // open, they would find the emptied table.
  await call('dbImport', { dbPath: D, data })
  // The reverse of the case above: a long ordinary statement is running, and a search must answer
  // before it ends.
  const busy = query(long).then(() => ended.push('long work'))
  expect((await search('SELECT x FROM a')).rows).toEqual([[7], [8]])
  expect(ended).not.toContain('long work')
  await busy
  await call('dbDelete', { dbPath: D })
  // The folder has to be empty, so files that SQLite keeps beside the database must be gone as
  // well.
  expect(readdirSync(join(userDataPath, 'data/workspaces/t1'))).toEqual([])
})

it.each([['reads', false], ['searches', true]])('%s and writes what another program has put in the place of a file with fresh changes', async (_, isSearch) => {
  const path = join(userDataPath, 'data', D)
  const sql = 'CREATE TABLE a(id INTEGER PRIMARY KEY, x)'
  await query(sql)
  // Made beside the real file with the same table, so that a later rename can put it in place in
  // one step. Row 1 differs in its text and tells which file was read.
  const other = new DatabaseSync(`${path}.other`)
  other.exec(`${sql}; INSERT INTO a VALUES (1, 'theirs')`)
  other.close()
  await query(`INSERT INTO a VALUES (1, 'ours')`)
  const read = async () => (await call('dbQuery', { dbPath: D, sql: 'SELECT x FROM a WHERE id = 1', isSearch })).rows
  expect(await read()).toEqual([['ours']])
  // The storage still has the replaced file open, together with its recent insert of 'ours'.
  renameSync(`${path}.other`, path)
  // Allows more than a second before the next request; nothing is claimed here about noticing the
  // exchange sooner.
  await sleep(1100)
  expect(await read()).toEqual([['theirs']])
  // A write after the exchange must reach the new file and must not carry 'ours' into it, so row 1
  // is read once more.
  await query(`INSERT INTO a VALUES (2, 'new')`)
  expect(await read()).toEqual([['theirs']])
})

it('waits while another program holds the file', async () => {
  await query('CREATE TABLE a(x)')
  const backup = new DatabaseSync(join(userDataPath, 'data', D))
  // Takes the write lock on the file; closing the connection after 100 ms gives it up. The insert
  // must wait that long instead of failing.
  backup.exec('BEGIN IMMEDIATE')
  setTimeout(() => backup.close(), 100)
  await query('INSERT INTO a VALUES (1)')
  expect((await query('SELECT x FROM a')).rows).toEqual([[1]])
})

it('fails instead of writing to a file that was removed, and makes no new one', async () => {
  await query('CREATE TABLE a(x)')
  const folder = join(userDataPath, 'data')
  renameSync(folder, `${folder}-away`)
  await sleep(1100)
  await expect(query('INSERT INTO a VALUES (1)')).rejects.toThrow('no longer there')
  // A data folder made anew here would be empty and would stand in the way of the real one when
  // that returns.
  expect(existsSync(folder)).toBe(false)
  // The same storage goes on without a restart once the folder is back. The result is [[2]], so
  // the refused 1 was not stored late.
  renameSync(`${folder}-away`, folder)
  await query('INSERT INTO a VALUES (2)')
  expect((await query('SELECT x FROM a')).rows).toEqual([[2]])
})

// Windows is left out because it has no such permission bits.
it.skipIf(process.platform === 'win32')('hides its folders from the machine\'s other users', async () => {
  const folder = join(userDataPath, 'data/workspaces/t1')
  // Opened to others first, so the check shows that a mere query narrows an existing folder to its
  // owner again.
  chmodSync(folder, 0o755)
  await query('SELECT 1')
  expect(statSync(folder).mode & 0o777).toBe(0o700)
})

it('makes no new database in the place of one that was taken away', async () => {
  await query('CREATE TABLE a(x)')
  // With this marker the folder counts as a workspace that must already have a database.
  await call('fileWrite', { path: 'workspaces/t1/vorn.workspace.json', data: '{}' })
  const file = join(userDataPath, 'data', D)
  renameSync(file, `${file}-away`)
  await expect(call('dbQuery', { dbPath: D, sql: 'SELECT x FROM a', isSearch: true })).rejects.toThrow('unable to open')
  // Whether this one answers or fails is left open; what counts is that no file appears.
  await query('SELECT x FROM a').catch(() => {})
  expect(existsSync(file)).toBe(false)
  // Tries a missing file, then an empty one. SQLite takes an empty file for a new database, so it
  // has to be reported as missing, too.
  for (const content of [undefined, '']) {
    if (content !== undefined)
      writeFileSync(file, content)
    await expect(openStorage(userDataPath)(silentPage())('dbQuery', { dbPath: D, sql: 'SELECT x FROM a' })).rejects.toThrow(`database of the workspace is missing: ${file}`)
  }
  renameSync(`${file}-away`, file)
  expect((await openStorage(userDataPath)(silentPage())('dbQuery', { dbPath: D, sql: 'SELECT x FROM a' })).rows).toEqual([])
})

it('keeps no older version of a value on the disk after a crash', async () => {
  await query('CREATE TABLE a(x)')
  await query(`INSERT INTO a VALUES ('an-old-secret')`)
  await query(`UPDATE a SET x = 'encrypted'`)
  const crashed = `${userDataPath}-crashed`
  // Copied while the database is open, which leaves the same files as a crash: nothing was closed
  // or tidied up.
  cpSync(userDataPath, crashed, { recursive: true })
  const folder = join(crashed, 'data/workspaces/t1')
  // Searches the raw bytes of each file in the folder, not the rows, as an overwritten value can
  // outlive its row there.
  const isOnDisk = () => readdirSync(folder).some(name => readFileSync(join(folder, name)).includes('an-old-secret'))
  // Makes sure the old value is there to begin with; otherwise its absence at the end would prove
  // nothing.
  expect(isOnDisk()).toBe(true)
  call = openStorage(crashed)(silentPage())
  expect((await query('SELECT x FROM a')).rows).toEqual([['encrypted']])
  expect(isOnDisk()).toBe(false)
})

describe('a workspace in a folder of its own', () => {
  it('moves with its data, keeps its place through a rename, and is found in the list', async () => {
    const parentPath = join(userDataPath, 'elsewhere')
    await query('CREATE TABLE a(x)')
    // Not awaited, so the next request meets the move while it is under way and must be turned
    // away.
    const moving = call('relocate', { slug: 't1', parentPath })
    await expect(call('fileRead', { path: 'workspaces/t1/x' })).rejects.toThrow('already in progress')
    expect(await moving).toMatchObject({ isCustom: true, available: true, workspacePath: join(parentPath, 't1') })
    expect(existsSync(join(userDataPath, 'data/workspaces/t1'))).toBe(false)
    // Pages keep using the same path; the storage leads it to the new place.
    expect((await query('SELECT x FROM a')).rows).toEqual([])

    await call('pathMove', { sourcePath: 'workspaces/t1', destinationPath: 'workspaces/t2' })
    expect(existsSync(join(parentPath, 't2/vorn.cloud.db'))).toBe(true)
    expect(JSON.parse(readFileSync(join(userDataPath, 'data/workspace-locations.json'), 'utf8'))).toMatchObject({ t2: { parentPath } })
    // The list must name the workspace although its folder does not lie in the data folder.
    expect((await call('list', { path: 'workspaces' })).map((entry: { name: string }) => entry.name)).toEqual(['t2'])
  })

  it('is not taken for a new one when its disk is unplugged or the list of places is damaged or gone', async () => {
    const parentPath = join(userDataPath, 'disk')
    await call('locationConfigure', { slug: 't1', parentPath })
    await query('CREATE TABLE a(x)')
    const places = join(userDataPath, 'data/workspace-locations.json')
    // The loop first empties the list of places and then removes it. After each, a fresh storage
    // must still find the database in its real place instead of starting an empty one.
    for (const spoil of [() => writeFileSync(places, ''), () => rmSync(places)]) {
      spoil()
      call = openStorage(userDataPath)(silentPage())
      expect((await query('SELECT x FROM a')).rows).toEqual([])
    }

    call = openStorage(userDataPath)(silentPage())
    renameSync(parentPath, `${parentPath}-unplugged`)
    await expect(query('SELECT x FROM a')).rejects.toThrow(`Workspace location is unavailable: ${join(parentPath, 't1')}`)
    // Creating the missing parent would leave an empty folder where the disk belongs.
    expect(existsSync(parentPath)).toBe(false)
    rmSync(join(userDataPath, 'data/workspaces/t1'), { recursive: true })
    // With the entry in the data folder gone as well, the list of places alone must keep the
    // workspace visible.
    expect(await call('list', { path: 'workspaces' })).toEqual([{ name: 't1', kind: 'directory' }])
    renameSync(`${parentPath}-unplugged`, parentPath)
    expect((await query('SELECT x FROM a')).rows).toEqual([])
  })

  it('is out of reach while its disk is silent, and neither lost nor written over', async () => {
    const parentPath = join(userDataPath, 'disk')
    await call('locationConfigure', { slug: 't1', parentPath })
    await query('CREATE TABLE a(x)')
    // Nobody writes into the pipe, so whoever reads it waits, as for a file of such a disk.
    const pipe = join(parentPath, 't1/vorn.workspace.json')
    // Puts a named pipe in the place of the marker file, so that a read of it hangs instead of
    // failing.
    execFileSync('mkfifo', [pipe])
    // A workspace that is already open is out of reach, too, when it is used again after a pause.
    await sleep(1000)
    await expect(query('SELECT x FROM a')).rejects.toThrow('does not answer')
    call = openStorage(userDataPath)(silentPage())
    expect(await call('list', { path: 'workspaces' })).toContainEqual(expect.objectContaining({ name: 't1' }))
    // This test never made that folder, yet the answer is true: what cannot be looked at must not
    // pass for missing, or a caller might write it anew.
    expect(await call('exists', { path: 'workspaces/t1/attachments' })).toBe(true)
    await expect(query('SELECT x FROM a')).rejects.toThrow('does not answer')
    await expect(call('fileDelete', { path: 'workspaces/t1', recursive: true })).rejects.toThrow('does not answer')
    expect(await call('unavailable', undefined)).toEqual([{ slug: 't1', folder: join(parentPath, 't1') }])

    // Opening the pipe for writing lets the waiting readers go on with nothing to read. After that
    // it can be removed, and the workspace is expected back without a restart, though not at once.
    writeFileSync(pipe, '')
    rmSync(pipe)
    await vi.waitFor(async () => expect((await query('SELECT x FROM a')).rows).toEqual([]))
  }, 15_000)

  it('goes whole, though the program ended while it was deleted', async () => {
    const removed = join(userDataPath, 'disk/.t1.vorn-moving-x')
    mkdirSync(join(removed, 'attachments'), { recursive: true })
    // The record of a deletion that was cut off: the folder has its temporary name already, and
    // the entry says that it is a leftover.
    writeFileSync(join(userDataPath, 'data/workspace-locations.json'), JSON.stringify({ '.t1.vorn-moving-x': { leftover: removed } }))
    const area = createWorkspaceStorageArea({ userDataPath, log: console })
    area.register(createChannelRegistry())
    // Clearing up happens in init, which openStorage does not call; that is why the area is built
    // by hand here.
    await area.init!()
    expect(existsSync(removed)).toBe(false)
    await area.stop!()
  })

  it('is found after a rename that was cut off, whichever name its folder has then', async () => {
    const parentPath = join(userDataPath, 'disk')
    const list = join(userDataPath, 'data/workspace-locations.json')
    let halfWay = ''
    // Another area is told of the rename while it is going on. Reading the list at that moment
    // catches the state that a cut-off would leave behind.
    const renameWorkspace = async () => { halfWay = readFileSync(list, 'utf8') }
    call = openStorage(userDataPath, () => [{ register() {}, renameWorkspace }])(silentPage())
    await query('CREATE TABLE a(x)')
    await call('relocate', { slug: 't1', parentPath })
    await call('pathMove', { sourcePath: 'workspaces/t1', destinationPath: 'workspaces/t2' })
    // Plays both outcomes with the same half-way list: first the folder already has its new name,
    // then it is put back to the old one. The list must follow the folder.
    for (const name of ['t2', 't1']) {
      if (name === 't1')
        renameSync(join(parentPath, 't2'), join(parentPath, 't1'))
      writeFileSync(list, halfWay)
      call = openStorage(userDataPath)(silentPage())
      expect((await call('list', { path: 'workspaces' })).map((entry: { name: string }) => entry.name)).toEqual([name])
    }
    expect((await query('SELECT x FROM a')).rows).toEqual([])
  })

  it('belongs to the data folder that it was made for, not to a copy of it', async () => {
    const parentPath = join(userDataPath, '../disk-of-the-first')
    await query('CREATE TABLE a(x)')
    await call('relocate', { slug: 't1', parentPath })
    const copy = `${userDataPath}-copy`
    // The copy includes the list of places, so both data folders now point to the same workspace
    // outside.
    cpSync(userDataPath, copy, { recursive: true })
    // The copy is refused at its second start, too.
    for (const _ of [1, 2]) {
      const other = openStorage(copy)(silentPage())
      await expect(other('dbQuery', { dbPath: D, sql: 'SELECT 1' })).rejects.toThrow(`${join(parentPath, 't1')} belongs to the data that these were copied from`)
      expect(await other('unavailable', undefined)).toEqual([{ slug: 't1', folder: join(parentPath, 't1') }])
    }
    // Deleting all workspaces in the copy must leave the shared folder alone, which the next query
    // checks from the first data folder.
    await openStorage(copy)(silentPage())('fileDelete', { path: 'workspaces', recursive: true })
    expect((await query('SELECT x FROM a')).rows).toEqual([])

    // Data that were moved keep what is theirs.
    renameSync(userDataPath, `${userDataPath}-moved`)
    call = openStorage(`${userDataPath}-moved`)(silentPage())
    expect((await query('SELECT x FROM a')).rows).toEqual([])
  })

  it('moves with its files when only a link leads to them', async () => {
    await query('CREATE TABLE a(x)')
    // The cast turns the mapped array into a tuple, so that the three names are plain strings.
    const [folder, disk, there] = ['data/workspaces/t1', 'disk', 'there'].map(path => join(userDataPath, path)) as [string, string, string]
    renameSync(folder, disk)
    symlinkSync(disk, folder)
    await call('relocate', { slug: 't1', parentPath: there })
    // Had only the link been moved, the data would be gone with this folder and the query would
    // fail.
    rmSync(disk, { recursive: true })
    expect((await query('SELECT x FROM a')).rows).toEqual([])
  })

  it('moves to where an unrecorded move has left a copy, but never over what the user has put there', async () => {
    const [here, there] = [join(userDataPath, 'here'), join(userDataPath, 'there')]
    await query('CREATE TABLE a(x)')
    await call('relocate', { slug: 't1', parentPath: here })
    // Writes the list as a move leaves it that ended before it was recorded: the workspace still
    // lies in here, with a leftover named elsewhere. Then it starts the storage anew.
    const end = (leftover = join(there, 't1')) => {
      writeFileSync(join(userDataPath, 'data/workspace-locations.json'), JSON.stringify({ t1: { parentPath: here, leftover } }))
      call = openStorage(userDataPath)(silentPage())
    }
    mkdirSync(join(there, 't1'), { recursive: true })
    writeFileSync(join(there, 't1/private.txt'), 'mine')
    end()
    // The leftover entry names this folder, but what lies in it is the user's file, so the entry
    // alone must not allow replacing it.
    await expect(call('relocate', { slug: 't1', parentPath: there })).rejects.toThrow('already exists')

    rmSync(there, { recursive: true })
    cpSync(here, there, { recursive: true })
    end()
    // Goes into the real workspace after the copy was made. Finding the 1 after the move shows
    // that the old copy was replaced, not adopted.
    await query('INSERT INTO a VALUES (1)')
    await call('relocate', { slug: 't1', parentPath: there })
    expect((await query('SELECT x FROM a')).rows).toEqual([[1]])
    expect([readdirSync(here), readdirSync(there)]).toEqual([[], ['t1']])

    // The workspace may lie by now where the copy was left, also under another name of that folder.
    const otherName = join(userDataPath, 'other-name')
    symlinkSync(here, otherName)
    for (const place of [here, otherName]) {
      await call('relocate', { slug: 't1', parentPath: here })
      await call('relocate', { slug: 't1', parentPath: otherName })
      // Here the leftover is the workspace itself, once by its own path and once through the link.
      // Clearing it away as an old copy would destroy the data, so the row must survive the move.
      end(join(place, 't1'))
      await call('relocate', { slug: 't1', parentPath: there })
      expect((await query('SELECT x FROM a')).rows).toEqual([[1]])
    }
  })

  it('refuses targets in use and leaves folders that hold no workspace', async () => {
    const parentPath = join(userDataPath, 'elsewhere')
    mkdirSync(join(parentPath, 't1'), { recursive: true })
    await query('CREATE TABLE a(x)')
    // Even an empty folder at the target counts as in use.
    await expect(call('relocate', { slug: 't1', parentPath })).rejects.toThrow(`Workspace destination already exists: ${join(parentPath, 't1')}`)
    await expect(call('relocate', { slug: 't1', parentPath: '/' })).rejects.toThrow('filesystem root')

    await call('locationConfigure', { slug: 'other', parentPath })
    // This folder is registered as a workspace but holds just a private file. Deleting all
    // workspaces must spare it, although the data folder's own workspaces go.
    mkdirSync(join(parentPath, 'other'))
    writeFileSync(join(parentPath, 'other/private.txt'), 'mine')
    await call('fileDelete', { path: 'workspaces', recursive: true })
    expect(existsSync(join(parentPath, 'other/private.txt'))).toBe(true)
    expect(existsSync(join(userDataPath, 'data/workspaces'))).toBe(false)
  })

  it('tells the other areas before a folder is renamed, moved or deleted, and goes on when one of them fails', async () => {
    const released: string[] = []
    const folderOf = (slug: string) => [join(userDataPath, 'data/workspaces'), join(userDataPath, 'elsewhere')].map(parent => join(parent, slug)).find(existsSync)
    // Notes for each notice whether the folder still exists at that moment, which turns the order
    // of notice and deletion into something that can be compared.
    const release = async (slug: string) => void released.push(`${slug} ${folderOf(slug) ? 'lies there' : 'is gone'}`)
    // Two areas, the first of which fails with 'busy' each time. The same function serves for
    // releasing, forgetting and clearing, so every kind of notice lands in one list; clearing has
    // no slug and uses t3.
    call = openStorage(userDataPath, () => [async () => Promise.reject(new Error('busy')), release].map(releaseWorkspace => ({ register() {}, releaseWorkspace, forgetWorkspace: releaseWorkspace, clearData: () => releaseWorkspace('t3') })))(silentPage())
    await query('CREATE TABLE a(x)')
    await call('pathMove', { sourcePath: 'workspaces/t1', destinationPath: 'workspaces/t2' })
    await call('relocate', { slug: 't2', parentPath: join(userDataPath, 'elsewhere') })
    // The answer names all that was not deleted, also what lies behind a link.
    symlinkSync(userDataPath, join(userDataPath, 'elsewhere/t2/attachments'))
    expect(await call('fileDelete', { path: 'workspaces/t2', recursive: true })).toEqual({ success: true, remains: ['busy', userDataPath] })
    await call('dirCreate', { path: 'workspaces/t3' })
    expect(await call('fileDelete', { path: 'workspaces', recursive: true })).toEqual({ success: true, remains: ['busy'] })
    // A rename and a move give one notice each, before the folder goes. Deleting t2 gives one
    // before and one after. Deleting everything does the same for t3, and the last entry comes
    // from clearData.
    expect(released).toEqual(['t1 lies there', 't2 lies there', 't2 lies there', 't2 is gone', 't3 lies there', 't3 is gone', 't3 is gone'])
  })

  it('goes on with clearing everything when the program was killed in the middle', async () => {
    // Each use builds an area of its own over the same folder, so whatever carries over from one
    // to the next must have been written to the disk.
    const startWith = (clearData: () => Promise<void>) => {
      const channels = createChannelRegistry()
      const area = createWorkspaceStorageArea({ userDataPath, log: console, areas: () => [{ register() {}, clearData }] })
      area.register(channels)
      return { start: area.init!, clear: () => channels.answer(silentPage(), 'workspaceStorage:fileDelete', [{ path: 'workspaces', recursive: true }]) }
    }
    // The promise that clearData returns never settles, so the deletion stays in the middle as
    // after a kill. The test goes on as soon as clearData has been entered.
    await new Promise<void>((isKilled) => {
      void startWith(() => {
        isKilled()
        return new Promise(() => {})
      }).clear()
    })
    const clearData = vi.fn(async () => {})
    // The first start must finish the clearing, and the second must find nothing left to do: one
    // call in all.
    await startWith(clearData).start()
    await startWith(clearData).start()
    expect(clearData).toHaveBeenCalledOnce()
  })
})
