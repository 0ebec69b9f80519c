/*
 * Hashes a file as it streams from the disk, in pieces of at most 1 MiB, so that memory use does
 * not grow with the size of the file.
 */
import type { ThreadService } from '#main/threads/threadService.ts'
import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'

export interface DigestFunctions { digest: (algorithm: 'sha256' | 'sha512', path: string) => string }

export function createService(): ThreadService<DigestFunctions> {
  return {
    async digest(algorithm, path) {
      const digest = createHash(algorithm)
      for await (const piece of createReadStream(path, { highWaterMark: 1024 * 1024 }))
        digest.update(piece as Uint8Array)
      return digest.digest('hex')
    },
  }
}
