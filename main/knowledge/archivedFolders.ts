import type { ThreadLog } from '#main/threads/threadService.ts'
import { existsSync, readdirSync } from 'node:fs'
import { foldersIn, isPlainName, knowledgeFolders } from './knowledgeFolders.ts'
import { listClassicStacks, listStacks } from './stackRows.ts'

const [STORES, MANIFESTS, FILES, CLASSIC] = ['knowledge-stores', 'knowledge-manifests', 'knowledge-files', 'knowledge-classic']
const namesIn = (folder: string) => existsSync(folder) ? readdirSync(folder) : []

/** The folders of a workspace's stacks, by the names that they have in its archives, and the way back. */
export function createArchivedFolders({ userDataPath, log }: { userDataPath: string, log: Pick<ThreadLog, 'warn'> }) {
  const folders = knowledgeFolders(userDataPath)

  /** Nothing when the database cannot be read. */
  function read(list: (databasePath: string) => string[], databasePath: string): string[] | undefined {
    try {
      return list(databasePath)
    }
    catch (error) {
      log.warn(`The stacks in ${databasePath} are not known:`, error)
    }
  }

  /** The classic stores of all workspaces lie in one folder; only the database tells which ones are this workspace's. */
  function classicStores(databasePath: string, root: string): [name: string, folder: string][] {
    const { classicStores, classicStore } = knowledgeFolders(root)
    // A store that is here already is never mixed with that of another installation.
    const isMissing = (id: string) => root === userDataPath || !existsSync(folders.classicStore(id))
    const stacks = existsSync(classicStores) && read(listClassicStacks, databasePath)
    return stacks ? stacks.filter(isMissing).map(id => [`${CLASSIC}.${id}`, classicStore(id)]) : []
  }

  return {
    foldersOfWorkspace(slug: string, databasePath: string, root = userDataPath): Record<string, string> {
      const folders = knowledgeFolders(root)
      const composed = namesIn(folders.stores(slug)).filter(name => name.endsWith('.db')).map(name => name.slice(0, -'.db'.length))
      const stacks = existsSync(folders.files) ? read(listStacks, databasePath) : []
      // Copied files lie under the name that their workspace had at that time. Today another workspace may have that name.
      const files = foldersIn(folders.files).flatMap(owner => foldersIn(`${folders.files}/${owner}`)
        .filter(stackId => composed.includes(stackId) || (stacks ? stacks.includes(stackId) : owner === slug))
        .map(stackId => [`${FILES}.${owner}.${stackId}`, folders.filesOf(owner, stackId)]))
      return { [STORES]: folders.stores(slug), [MANIFESTS]: folders.manifests(slug), ...Object.fromEntries([...files, ...classicStores(databasePath, root)]) }
    },
    cleanerOfFolder: (name: string): URL | undefined => name.startsWith(`${CLASSIC}.`) ? new URL('./classic/storeCopies.ts', import.meta.url) : undefined,
    placeOfFolder(slug: string, name: string): string | undefined {
      const [kind, owner, ...rest] = name.split('.')
      const stackId = rest.join('.')
      if (kind === FILES)
        return isPlainName(owner) && isPlainName(stackId) ? folders.filesOf(owner, stackId) : undefined
      if (kind === CLASSIC) {
        const classicId = name.slice(CLASSIC.length + 1)
        return isPlainName(classicId) ? folders.classicStore(classicId) : undefined
      }
      return name === STORES ? folders.stores(slug) : name === MANIFESTS ? folders.manifests(slug) : undefined
    },
  }
}
