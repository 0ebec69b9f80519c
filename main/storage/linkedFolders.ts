import { existsSync } from 'node:fs'
import { lstat, readdir, readlink } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'

/** The folder itself and what lies in it. */
async function findLinks(folder: string): Promise<{ path: string, target: string }[]> {
  const names = await readdir(folder).catch(() => [])
  const links = await Promise.all(
    [folder, ...names.map(name => join(folder, name))].map(path => readlink(path).then(target => [{ path, target: resolve(dirname(path), target) }], () => [])),
  )
  return links.flat()
}

/**
 * Users who keep workspaces, attachments or stacks on another disk have put links in their places, and only
 * these links are removed. The answer also names the folders to which they led.
 */
export async function withLinkedFolders(folders: string[], remove: () => Promise<string[]>): Promise<string[]> {
  const links = (await Promise.all(folders.map(findLinks))).flat()
  const remains = await remove()
  const isGone = await Promise.all(links.map(({ path, target }) => lstat(path).then(() => false, () => existsSync(target))))
  return [...remains, ...links.filter((_, index) => isGone[index]).map(({ target }) => target)]
}
