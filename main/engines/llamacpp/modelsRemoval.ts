import type { Dirent } from 'node:fs'
import { readdir, readlink, rm, rmdir } from 'node:fs/promises'
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { pathExists } from '../../shell/system/files.ts'
import { pruneEmptyDirectories } from '../hfcache/cachedRepository.ts'
import { partsOfModel } from '../hfcache/modelParts.ts'
import { cachedRepositoryOf, isModelFile, isProjector, isWeights, templatePath } from './modelsPaths.ts'

/** Deletes a model with all that only it needed. */
export async function removeModelFiles(modelPath: string, { modelsFolder }: { modelsFolder: string }): Promise<void> {
  const files = partsOfModel(modelPath).flatMap(part => [part, templatePath(part)])
  const repository = cachedRepositoryOf(modelPath)
  if (repository)
    return removeFromCache(files, repository.folder)

  const folder = dirname(modelPath)
  await removeAll(files)
  const names = await readdir(folder).catch(() => [])
  if (!names.some(isModelFile))
    await removeAll(names.filter(isProjector).map(name => join(folder, name)))
  await removeEmptyFolders(folder, modelsFolder)
}

/** The first one last: by it a model is found, and can be removed once more if this breaks off. */
async function removeAll(paths: string[]): Promise<void> {
  for (const path of paths.toReversed())
    await rm(path, { force: true })
}

/** From here upwards; the models folder itself stays. */
async function removeEmptyFolders(folder: string, modelsFolder: string): Promise<void> {
  if (!isWithin(folder, modelsFolder))
    return
  const isRemoved = await rmdir(folder).then(() => true, () => false)
  if (isRemoved)
    await removeEmptyFolders(dirname(folder), modelsFolder)
}

function isWithin(path: string, folder: string): boolean {
  const way = relative(folder, path)
  return way !== '' && way.split(sep)[0] !== '..' && !isAbsolute(way)
}

async function removeFromCache(files: string[], repository: string): Promise<void> {
  await removeEntries(files, repository)
  const left = await filesOf(join(repository, 'snapshots'))
  const isPresent = await Promise.all(left.map(pathExists))
  const usable = left.filter((_, index) => isPresent[index])
  if (!usable.some(isModelFile)) {
    // Another engine may have its own form of the model here.
    if (!usable.some(path => path.endsWith('.safetensors')))
      return rm(repository, { recursive: true, force: true })
    await removeEntries(left.filter(isWeights), repository)
  }
  await pruneEmptyDirectories(repository)
}

/** Their contents go first, unless another entry leads to the same: without an entry nobody would find them again. */
async function removeEntries(entries: string[], repository: string): Promise<void> {
  const others = (await filesOf(repository)).filter(path => !entries.includes(path))
  const needed = new Set(await Promise.all(others.map(contentOf)))
  const contents = await Promise.all(entries.map(contentOf))
  await removeAll(contents.filter(content => content !== undefined && isWithin(content, repository) && !needed.has(content)) as string[])
  await removeAll(entries)
}

/** Where a link leads; a plain file is no link. */
const contentOf = (path: string): Promise<string | undefined> => readlink(path).then(target => resolve(dirname(path), target), () => undefined)

async function filesOf(folder: string): Promise<string[]> {
  const entries: Dirent[] = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => [])
  return entries.filter(entry => !entry.isDirectory()).map(({ parentPath, name }) => join(parentPath, name))
}
