import { join } from 'node:path'
import { pathExists } from '#main/shell/system/files.ts'
import { isPlainName, knowledgeFolders } from './knowledgeFolders.ts'

const COPY = /[\\/]data\.ks[\\/]files[\\/]([^\\/]+)[\\/]([^\\/]+)[\\/]([^\\/]+)$/

/** A stack names its copies by the place that the data folder had when they were made. Finds a copy after the folder was moved. */
export function createCopyFinder(userDataPath: string) {
  const { filesOf } = knowledgeFolders(userDataPath)
  return async (path: string): Promise<string> => {
    const [, slug, stackId, name] = COPY.exec(path) ?? []
    if (!isPlainName(slug) || !isPlainName(stackId) || !isPlainName(name) || await pathExists(path))
      return path
    const moved = join(filesOf(slug, stackId), name)
    return await pathExists(moved) ? moved : path
  }
}
