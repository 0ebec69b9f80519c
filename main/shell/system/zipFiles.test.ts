/*
 * Sends real files through real archives: `writeZip` packs them, `readZip` or `unzip` brings them
 * back, and names, bytes and rights are compared. Each test works in a new folder below the home
 * folder, so none depends on another. The platform goes in as an argument, which lets the naming
 * rules of Windows run on other systems. In places the system's own `unzip` program reads the
 * archive as an independent judge of the format.
 */
import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { unzip } from './archives.ts'
import { listFiles, readZip, writeZip } from './zipFiles.ts'

const SIZE = 300_000

// Both contents are larger than the 131,072 bytes from which `writeZip` takes samples before it
// decides between packing and storing.
it.each([
  ['packs texts', Buffer.from('a text '.repeat(SIZE / 7)), (size: number) => size < 10_000],
  ['spares itself the work for pictures', randomBytes(SIZE), (size: number) => size === SIZE],
])('%s, and brings them back', async (_, bytes, isExpected) => {
  const folder = mkdtempSync(join(homedir(), 'zip-'))
  const [file, archive] = [join(folder, 'file'), join(folder, 'archive.zip')]
  const { signal } = new AbortController()
  writeFileSync(file, bytes)
  await writeZip(archive, [{ name: 'a/file', path: file }], signal)
  // What is left is the content alone. The name stands in the file header and again in the
  // directory, and the fixed parts take 30, 46 and 22 bytes. An archive of 300,110 bytes thus
  // holds 300,000 bytes of content, which for random bytes proves that they were stored.
  expect(isExpected(statSync(archive).size - 'a/file'.length * 2 - 30 - 46 - 22)).toBe(true)
  // Other programs can read the archive, too.
  execFileSync('unzip', ['-tq', archive])
  await readZip(archive, join(folder, 'unpacked'), { isWanted: () => true, signal })
  expect(readFileSync(join(folder, 'unpacked/a/file')).equals(bytes)).toBe(true)
})

it.each(['linux', 'win32'] as const)('brings back on %s what people keep in folders', async (platform) => {
  const folder = mkdtempSync(join(homedir(), 'zip-'))
  const [source, disk, archive, unpacked] = ['source', 'disk', 'archive.zip', 'unpacked'].map(name => join(folder, name)) as [string, string, string, string]
  // Here "é" is the single byte E9, which is no UTF-8. A path given as text would be written as
  // UTF-8 and name another file.
  const latin1 = (name: string) => Buffer.concat([Buffer.from(`${source}/`), Buffer.from(name, 'latin1')])
  mkdirSync(join(source, 'deep/empty'), { recursive: true })
  mkdirSync(latin1('Übung'))
  mkdirSync(disk)
  // Each file holds its own path, so its content tells later which of the two "é" it was. The one
  // in UTF-8 keeps the name, the other comes back as "_é".
  for (const path of [join(source, 'standup 10:30.md'), join(source, 'a\\b.md'), latin1('Übung/ä.txt'), latin1('é'), join(source, 'é'), join(disk, 'photo')])
    writeFileSync(path, path)
  writeFileSync(join(source, 'deep/run.sh'), '', { mode: 0o755 })
  symlinkSync(disk, join(source, 'linked'))
  // Closes a circle: source, linked, around, source. The search must stop at "around", because it
  // leads to a folder that it came through.
  symlinkSync(source, join(disk, 'around'))
  symlinkSync(join(source, 'nowhere'), join(source, 'dead'))
  // This link stays inside the source and is packed as a file even when links are not followed.
  // "key" leads outside and is packed only when they are.
  symlinkSync('run.sh', join(source, 'deep/alias'))
  symlinkSync(join(disk, 'photo'), join(source, 'key'))

  const { signal } = new AbortController()
  const pack = (followsLinks: boolean) => writeZip(archive, listFiles(source, '', signal, { followsLinks }), signal)
  await pack(true)
  execFileSync('unzip', ['-tq', archive])
  await readZip(archive, unpacked, { isWanted: () => true, signal, platform })
  const onWindows = platform === 'win32'
  // "dead" and "linked/around" are expected nowhere. For Windows the backslash separates folders,
  // so "a\b.md" becomes "b.md" in a folder "a", and the colon is stored in encoded form.
  const expected = [onWindows ? 'a/b.md' : 'a\\b.md', ...onWindows ? ['a'] : [], 'deep', 'deep/empty', 'deep/run.sh', 'deep/alias', 'key', 'linked', 'linked/photo', onWindows ? '~vorn-path~standup 10%3A30.md' : 'standup 10:30.md', 'Übung', 'Übung/ä.txt', 'é', '_é']
  expect(readdirSync(unpacked, { recursive: true }).sort()).toEqual(expected.sort())
  expect(readFileSync(join(unpacked, 'é'), 'utf8')).toBe(join(source, 'é'))
  // Only the owner's right to start a file survives: 755 comes back as 700, and a file without
  // that right as 600.
  expect(['deep/run.sh', 'é'].map(name => statSync(join(unpacked, name)).mode & 0o777)).toEqual([0o700, 0o600])
  // A file that Windows had to store under another name gets its own name back on other systems.
  await writeZip(archive, listFiles(unpacked, '', signal), signal)
  await readZip(archive, join(folder, 'again'), { isWanted: () => true, signal })
  expect(readdirSync(join(folder, 'again'))).toContain('standup 10:30.md')

  await pack(false)
  await readZip(archive, join(folder, 'safe'), { isWanted: () => true, signal, platform })
  // Without following links, just what lies behind links out of the source is missing.
  // "deep/alias" is still there.
  expect(expected.filter(name => !existsSync(join(folder, 'safe', name)))).toEqual(['key', 'linked', 'linked/photo'])
})

it('lets no name out of the folder that only Windows takes for a way up', async () => {
  const folder = mkdtempSync(join(homedir(), 'zip-'))
  const archive = join(folder, 'archive.zip')
  writeFileSync(join(folder, 'file'), '')
  // Backslashes are turned into "/" before the segments are decoded, so these appear only
  // afterwards, as "..\..\file" within one segment. `placeOf` has to refuse it.
  await writeZip(archive, [{ name: 'a/~vorn-path~..%5C..%5Cfile', path: join(folder, 'file') }], new AbortController().signal)
  await expect(readZip(archive, join(folder, 'unpacked'), { isWanted: () => true, platform: 'win32' })).rejects.toThrow('cannot be unpacked')
})

it('reads names in the letters of DOS, which Windows writes', async () => {
  const folder = mkdtempSync(join(homedir(), 'zip-'))
  const archive = join(folder, 'archive.zip')
  writeFileSync(join(folder, 'file'), '')
  // The digits hold the place of one byte each. Replacing them later keeps all lengths and offsets
  // in the records valid.
  await writeZip(archive, ['B1r', 'B2r', 'Übung'].map(name => ({ name, path: join(folder, 'file') })), new AbortController().signal)
  // The bytes 84 and 81 are "ä" and "ü" in code page 850 and no UTF-8 by themselves. "Übung" stays
  // UTF-8, so one archive holds both kinds. Reading and writing as Latin-1 leaves every other byte
  // as it was.
  const bytes = readFileSync(archive, 'latin1').replaceAll('B1r', 'B\x84r').replaceAll('B2r', 'B\x81r')
  writeFileSync(archive, bytes, 'latin1')
  await readZip(archive, join(folder, 'unpacked'), { isWanted: () => true })
  expect(readdirSync(join(folder, 'unpacked')).sort()).toEqual(['Bär', 'Bür', 'Übung'])
})

// The first name has 60,001 bytes and still fits the 16-bit length of a record. In the second case
// all names are one to Windows, so each needs one more "_" than the name before; the 257th would
// need 256, over the limit of 255.
it.each([
  ['folders in each other', [`${'a/'.repeat(30_000)}b`]],
  ['names that differ only in their case', Array.from({ length: 300 }, (_, number) => number.toString(2).padStart(9, '0').replaceAll('0', 'a').replaceAll('1', 'A'))],
])('refuses at once more %s than any system takes', async (_, names) => {
  const folder = mkdtempSync(join(homedir(), 'zip-'))
  const [archive, path] = [join(folder, 'archive.zip'), join(folder, 'file')]
  writeFileSync(path, '')
  await writeZip(archive, names.map(name => ({ name, path })), new AbortController().signal)
  await expect(readZip(archive, join(folder, 'unpacked'), { isWanted: () => true, platform: 'win32' })).rejects.toThrow(/ENAMETOOLONG|damaged/)
})

// The expected names stand in the order of the packed ones, and each file holds its original name.
// On Windows "makefile" finds its name taken, "Docs" gives way to the folder "docs", and only the
// last part of a path gets the "_".
it.each([
  ['linux', ['Makefile', 'makefile', 'Docs', 'docs/a', 'docs/A']],
  ['win32', ['Makefile', '_makefile', '_Docs', 'docs/a', 'docs/_A']],
] as const)('loses none of the files on %s whose names differ only in their case', async (platform, expected) => {
  const folder = mkdtempSync(join(homedir(), 'zip-'))
  const [archive, unpacked] = [join(folder, 'archive.zip'), join(folder, 'unpacked')]
  const names = ['Makefile', 'makefile', 'Docs', 'docs/a', 'docs/A']
  names.forEach((name, index) => writeFileSync(join(folder, String(index)), name))
  await writeZip(archive, names.map((name, index) => ({ name, path: join(folder, String(index)) })), new AbortController().signal)
  await readZip(archive, unpacked, { isWanted: () => true, platform })
  expect(expected.map(name => readFileSync(join(unpacked, name), 'utf8'))).toEqual(names)
})

it.each(['linux', 'win32'] as const)('unpacks several archives into one folder on %s, where the last one wins', async (platform) => {
  const folder = mkdtempSync(join(homedir(), 'zip-'))
  const [target, archive, log] = [join(folder, 'unpacked'), join(folder, 'package.download'), { info() {}, warn() {}, error() {} }]
  // Both archives hold "bin/shared", which the second must replace, while "bin/first" from the
  // first must stay.
  for (const text of ['first', 'second']) {
    writeFileSync(join(folder, text), text)
    await writeZip(archive, ['bin/shared', `bin/${text}`].map(name => ({ name, path: join(folder, text) })), new AbortController().signal)
    await unzip(archive, target, log, platform)
  }
  expect(['shared', 'first', 'second'].map(name => readFileSync(join(target, 'bin', name), 'utf8'))).toEqual(['second', 'first', 'second'])
  // Two bytes are too few for an end record, and the error has to name the archive.
  writeFileSync(archive, 'PK')
  await expect(unzip(archive, target, log, platform)).rejects.toThrow(`Failed to extract ${archive}`)
})

// The system's administrator may read everything, whatever the rights of a file.
it.skipIf(!process.getuid?.())('leaves out what may not be read where somebody is told, and fails where nobody is', async () => {
  const folder = mkdtempSync(join(homedir(), 'zip-'))
  const [source, archive] = [join(folder, 'source'), join(folder, 'archive.zip')]
  const closed = ['file', 'folder'].map(name => join(source, name))
  mkdirSync(closed[1]!, { recursive: true })
  for (const path of [closed[0]!, join(source, 'open')])
    writeFileSync(path, 'text')
  closed.forEach(path => chmodSync(path, 0))
  // Runs even when an expectation fails, so that the closed folder can be opened and deleted
  // afterwards.
  onTestFinished(() => closed.forEach(path => chmodSync(path, 0o700)))

  const { signal } = new AbortController()
  const unreadable: string[] = []
  const onUnreadable = (path: string) => void unreadable.push(path)
  // Both calls need the function: the closed folder fails while `listFiles` reads it, the closed
  // file only when `writeZip` opens it.
  await writeZip(archive, listFiles(source, '', signal, { onUnreadable }), signal, onUnreadable)
  expect(unreadable.sort()).toEqual(closed)
  // The closed folder leaves no entry at all, not even one for an empty folder.
  expect(execFileSync('unzip', ['-Z1', archive], { encoding: 'utf8' })).toBe('open\n')
  await expect(writeZip(archive, listFiles(source, '', signal), signal)).rejects.toThrow('EACCES')
})
