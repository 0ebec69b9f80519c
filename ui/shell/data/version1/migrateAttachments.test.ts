/*
 * Runs the migration of old attachment files on small ZIP archives built in memory, against a test
 * database and a map in place of the file system. An archive can be altered byte by byte before it
 * is read, which is how foreign file names, damage and cut ends are made. The tests then compare
 * the stored files, the rows of the attachments and the reported failures.
 */
import { strToU8, zipSync } from 'fflate'
import { beforeEach, expect, it, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { storedFiles } from '#test/testWorkspaceFiles.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaAttachments } from '#ui/data/schema/schema.ts'
import { migrateAttachmentFiles } from './migrateAttachments.ts'

vi.mock('#ui/data/files/workspaceFiles.ts', async () => (await import('#test/testWorkspaceFiles.ts')).workspaceFiles)

beforeEach(async () => {
  await openTestWorkspaceDb()
  storedFiles.clear()
  // Damaged files are logged as errors on purpose here, so the console is kept quiet.
  vi.spyOn(console, 'error').mockImplementation(() => {})
})

/**
 * Latin-1 gives each byte one character, so an archive can be edited as a string and turned back
 * without loss.
 */
const latin1 = (bytes: Uint8Array) => Buffer.from(bytes).toString('latin1')

/**
 * Level 0 stores the texts uncompressed, so a change can find them in the archive. Replacements
 * must keep the length, or the sizes and offsets noted in the ZIP no longer fit.
 */
function migrate(files: Record<string, string>, change = (bytes: string) => bytes) {
  const archive = Buffer.from(change(latin1(zipSync(Object.fromEntries(Object.entries(files).map(([name, text]) => [name, strToU8(text)])), { level: 0 }))), 'latin1')
  return migrateAttachmentFiles(new Blob([archive]), 'home', { signal: new AbortController().signal, report: () => {} })
}

const stored = async () => Object.fromEntries(await Promise.all([...storedFiles].map(async ([path, file]) => [path.replace('workspaces/home/attachments/', ''), await file.text()])))

it('takes the files of the folder, and never writes over another one', async () => {
  // Only a.txt qualifies: b.txt lies one folder deeper, .DS_Store begins with a dot, and c.txt is
  // outside of the folder.
  await migrate({ 'attachments/a.txt': 'first', 'attachments/deep/b.txt': 'b', 'attachments/.DS_Store': 'x', 'c.txt': 'c' })
  expect(await stored()).toEqual({ 'a.txt.migrated': 'first' })
  const again = { 'attachments/a.txt': 'first' }
  // The same file again counts as taken, with its 5 bytes, so a migration can be repeated.
  expect(await migrate(again)).toMatchObject({ detail: '1 file, 5.0 B', failures: [] })
  // "other" is as long as "first", so the size cannot tell which message means which file, and it
  // is refused. The file after it is still taken.
  expect(await migrate({ 'attachments/a.txt': 'other', 'attachments/d.txt': 'd' })).toMatchObject({ detail: '1 file, 1.0 B', failures: [{ name: 'a.txt', reason: 'Another file of this name is there already' }] })
  expect(await stored()).toEqual({ 'a.txt.migrated': 'first', 'd.txt.migrated': 'd' })
})

it('gives messages of another old database their own file, also when a kill has cut the first one', async () => {
  const db = getWorkspaceDb()
  // Two messages expect the same name but different sizes: 5 bytes for "first" and 7 for
  // "another".
  await db.insert(schemaAttachments).values([['a', 5], ['b', 7]].map(([id, size]) => ({ id: String(id), type: 'image' as const, name: 'plan.png', fileId: 'plan.png.migrated', metadata: { size: Number(size) } })))
  await migrate({ 'attachments/plan.png': 'first' })
  // The first round writes 7-plan.png.migrated and points b to it. In the second no row asks for
  // the old name with 7 bytes any more, but the equal file is there already, so it counts as
  // taken.
  for (const _ of ['once', 'again'])
    expect(await migrate({ 'attachments/plan.png': 'another' })).toMatchObject({ detail: '1 file, 7.0 B', failures: [] })
  expect(await stored()).toEqual({ 'plan.png.migrated': 'first', '7-plan.png.migrated': 'another' })
  expect((await db.select().from(schemaAttachments)).map(({ id, fileId }) => [id, fileId])).toEqual([['a', 'plan.png.migrated'], ['b', '7-plan.png.migrated']])
})

it('reads names as every system writes them', async () => {
  await migrate({ 'attachments/U\u0308ber.txt': 'macOS' })
  await migrate({ 'attachments/#bung.txt': 'Windows' }, bytes => bytes.replaceAll('#bung', '\x9Abung'))
  expect(await stored()).toEqual({ 'Über.txt.migrated': 'macOS', 'Übung.txt.migrated': 'Windows' })

  // In other countries Windows has other letters: what messages name is what was meant.
  const names = { 'фото.png': '\xE4\xAE\xE2\xAE.png', '表.png': '\x95\x5C.png', '照片.png': '\xD5\xD5\xC6\xAC.png' }
  storedFiles.clear()
  for (const [name, bytes] of Object.entries(names)) {
    // The same bytes can be read as several names. The one that an attachment in the database
    // expects is chosen, so this row has to exist before the migration.
    await getWorkspaceDb().insert(schemaAttachments).values({ id: name, type: 'image', name, fileId: `${name}.migrated` })
    // The placeholder has one character per byte, so the real bytes fit in its place. The
    // backslash put in as separator also occurs inside one of the names (\x5C), so that name must
    // survive the splitting into folders.
    const place = '#'.repeat(bytes.length)
    await migrate({ [`attachments/${place}`]: name }, archive => archive.replaceAll(`attachments/${place}`, `attachments\\${bytes}`))
  }
  expect(await stored()).toEqual(Object.fromEntries(Object.keys(names).map(name => [`${name}.migrated`, name])))
})

it('names a damaged file and brings the others', async () => {
  const files = { 'attachments/a.txt': 'good text', 'attachments/b.txt': 'bad text' }
  // One letter of the content changes and the length stays, so the ZIP can be read but the
  // checksum of b.txt no longer matches.
  expect(await migrate(files, bytes => bytes.replace('bad text', 'sad text'))).toMatchObject({ failures: [{ name: 'b.txt' }] })
  expect(await stored()).toEqual({ 'a.txt.migrated': 'good text' })
})

// Both are refused as a whole, before any file is written. The last 10 bytes belong to the record
// that closes a ZIP, and without it the directory cannot be found.
it.each([
  ['without the folder', () => migrate({ 'a.txt': 'a' })],
  ['cut in the middle', () => migrate({ 'attachments/a.txt': 'a' }, bytes => bytes.slice(0, -10))],
])('refuses an archive %s', async (_, refused) => {
  await expect(refused()).rejects.toThrow()
  expect(storedFiles.size).toBe(0)
})
