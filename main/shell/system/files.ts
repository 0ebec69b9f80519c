import type { DesktopLogger } from '../log/desktopLogger.ts'
import { access, rm, statfs } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'

type Log = Pick<DesktopLogger, 'error'>

export const pathExists = (path: string): Promise<boolean> => access(path).then(() => true, () => false)

/** What to say when something failed for want of space. Other programs only tell it in words. */
export function whenFull(error: unknown): Error | undefined {
  const { code, message } = error as NodeJS.ErrnoException
  return code === 'ENOSPC' || /no space left on device|disk full/i.test(message) ? new Error('The disk is full', { cause: error }) : undefined
}

/** Refuses what would fill the disk: until that was seen, nothing else could be written there. */
export async function ensureRoom(folder: string, neededBytes: number): Promise<void> {
  const { bavail, bsize } = await statfs(folder)
  if (neededBytes > bavail * bsize)
    throw new Error(`There is not enough free space: ${Math.ceil(neededBytes / 1e6).toLocaleString('en-US')} MB are needed`)
}

/** Tries again: on Windows a program that has just ended still holds its folder for a moment. */
export async function removeDirectory(path: string, log: Log, { retries = 3, delayMs = 200 } = {}): Promise<boolean> {
  const total = retries + 1
  for (let attempt = 1; attempt <= total; attempt++) {
    try {
      await rm(path, { recursive: true, force: true })
      return true
    }
    catch (error) {
      log.error(`Failed to remove directory (attempt ${attempt}/${total}): ${error}`)
      if (attempt < total)
        await wait(delayMs)
    }
  }
  return false
}
