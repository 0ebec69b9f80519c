import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import { access, link, lstat, mkdir, realpath, rm, symlink } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { sha256OfFile } from '#main/shell/system/fileDigest.ts'
import { pathExists } from '#main/shell/system/files.ts'
import { copyWhole } from '../hfcache/copyWhole.ts'

export const digestOfFile = async (path: string, options: Parameters<typeof sha256OfFile>[1]): Promise<string> => `sha256:${await sha256OfFile(path, options)}`

function blobPath(modelsPath: string, digest: string): string {
  if (!/^sha256:[0-9a-f]{64}$/.test(digest))
    throw new Error(`Invalid digest: ${digest}`)
  return join(modelsPath, 'blobs', digest.replace(':', '-'))
}

interface BlobPlace {
  modelsPath: string
  digest: string
  /** Linked hard: the model stays when the file is deleted. */
  isOurs?: boolean
  log: Pick<DesktopLogger, 'info' | 'warn'>
}

/** Puts a file into the engine's store under the name that its content has. It is copied only where no link can be made. */
export async function placeBlob(sourcePath: string, { modelsPath, digest, isOurs, log }: BlobPlace): Promise<void> {
  const target = blobPath(modelsPath, digest)
  await access(sourcePath)
  if (await pathExists(target))
    return log.info(`Local AI has ${digest} already`)
  await mkdir(dirname(target), { recursive: true })
  // Replaces a link whose file has moved away.
  if (await lstat(target).catch(() => undefined))
    await rm(target)
  const source = await realpath(sourcePath)
  try {
    await (isOurs ? link(source, target) : symlink(source, target, 'file'))
  }
  catch (error) {
    log.warn('Symlink creation failed, falling back to file copy:', error)
    await copyWhole(source, target).catch((failure: Error) => {
      throw new Error(`Symlink failed: ${(error as Error).message}, Copy failed: ${failure.message}`)
    })
  }
}
