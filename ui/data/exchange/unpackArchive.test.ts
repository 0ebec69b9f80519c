/*
 * Forges the size that an archive declares for its one file and expects the unpacking to be
 * refused.
 */
import { randomBytes } from 'node:crypto'
import { zipSync } from 'fflate'
import { expect, it } from 'vitest'
import { unpackArchive } from './unpackArchive.ts'

it('refuses an archive that would fill the memory', async () => {
  const archive = Buffer.from(zipSync({ a: randomBytes(500_000) }, { level: 1 }))
  const size = archive.lastIndexOf('PK\x01\x02', archive.length, 'latin1') + 24
  // 500,000,000 is over both limits: 419,430,400 bytes, and 50 times the roughly 500,000 packed
  // bytes.
  archive.writeUInt32LE(500_000_000, size)
  await expect(unpackArchive(new Blob([archive]))).rejects.toThrow('unpacks to far more')
})
