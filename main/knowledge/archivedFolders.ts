import { existsSync, readdirSync } from 'node:fs'
import { isPlainName, knowledgeFolders } from './knowledgeFolders.ts'

const [STORES, MANIFESTS, FILES] = ['knowledge-stores', 'knowledge-manifests', 'knowledge-files']
const namesIn = (folder: string) => existsSync(folder) ? readdirSync(folder) : []

/** The folders of a workspace's stacks, by the names that they have in its archives, and the way back. */
export function createArchivedFolders({ userDataPath }: { userDataPath: string }) {
  const folders = knowledgeFolders(userDataPath)

  return {
    foldersOfWorkspace(slug: string, root = userDataPath): Record<string, string> {
      const folders = knowledgeFolders(root)
      const composed = namesIn(folders.stores(slug)).filter(name => name.endsWith('.db')).map(name => name.slice(0, -'.db'.length))
      // Copied files lie under the name that their workspace had when they were copied.
      const files = namesIn(folders.files).flatMap(owner => namesIn(`${folders.files}/${owner}`)
        .filter(stackId => owner === slug || composed.includes(stackId))
        .map(stackId => [`${FILES}.${owner}.${stackId}`, folders.filesOf(owner, stackId)]))
      return { [STORES]: folders.stores(slug), [MANIFESTS]: folders.manifests(slug), ...Object.fromEntries(files) }
    },
    placeOfFolder(slug: string, name: string): string | undefined {
      const [kind, owner, ...rest] = name.split('.')
      const stackId = rest.join('.')
      if (kind === FILES)
        return isPlainName(owner) && isPlainName(stackId) ? folders.filesOf(owner, stackId) : undefined
      return name === STORES ? folders.stores(slug) : name === MANIFESTS ? folders.manifests(slug) : undefined
    },
  }
}
