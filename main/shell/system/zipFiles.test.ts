import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { unzip } from './archives.ts'
import { readZip, writeZip } from './zipFiles.ts'

const SIZE = 300_000

it.each([
  ['packs texts', Buffer.from('a text '.repeat(SIZE / 7)), (size: number) => size < 10_000],
  ['spares itself the work for pictures', randomBytes(SIZE), (size: number) => size === SIZE],
])('%s, and brings them back', async (_, bytes, isExpected) => {
  const folder = mkdtempSync(join(homedir(), 'zip-'))
  const [file, archive] = [join(folder, 'file'), join(folder, 'archive.zip')]
  const { signal } = new AbortController()
  writeFileSync(file, bytes)
  await writeZip(archive, [{ name: 'a/file', path: file }], signal)
  expect(isExpected(statSync(archive).size - 'a/file'.length * 2 - 30 - 46 - 22)).toBe(true)
  // Other programs can read it, too.
  execFileSync('unzip', ['-tq', archive])
  await readZip(archive, join(folder, 'unpacked'), { isWanted: () => true, signal })
  expect(readFileSync(join(folder, 'unpacked/a/file')).equals(bytes)).toBe(true)
})

it.each(['linux', 'win32'] as const)('unpacks several archives into one folder on %s, where the last one wins', async (platform) => {
  const folder = mkdtempSync(join(homedir(), 'zip-'))
  const [target, archive, log] = [join(folder, 'unpacked'), join(folder, 'package.download'), { info() {}, warn() {}, error() {} }]
  for (const text of ['first', 'second']) {
    writeFileSync(join(folder, text), text)
    await writeZip(archive, ['bin/shared', `bin/${text}`].map(name => ({ name, path: join(folder, text) })), new AbortController().signal)
    await unzip(archive, target, log, platform)
  }
  expect(['shared', 'first', 'second'].map(name => readFileSync(join(target, 'bin', name), 'utf8'))).toEqual(['second', 'first', 'second'])
  writeFileSync(archive, 'PK')
  await expect(unzip(archive, target, log, platform)).rejects.toThrow(`Failed to extract ${archive}`)
})
