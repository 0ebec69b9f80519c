import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import { link, mkdir, readdir, rm, rmdir, symlink, writeFile } from 'node:fs/promises'
import { dirname, join, relative } from 'node:path'
import { pathExists, renamePatiently } from '#main/shell/system/files.ts'
import { copyWhole } from './copyWhole.ts'

/** Ends the name of a content that has not arrived completely. */
export const PARTIAL_ENDING = '.incomplete'

/** Deletes all empty folders below this one, and this one if it has become empty. Links are not followed. */
export async function pruneEmptyDirectories(folder: string): Promise<void> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  await Promise.all(entries.filter(entry => entry.isDirectory()).map(({ name }) => pruneEmptyDirectories(join(folder, name))))
  // Fails if the folder is not empty.
  await rmdir(folder).catch(() => {})
}

/**
 * A repository in a cache that other programs for models share: each content lies once under `blobs`,
 * and a snapshot for each commit links to it under the files' own names.
 */
export function cachedRepository({ cacheFolder, repoId, log }: { cacheFolder: string, repoId: string, log: Pick<DesktopLogger, 'info'> }) {
  const folder = join(cacheFolder, `models--${repoId.split('/').join('--')}`)
  const blobPath = (blob: string) => join(folder, 'blobs', blob)
  const snapshotFolder = (commit: string) => join(folder, 'snapshots', commit)

  return {
    folder,
    blobPath,
    /** What has arrived of a content that is not whole yet. */
    partialPath: (blob: string) => blobPath(blob) + PARTIAL_ENDING,
    snapshotFolder,
    entryPath: (commit: string, path: string) => join(snapshotFolder(commit), ...path.split('/')),
    /** A link whose content is gone counts as missing. */
    hasEntry: (commit: string, path: string) => pathExists(join(snapshotFolder(commit), ...path.split('/'))),

    /** Where links fail, the content itself is moved to `entry`, or copied if another entry needs it, too. */
    async linkEntry(blob: string, entry: string, { isNeededAgain }: { isNeededAgain: boolean }): Promise<void> {
      const target = blobPath(blob)
      await mkdir(dirname(entry), { recursive: true })
      await rm(entry, { force: true })
      try {
        await symlink(relative(dirname(entry), target), entry)
      }
      catch (error) {
        log.info(`[hf-cache] symlink failed for ${entry}, trying hard link: ${(error as Error).message}`)
        await link(target, entry).catch((error: Error) => {
          log.info(`[hf-cache] hard link failed for ${entry}, moving the file there: ${error.message}`)
          return isNeededAgain ? copyWhole(target, entry) : renamePatiently(target, entry)
        })
      }
    },

    async writeRef(revision: string, commit: string): Promise<void> {
      await mkdir(join(folder, 'refs'), { recursive: true })
      await writeFile(join(folder, 'refs', revision), commit)
    },
  }
}

export type CachedRepository = ReturnType<typeof cachedRepository>
