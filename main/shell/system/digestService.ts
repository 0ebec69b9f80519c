import type { ThreadService } from '#main/threads/threadService.ts'
import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'

export interface DigestFunctions { sha256: (path: string) => string }

export function createService(): ThreadService<DigestFunctions> {
  return {
    async sha256(path) {
      const digest = createHash('sha256')
      for await (const piece of createReadStream(path, { highWaterMark: 1024 * 1024 }))
        digest.update(piece as Uint8Array)
      return digest.digest('hex')
    },
  }
}
