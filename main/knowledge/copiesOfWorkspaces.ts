import type { ListDatabases } from '#main/storage/workspaceStorageArea.ts'
import type { ThreadLog } from '#main/threads/threadService.ts'
import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { foldersIn, knowledgeFolders } from './knowledgeFolders.ts'
import { listStacks } from './stackRows.ts'

/** Removes the copied sources of a deleted stack or workspace. Only the workspace's database knows those of stacks that were never composed. They lie under the name that the workspace had when they were copied. */
export function createCopiesOfWorkspaces(
  { userDataPath, listDatabases, log }: { userDataPath: string, listDatabases: ListDatabases, log: Pick<ThreadLog, 'warn'> },
) {
  const { files, filesOf } = knowledgeFolders(userDataPath)
  /** The stacks of workspaces that are about to change or to be deleted. */
  const stacksOf = new Map<string, string[]>()

  /** The stacks of each workspace; nothing when a workspace's disk is away. A restored workspace holds the same stacks as the original. */
  async function listAllStacks(): Promise<string[][] | undefined> {
    const databases = await listDatabases()
    return databases.every(({ isThere }) => isThere) ? databases.filter(({ path }) => existsSync(path)).map(({ path }) => listStacks(path)) : undefined
  }

  async function removeUnneeded(stackIds: string[]): Promise<void> {
    const needed = stackIds.length > 0 ? await listAllStacks() : []
    const unneeded = needed ? stackIds.filter(id => !needed.some(ids => ids.includes(id))) : []
    for (const owner of unneeded.length > 0 ? foldersIn(files) : []) {
      for (const id of unneeded)
        await rm(filesOf(owner, id), { recursive: true, force: true })
    }
  }

  return {
    /** Whether several workspaces may have this stack, with the same copies. */
    async isShared(id: string): Promise<boolean> {
      const all = await listAllStacks()
      return !all || all.filter(ids => ids.includes(id)).length > 1
    },

    /** Call this once the stack's row is deleted. */
    forgetStack: (id: string): Promise<void> => removeUnneeded([id]),

    async noteStacks(slug: string): Promise<void> {
      stacksOf.delete(slug)
      const database = existsSync(files) && (await listDatabases()).find(workspace => workspace.slug === slug)
      try {
        if (database && database.isThere && existsSync(database.path))
          stacksOf.set(slug, listStacks(database.path))
      }
      catch (error) {
        log.warn(`The stacks in the workspace "${slug}" are not known:`, error)
      }
    },

    async forgetWorkspace(slug: string): Promise<void> {
      // Pages read for a stack that was never saved are known to no database.
      const stackIds = new Set([...stacksOf.get(slug) ?? [], ...foldersIn(join(files, slug))])
      stacksOf.delete(slug)
      await removeUnneeded([...stackIds])
    },
  }
}
