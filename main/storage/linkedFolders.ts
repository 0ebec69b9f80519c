import { existsSync } from 'node:fs'
import { lstat, readdir, readlink } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'

/** The folder itself and what lies in it. */
async function findLinks(folder: string): Promise<{ path: string, target: string }[]> {
  const names = await readdir(folder).catch(() => [])
  const links = await Promise.all([folder, ...names.map(name => join(folder, name))].map(path => readlink(path).then(target => [{ path, target: resolve(dirname(path), target) }], () => [])))
  return links.flat()
}

/**
 * Whoever keeps workspaces, attachments or stacks on another disk has put links in their places, and of these only the links are removed.
 * Adds where they led to what else stays of these folders.
 */
export async function withLinkedFolders(folders: string[], remove: () => Promise<string[]>): Promise<string[]> {
  const links = (await Promise.all(folders.map(findLinks))).flat()
  const remains = await remove()
  const isGone = await Promise.all(links.map(({ path, target }) => lstat(path).then(() => false, () => existsSync(target))))
  return [...remains, ...links.filter((_, index) => isGone[index]).map(({ target }) => target)]
}
