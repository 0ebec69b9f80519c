/*
 * Checks that a store is refused when its unpacked size exceeds the free space.
 */
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import { expect, it, vi } from 'vitest'
import { unpackStore } from './unpackStore.ts'

vi.mock('node:fs/promises', async original => ({ ...await original<object>(), statfs: async () => ({ bavail: 1, bsize: 4096 }) }))

it('unpacks nothing that would fill the disk', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'store-'))
  const archive = join(folder, 'data.tar.gz')
  // One MiB of zeros shrinks to roughly a kilobyte: the archive itself would fit into the 4096
  // free bytes, and only its unpacked length exceeds them.
  writeFileSync(archive, gzipSync(Buffer.alloc(1 << 20)))
  const log = { info: vi.fn(), warn: vi.fn(), error: vi.fn() } as never
  await expect(unpackStore(archive, join(folder, 'store'), log)).rejects.toThrow('not enough free space')
})
