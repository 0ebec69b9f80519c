import type { Host } from '#main/host/host.ts'
import type { DesktopLogger } from '../log/desktopLogger.ts'
import { stat } from 'node:fs/promises'
import { dirname } from 'node:path'
import { normalizeNativeFilePath, stripPotentialFileLocationSuffix } from './nativePaths.ts'

interface FileManagerOptions { host: Pick<Host, 'revealPath' | 'openPath'>, log: Pick<DesktopLogger, 'warn'> }

const lookUp = (path: string) => stat(path).catch(() => undefined)

/** Shows a file selected in its folder, or else the nearest folder. */
export async function showInNativeFileManager(text: string, { host, log }: FileManagerOptions): Promise<{ success: boolean }> {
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

  if (found && !found.isDirectory()) {
    try {
      await host.revealPath(path)
      return { success: true }
    }
    catch (error) {
      log.warn('[file-manager] Native reveal failed:', (error as Error).message)
    }
  }
  const reason = await host.openPath(found?.isDirectory() ? path : dirname(path))
  if (reason)
    log.warn('[file-manager] Failed to reveal path:', reason)
  return { success: !reason }
}
