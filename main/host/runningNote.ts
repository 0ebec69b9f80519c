import { mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

/**
 * Tells the next start from this folder that a program runs from it, and where that one listens.
 * An update waits until it has ended.
 */
export function createRunningNote(folder = join(import.meta.dirname, '..', '..', 'dist', 'running')) {
  const note = join(folder, String(process.pid))
  return {
    async leave(lockAddress: string) {
      await mkdir(folder, { recursive: true })
      await writeFile(note, lockAddress)
    },
    remove: () => rm(note, { force: true }),
  }
}
