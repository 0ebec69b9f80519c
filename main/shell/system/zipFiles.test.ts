import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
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
