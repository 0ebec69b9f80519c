import { existsSync } from 'node:fs'
import { lstat, readdir, readlink } from 'node:fs/promises'
import { join, resolve } from 'node:path'

async function findLinks(folder: string): Promise<{ path: string, target: string }[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  return Promise.all(entries.filter(entry => entry.isSymbolicLink()).map(async ({ name }) => ({ path: join(folder, name), target: resolve(folder, await readlink(join(folder, name))) })))
}

/**
 * Who keeps attachments or stacks on another disk has put links in their places, and of these only the links are removed.
 * Adds where they led to what else stays of these folders.
 */
export async function withLinkedFolders(folders: string[], remove: () => Promise<string[]>): Promise<string[]> {
  const links = (await Promise.all(folders.map(findLinks))).flat()
  const remains = await remove()
  const isGone = await Promise.all(links.map(({ path, target }) => lstat(path).then(() => false, () => existsSync(target))))
  return [...remains, ...links.filter((_, index) => isGone[index]).map(({ target }) => target)]
}
