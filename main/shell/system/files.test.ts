import { expect, it, vi } from 'vitest'
import { renamePatiently } from './files.ts'

it.each([
  ['waits on Windows for a virus scanner', 'win32', 'EPERM', 3],
  ['waits for nothing that will not come', 'win32', 'ENOENT', 1],
  ['asks other systems once', 'linux', 'EPERM', 1],
] as const)('%s', async (_, platform, code, attempts) => {
  const move = vi.fn(async () => {
    if (move.mock.calls.length < 3)
      throw Object.assign(new Error(code), { code })
  })
  const outcome = await renamePatiently('a', 'b', { platform, move }).then(() => undefined, (error: Error) => error.message)
  expect([move.mock.calls.length, outcome]).toEqual([attempts, attempts === 3 ? undefined : code])
})
