import type { ListDatabases } from '../storage/workspaceStorageArea.ts'
import type { ThreadLog } from '../threads/threadService.ts'
import { existsSync, readdirSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { knowledgeFolders } from './knowledgeFolders.ts'
import { listStacks } from './stackRows.ts'

/** Removes the copied sources of a workspace that is deleted. Those of stacks that were never composed are known to its database alone, and lie under the name that it had when they were copied. */
export function createCopiesOfWorkspaces({ userDataPath, listDatabases, log }: { userDataPath: string, listDatabases: ListDatabases, log: Pick<ThreadLog, 'warn'> }) {
  const { files, filesOf } = knowledgeFolders(userDataPath)
  /** Of workspaces that are about to change or go. */
  const stacksOf = new Map<string, string[]>()

  return {
    async noteStacks(slug: string): Promise<void> {
      stacksOf.delete(slug)
      const database = existsSync(files) && (await listDatabases()).find(workspace => workspace.slug === slug)
      try {
        if (database && existsSync(database.path))
          stacksOf.set(slug, listStacks(database.path))
      }
      catch (error) {
        log.warn(`The stacks in the workspace "${slug}" are not known:`, error)
      }
    },

    async forgetWorkspace(slug: string): Promise<void> {
      const unneeded = new Set(stacksOf.get(slug))
      stacksOf.delete(slug)
      for (const { path } of unneeded.size > 0 ? await listDatabases() : []) {
        // One whose disk is away may hold the same stacks, as a restored workspace does.
        if (!existsSync(dirname(path)))
          return
        if (existsSync(path))
          listStacks(path).forEach(id => unneeded.delete(id))
      }
      for (const owner of unneeded.size > 0 ? readdirSync(files) : []) {
        for (const id of unneeded)
          await rm(filesOf(owner, id), { recursive: true, force: true })
      }
    },
  }
}
