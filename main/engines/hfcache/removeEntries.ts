import type { Dirent } from 'node:fs'
import { readdir, readlink, rm, stat } from 'node:fs/promises'
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { PARTIAL_ENDING } from './cachedRepository.ts'

/** Deletes the first file last: a model is found by it, and can be removed again if this breaks off. */
export async function removeAll(paths: string[]): Promise<void> {
  for (const path of paths.toReversed())
    await rm(path, { force: true })
}

export function isWithin(path: string, folder: string): boolean {
  const way = relative(folder, path)
  return way !== '' && way.split(sep)[0] !== '..' && !isAbsolute(way)
}

/**
 * Deletes the contents first, unless another entry needs them: without an entry nobody would find them
 * again. Unfinished downloads are deleted, too: none may run in this repository meanwhile.
 */
export async function removeEntries(entries: string[], repository: string): Promise<void> {
  const needed = await findNeededContents(repository, entries)
  const contents = await contentsOf(entries, repository)
  await removeAll([...contents].filter(content => isWithin(content, repository) && !needed.has(content)))
  const halves = (await filesOf(join(repository, 'blobs'))).filter(path => path.endsWith(PARTIAL_ENDING))
  await removeAll([...entries, ...halves])
}

/** The contents that a repository's entries need, apart from the entries in `apart`. */
export async function findNeededContents(repository: string, apart: string[]): Promise<Set<string>> {
  const entries = await filesOf(join(repository, 'snapshots'))
  return contentsOf(entries.filter(path => !apart.includes(path)), repository)
}

/** A symbolic link leads to its content, a hard link is the same file. An entry that was moved or copied to its place has no other content. */
async function contentsOf(entries: string[], repository: string): Promise<Set<string>> {
  const idOf = (path: string) => stat(path, { bigint: true }).then(({ dev, ino, nlink }) => nlink > 1n ? `${dev} ${ino}` : undefined, () => undefined)
  const blobs = await filesOf(join(repository, 'blobs'))
  const ids = await Promise.all(blobs.map(idOf))
  const contents = await Promise.all(entries.map(entry => readlink(entry).then(target => resolve(dirname(entry), target), async () => {
    const id = await idOf(entry)
    return id && blobs[ids.indexOf(id)]
  })))
  return new Set(contents.filter(content => content !== undefined))
}

export async function filesOf(folder: string): Promise<string[]> {
  const entries: Dirent[] = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => [])
  return entries.filter(entry => !entry.isDirectory()).map(({ parentPath, name }) => join(parentPath, name))
}
