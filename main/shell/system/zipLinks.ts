import { copyFile, lstat, readFile, readlink, realpath, rm, symlink } from 'node:fs/promises'
import { dirname, isAbsolute, join, posix, relative, resolve, sep } from 'node:path'
import { decodeWindowsPathSegment } from '#main/storage/storagePaths.ts'

const [KIND, LINK] = [0o170000, 0o120000]
export const LINK_MODE = LINK | 0o777
export const isLink = (mode: number): boolean => (mode & KIND) === LINK
/** Longer texts are no paths. */
const LONGEST = 4096

export function isInside(path: string, folder: string, separator = sep): boolean {
  return (path + separator).startsWith(folder.endsWith(separator) ? folder : folder + separator)
}

/** Where a link leads, seen from its own folder and with "/" between the names, also when nothing is there. Nothing when it leaves the root. */
export async function readInnerLink(path: string, root: string): Promise<string | undefined> {
  const folder = dirname(path)
  const text = await readlink(path).catch(() => undefined)
  if (text === undefined)
    return undefined
  const target = resolve(folder, text)
  // Some links hold an absolute path, which begins elsewhere when the root lies behind a link.
  const start = [root, await realpath(root)].find(start => isInside(target, start))
  if (start === undefined)
    return undefined
  // Git takes another text for a change.
  return sep === '/' && !isAbsolute(text) ? text : (relative(folder, join(root, relative(start, target))) || '.').split(sep).join('/')
}

/** A link that was unpacked as the file that holds its text. It may lead to nothing outside of a folder of the archive. */
export interface UnpackedLink { name: string, path: string, within: string }

/** The link's text, and the name in the archive to which the link leads. */
async function readUnpacked({ name, path, within }: UnpackedLink): Promise<{ text: string, goal: string } | undefined> {
  const { size } = await lstat(path)
  const text = size < LONGEST ? (await readFile(path, 'utf8')).split('/').map(decodeWindowsPathSegment).join('/') : ''
  // Not resolved from a root: above it, as many ".." as one likes would lead to the root again.
  const goal = posix.join(posix.dirname(name), text)
  return text && !posix.isAbsolute(text) && isInside(goal, within, '/') ? { text, goal } : undefined
}

/** Whether the path only goes up at its beginning. Behind another link, "l/.." is not the folder that holds "l" and may lead out. */
const isStraight = (text: string) => !text.replace(/^(?:\.\.?(?:\/+|$))+/, '').split('/').includes('..')

/** Turns unpacked links into real ones, once all other files are there. Where the system refuses a link to a file, that file is copied. Other refused links are left out, and so are those that lead outside. */
export async function makeLinks(links: UnpackedLink[], placeOf: (name: string) => string | undefined): Promise<void> {
  const found: { path: string, target: string, text: string }[] = []
  for (const link of links) {
    const { path } = link
    const { text, goal } = await readUnpacked(link) ?? {}
    const target = goal && placeOf(goal)
    await rm(path)
    if (target)
      found.push({ path, target, text: sep === '/' && isStraight(text!) ? text! : relative(dirname(path), target) || '.' })
  }
  for (const { path, target, text } of found) {
    await symlink(text, path)
      .catch(async () => (await lstat(target)).isFile() && copyFile(target, path))
      .catch(() => {})
  }
}
