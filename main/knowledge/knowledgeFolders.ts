import { existsSync, readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'

/** Ids come from outside, from archives too, and become names of files: nothing but a plain name may pass. */
export function isPlainName(name: unknown): name is string {
  return typeof name === 'string' && name !== '' && name !== '.' && name !== '..' && !/[/\\\0]/.test(name)
}

export function plainName(name: unknown): string {
  if (!isPlainName(name))
    throw new Error(`"${name}" cannot be the name of a file`)
  return name
}

/** Includes folders that the user has put on another disk, behind a link. Passes over files that systems add, such as ".DS_Store". */
export function foldersIn(folder: string): string[] {
  return existsSync(folder) ? readdirSync(folder).filter(name => statSync(join(folder, name), { throwIfNoEntry: false })?.isDirectory()) : []
}

/** Without it a folder holds no classic store. */
export const versionFile = (classicStore: string): string => join(classicStore, 'PG_VERSION')

/** Where the stacks' stores, copies of source files and folder manifests lie. */
export function knowledgeFolders(userDataPath: string) {
  const root = join(userDataPath, 'data.ks')
  return {
    root,
    /** For archives that are being imported. */
    arrivals: join(root, 'arrivals'),
    files: join(root, 'files'),
    allStores: join(root, 'dbs'),
    stores: (slug: string) => join(root, 'dbs', plainName(slug)),
    store: (slug: string, stackId: string) => join(root, 'dbs', plainName(slug), `${plainName(stackId)}.db`),
    filesOf: (slug: string, stackId: string) => join(root, 'files', plainName(slug), plainName(stackId)),
    /** Each stack of the older kind has one folder for all workspaces. */
    classicStores: join(userDataPath, 'data.vectors'),
    classicStore: (stackId: string) => join(userDataPath, 'data.vectors', plainName(stackId)),
    manifests: (slug: string) => join(root, 'manifests', plainName(slug)),
    manifest: (slug: string, stackId: string, folderId: string) => join(root, 'manifests', plainName(slug), plainName(stackId), `${plainName(folderId)}.json`),
  }
}
