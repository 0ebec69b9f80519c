/*
 * Checks that a rename is repeated only for a held file on Windows, and that removal goes on past
 * what it cannot delete. The rename uses a fake move, the removal real folders.
 */
import { chmodSync, mkdirSync, mkdtempSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { removeAll, renamePatiently } from './files.ts'

it.each([
  ['waits on Windows for a virus scanner', 'win32', 'EPERM', 3],
  ['waits for nothing that will not come', 'win32', 'ENOENT', 1],
  ['asks other systems once', 'linux', 'EPERM', 1],
] as const)('%s', async (_, platform, code, attempts) => {
  const move = vi.fn(async () => {
    // The current call is counted already, so the third one succeeds: on Windows two failures with
    // EPERM cost pauses of 50 and 100 ms.
    if (move.mock.calls.length < 3)
      throw Object.assign(new Error(code), { code })
  })
  const outcome = await renamePatiently('a', 'b', { platform, move }).then(() => undefined, (error: Error) => error.message)
  expect([move.mock.calls.length, outcome]).toEqual([attempts, attempts === 3 ? undefined : code])
})

// The system's administrator may delete everything, whatever the rights of a folder.
it.skipIf(!process.getuid?.())('removes all beside what it cannot, tells what stays, and follows no link', async () => {
  const folder = mkdtempSync(join(homedir(), 'remove-'))
  const [data, other, closed] = ['data', 'other', 'data/b/closed'].map(path => join(folder, path)) as [string, string, string]
  for (const path of [join(data, 'a'), join(data, 'c/deep'), closed, other])
    mkdirSync(path, { recursive: true })
  for (const path of [join(data, 'c/deep/file'), join(other, 'file')])
    writeFileSync(path, '')
  symlinkSync(other, join(closed, 'link'))
  // Without the right to write, the folder can be listed but its link cannot be deleted. So
  // `closed` and its parent `b` stay, while `a` and `c` must go.
  chmodSync(closed, 0o500)
  onTestFinished(() => chmodSync(closed, 0o700))
  // The missing path adds no reason, and the message names the link itself, the innermost thing
  // that stays.
  await expect(removeAll(data, join(folder, 'missing'))).rejects.toThrow(join(closed, 'link'))
  expect([readdirSync(data), readdirSync(other)]).toEqual([['b'], ['file']])
})
