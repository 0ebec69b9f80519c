/*
 * Takes a path as text and has the host reveal a file or open a folder. The text is tried as it
 * stands first, and without a location suffix only when nothing lies there, since a real name may
 * end like one.
 */
import type { Host } from '#main/host/host.ts'
import type { DesktopLogger } from '../log/desktopLogger.ts'
import { realpath, stat } from 'node:fs/promises'
import { dirname, extname } from 'node:path'
import { normalizeNativeFilePath, stripPotentialFileLocationSuffix } from './nativePaths.ts'

interface FileManagerOptions { host: Pick<Host, 'revealPath' | 'openPath'>, log: Pick<DesktopLogger, 'warn'>, platform?: NodeJS.Platform }

const lookUp = (path: string) => stat(path).catch(() => undefined)

/** Shows a file selected in its folder, or else the nearest folder. */
export async function showInNativeFileManager(text: string, { host, log, platform = process.platform }: FileManagerOptions): Promise<{ success: boolean }> {
  let path = normalizeNativeFilePath(text)
  if (!path)
    return { success: false }
  let found = await lookUp(path)
  if (!found) {
    const withoutLine = normalizeNativeFilePath(stripPotentialFileLocationSuffix(text))
    if (withoutLine && withoutLine !== path) {
      path = withoutLine
      found = await lookUp(path)
    }
  }

  const folder = found?.isDirectory() ? path : dirname(path)
  // With an existing `/a/b.txt` the folder is `/a` and the file is revealed; if it is missing, the
  // folder is still `/a`, but that is opened instead.
  const isFile = found !== undefined && folder !== path
  // On macOS a program is a folder with an ending, and to open it is to start it.
  const mayBeProgram = platform === 'darwin' && extname(await realpath(folder).catch(() => folder)) !== ''
  if (isFile || mayBeProgram) {
    try {
      await host.revealPath(isFile ? path : folder)
      return { success: true }
    }
    catch (error) {
      log.warn('[file-manager] Native reveal failed:', (error as Error).message)
      // After a failed reveal an ordinary folder can still be opened below, but here opening might
      // start a program.
      if (mayBeProgram)
        return { success: false }
    }
  }
  const reason = await host.openPath(folder)
  if (reason)
    log.warn('[file-manager] Failed to reveal path:', reason)
  return { success: !reason }
}
