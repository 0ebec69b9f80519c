import type { Dirent } from 'node:fs'
import { readdir, readlink, rm } from 'node:fs/promises'
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { PARTIAL_ENDING } from './cachedRepository.ts'

/** The first one last: by it a model is found, and can be removed once more if this breaks off. */
export async function removeAll(paths: string[]): Promise<void> {
  for (const path of paths.toReversed())
    await rm(path, { force: true })
}

export function isWithin(path: string, folder: string): boolean {
  const way = relative(folder, path)
  return way !== '' && way.split(sep)[0] !== '..' && !isAbsolute(way)
}

/**
 * Their contents go first, unless another entry leads to the same: without an entry nobody would find them again.
 * So does what a download has left half; none may run in this repository meanwhile.
 */
export async function removeEntries(entries: string[], repository: string): Promise<void> {
  const others = (await filesOf(repository)).filter(path => !entries.includes(path))
  const needed = new Set(await Promise.all(others.map(contentOf)))
  const contents = await Promise.all(entries.map(contentOf))
  await removeAll(contents.filter(content => content !== undefined && isWithin(content, repository) && !needed.has(content)) as string[])
  await removeAll([...entries, ...others.filter(path => path.endsWith(PARTIAL_ENDING))])
}

/** Where a link leads; a plain file is no link. */
const contentOf = (path: string): Promise<string | undefined> => readlink(path).then(target => resolve(dirname(path), target), () => undefined)

export async function filesOf(folder: string): Promise<string[]> {
  const entries: Dirent[] = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => [])
  return entries.filter(entry => !entry.isDirectory()).map(({ parentPath, name }) => join(parentPath, name))
}
