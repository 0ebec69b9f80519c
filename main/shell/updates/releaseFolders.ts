import type { ThreadLog } from '#main/threads/threadService.ts'
import type { Release } from './signedRelease.ts'
import { execFile } from 'node:child_process'
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { untar } from '../system/archives.ts'
import { createDownloads } from '../system/downloads.ts'
import { sha512OfFile } from '../system/fileDigest.ts'
import { pathExists, renamePatiently, whenFull } from '../system/files.ts'

export const isNewer = (version: string, other: string): boolean => version.localeCompare(other, 'en', { numeric: true }) > 0

interface InstallOptions {
  /** The folder on the server that holds the archive. */
  feed: string
  onProgress: (percent: number) => void
  signal: AbortSignal
}

/**
 * Releases lie side by side, each in a folder with its version as name, which stands there only once it is whole.
 * The start script takes the newest, so nothing that runs is ever replaced.
 */
export function createReleaseFolders({ userDataPath, log }: { userDataPath: string, log: ThreadLog }) {
  const folder = join(userDataPath, 'releases')
  const downloadFile = createDownloads({ log })
  const folderOf = (version: string) => join(folder, version)

  async function removeWhere(isMeant: (name: string) => boolean): Promise<void> {
    const names = await readdir(folder).catch(() => [])
    await Promise.all(names.filter(isMeant).map(name => rm(join(folder, name), { recursive: true, force: true, maxRetries: 3 })))
  }

  return {
    folderOf,
    isInstalled: (version: string) => pathExists(folderOf(version)),
    /** The newest version above this one that has run: from then on no other knows the databases. */
    async findSuccessor(version: string): Promise<string | undefined> {
      const names = (await readdir(folder).catch(() => [])).filter(name => /^\d+\.\d+\.\d+$/.test(name) && isNewer(name, version))
      const newestFirst = names.sort((a, b) => isNewer(a, b) ? -1 : 1).map(folderOf)
      const haveRun = await Promise.all(newestFirst.map(release => pathExists(join(release, 'dist', 'running'))))
      return newestFirst.find((_, index) => haveRun[index])
    },
    /** Once a version has started, no older one can be used again: it would not know the databases. The version's own archive goes, too. */
    removeOlderThan: (version: string) => removeWhere((name) => {
      const found = /^\d+\.\d+\.\d+/.exec(name)?.[0]
      return found !== undefined && name !== version && !isNewer(found, version)
    }),

    /** A download that is cut off stays, and the next try continues it. */
    async install({ version, archive, size, sha512 }: Release, { feed, onProgress, signal }: InstallOptions): Promise<void> {
      const packed = join(folder, `${version}.tar`)
      const unfinished = `${folderOf(version)}.unfinished`
      // Removes archives of other versions and half unpacked releases. A folder named by its version alone is a whole release.
      await removeWhere(name => name.includes('.tar') ? !name.startsWith(`${version}.tar`) : name.endsWith('.unfinished'))
      try {
        if (!await pathExists(packed) || await sha512OfFile(packed, { log, signal }) !== sha512)
          await downloadFile(`${feed}/${archive}`, packed, { isResumable: true, size, sha512, signal, onProgress })
        signal.throwIfAborted()
        await untar(packed, unfinished, log)
        // Without `sync`, a power cut may leave empty files under the new name. Only this disk is asked, since others may not answer. Windows has no such command.
        await promisify(execFile)('sync', ['-f', unfinished]).catch(() => {})
        signal.throwIfAborted()
        await renamePatiently(unfinished, folderOf(version))
      }
      catch (error) {
        // A full disk harms everybody who writes there.
        const isFull = whenFull((error as Error).cause ?? error) !== undefined
        await removeWhere(name => name.endsWith('.unfinished') || (isFull && name.includes('.tar')))
        throw error
      }
      await rm(packed, { force: true })
    },
  }
}
