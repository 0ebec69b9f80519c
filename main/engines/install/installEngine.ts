import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ProgramQuestion } from './assertRuns.ts'
import type { ReleaseAsset } from './engineReleases.ts'
import { mkdir, open, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { untar, unzip } from '#main/shell/system/archives.ts'
import { createDownloads } from '#main/shell/system/downloads.ts'
import { pathExists, renamePatiently, whenFull } from '#main/shell/system/files.ts'
import { cleanupGhostProcesses } from '#main/shell/system/processes.ts'
import { pruneEmptyDirectories } from '../hfcache/cachedRepository.ts'
import { whenOffline } from '../whenOffline.ts'
import { assertRuns } from './assertRuns.ts'
import { removePatiently, replaceFolder, restoreFolder } from './replaceFolder.ts'

export interface EngineInstall {
  /** Holds the engine and is replaced as a whole. */
  folder: string
  /** Of a release, or chosen by the user on this disk. All are unpacked into one folder; later ones win. */
  archives: (ReleaseAsset | string)[]
  /** Name of the server that offers the archives, as users know it. */
  server?: string
  /** Puts the engine's new folder together from what was in the archives, by moving files. Answers how to find out whether it runs. */
  assemble: (unpacked: string, next: string) => Promise<ProgramQuestion>
  /** Ends what uses the old files, before they are deleted. */
  beforeReplace: () => Promise<unknown>
  /** From 0 to 100 for each archive. */
  onProgress?: (percent: number) => void
  signal: AbortSignal
  log: DesktopLogger
}

/** Beside the engine's folder, so that everything can be moved and nothing is copied. */
const workFolder = (folder: string) => `${folder}-install`

function digestOf({ name, digest }: ReleaseAsset): string {
  const [, sha256] = /^sha256:([0-9a-f]{64})$/i.exec(digest ?? '') ?? []
  if (!sha256)
    throw new Error(`The release names no checksum for ${name}, so nobody can tell whether it is genuine`)
  return sha256
}

async function unpack(archive: string, destination: string, log: DesktopLogger): Promise<void> {
  await using file = await open(archive)
  const { buffer } = await file.read(Buffer.alloc(2), 0, 2, 0)
  await (buffer.toString('latin1') === 'PK' ? unzip : untar)(archive, destination, log)
}

/** Brings and unpacks an engine, then puts it in the place of the one that is there. Only a whole one that runs ever gets there. */
export async function installEngine({ folder, archives, server = 'GitHub', assemble, beforeReplace, onProgress, signal, log }: EngineInstall): Promise<void> {
  const work = workFolder(folder)
  const downloads = join(work, 'archives')
  const unpacked = join(work, 'unpacked')
  const next = join(work, 'next')
  await discardUnpacked(folder)
  const paths = await fetchArchives()
  try {
    await mkdir(unpacked, { recursive: true })
    for (const path of paths) {
      signal.throwIfAborted()
      await unpack(path, unpacked, log)
    }
    signal.throwIfAborted()
    await assertRuns(await assemble(unpacked, next), signal)
    await beforeReplace()
    signal.throwIfAborted()
    await replaceFolder(folder, next, log)
  }
  catch (error) {
    throw whenFull(error) ?? error
  }
  finally {
    await removePatiently(work, log)
  }

  /** After a lost connection the next attempt goes on with what has arrived. */
  async function fetchArchives(): Promise<string[]> {
    const assets = archives.filter(archive => typeof archive !== 'string').map(asset => ({ ...asset, sha256: digestOf(asset) }))
    const earlier = await readdir(downloads).catch(() => [])
    await Promise.all(earlier.filter(file => !assets.some(({ name }) => file.startsWith(name))).map(file => rm(join(downloads, file), { force: true })))
    const download = createDownloads({ log })
    try {
      for (const { name, browser_download_url: address, sha256 } of assets)
        await download(address, join(downloads, name), { sha256, isResumable: true, signal, onProgress })
    }
    catch (error) {
      if (whenFull((error as Error).cause ?? error))
        await removePatiently(work, log)
      await pruneEmptyDirectories(work)
      throw whenOffline(error, server) ?? error
    }
    if (assets.length === 0)
      onProgress?.(100)
    return archives.map(archive => typeof archive === 'string' ? archive : join(downloads, archive.name))
  }
}

/** Deletes what an interrupted installation has unpacked. Downloaded files stay for the next attempt. */
async function discardUnpacked(folder: string): Promise<void> {
  await Promise.all(['unpacked', 'next'].map(name => rm(join(workFolder(folder), name), { recursive: true, force: true })))
}

/** An earlier run may have ended in the middle of something: ends its processes, and restores the engine that it was about to replace. */
export async function tidyEngine(folder: string, log: DesktopLogger): Promise<void> {
  await cleanupGhostProcesses(folder, log)
  await restoreFolder(folder, log)
  await discardUnpacked(folder)
}

/** Deletes an engine and what has been downloaded for it. It goes from its place as a whole, so that nobody ever finds half of one. */
export async function removeEngine(folder: string, log: DesktopLogger): Promise<void> {
  await discardUnpacked(folder)
  if (await pathExists(folder)) {
    await mkdir(workFolder(folder), { recursive: true })
    await renamePatiently(folder, join(workFolder(folder), 'unpacked'))
  }
  await removePatiently(workFolder(folder), log)
}
