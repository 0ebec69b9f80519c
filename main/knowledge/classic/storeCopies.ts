import type { ThreadService, ThreadSurroundings } from '#main/threads/threadService.ts'
import { rm, writeFile } from 'node:fs/promises'
import { packCleaned } from './cleanStore.ts'
import { confineDatabase } from './confineDatabase.ts'

confineDatabase()

/** For the thread that packs workspaces. */
export { copyCleaned } from './cleanStore.ts'

export interface StoreCopyFunctions {
  /** Writes a store into a compressed tar archive, without what was deleted from it. Answers false for a damaged one. */
  packCleaned: (folder: string, outputPath: string) => boolean
}

/** Does what takes seconds and needs only a copy of a store, so that searches in the store go on. */
export function createService({ log }: ThreadSurroundings): ThreadService<StoreCopyFunctions> {
  return {
    async packCleaned(folder, outputPath) {
      const copy = `${outputPath}.copy`
      const archive = await packCleaned(folder, copy, log).finally(() => rm(copy, { recursive: true, force: true }))
      if (archive)
        await writeFile(outputPath, archive.stream())
      return archive !== undefined
    },
  }
}
