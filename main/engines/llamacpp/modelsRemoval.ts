/*
 * Deletes a model in one of two ways, depending on whether its path lies in a repository of the
 * hub's cache. Elsewhere the parts go first, then projectors that no model in the folder is left
 * to use, then folders that have become empty. In the cache, what the snapshots still hold decides
 * whether the whole repository goes.
 */
import { readdir, rm, rmdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { pathExists } from '#main/shell/system/files.ts'
import { pruneEmptyDirectories } from '../hfcache/cachedRepository.ts'
import { partsOfModel } from '../hfcache/modelParts.ts'
import { filesOf, isWithin, removeAll, removeEntries } from '../hfcache/removeEntries.ts'
import { cachedRepositoryOf, isModelFile, isProjector, isWeights, ownProjectorPath, templatePath } from './modelsPaths.ts'

/** Deletes a model with all that only it needed. */
export async function removeModelFiles(modelPath: string, { modelsFolder }: { modelsFolder: string }): Promise<void> {
  // For `a.gguf` in one part this lists `a.gguf`, `a.gguf.jinja` and `a.gguf.mmproj`, whether or
  // not they exist.
  const files = partsOfModel(modelPath).flatMap(part => [part, templatePath(part), ownProjectorPath(part)])
  const repository = cachedRepositoryOf(modelPath)
  if (repository)
    return removeFromCache(files, repository.folder)

  const folder = dirname(modelPath)
  await removeAll(files)
  // Read after the removal, so that the deleted model no longer counts as a user of the
  // projectors.
  const names = await readdir(folder).catch(() => [])
  if (!names.some(isModelFile))
    await removeAll(names.filter(isProjector).map(name => join(folder, name)))
  await removeEmptyFolders(folder, modelsFolder)
}

/** From here upwards; the models folder itself stays. */
async function removeEmptyFolders(folder: string, modelsFolder: string): Promise<void> {
  if (!isWithin(folder, modelsFolder))
    return
  // `rmdir` refuses a folder that still has entries, and this ends the climb.
  const isRemoved = await rmdir(folder).then(() => true, () => false)
  if (isRemoved)
    await removeEmptyFolders(dirname(folder), modelsFolder)
}

async function removeFromCache(files: string[], repository: string): Promise<void> {
  await removeEntries(files, repository)
  const left = await filesOf(join(repository, 'snapshots'))
  const isPresent = await Promise.all(left.map(pathExists))
  const usable = left.filter((_, index) => isPresent[index])
  if (!usable.some(isModelFile)) {
    // Another engine may use the same model in its own format.
    if (!usable.some(path => path.endsWith('.safetensors')))
      return rm(repository, { recursive: true, force: true })
    // Taken from `left`, not from `usable`, so that weights go too whose entry is there but failed
    // the check.
    await removeEntries(left.filter(isWeights), repository)
  }
  await pruneEmptyDirectories(repository)
}
