import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { pruneEmptyDirectories } from '../hfcache/cachedRepository.ts'
import { filesOf, removeEntries } from '../hfcache/removeEntries.ts'

/** Deletes a model from the cache. Files in the form that other engines read stay, with their templates. */
export async function removeMLXModel(repository: string): Promise<void> {
  const entries = await filesOf(join(repository, 'snapshots'))
  const own = entries.filter(path => !/\.gg(?:uf|ml)(?:\.jinja)?$/i.test(path))
  if (own.length === entries.length)
    return rm(repository, { recursive: true, force: true })
  await removeEntries(own, repository)
  await pruneEmptyDirectories(repository)
}
