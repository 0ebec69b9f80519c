import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import { pathExists, removeDirectory, renamePatiently } from '#main/shell/system/files.ts'

type Log = Pick<DesktopLogger, 'warn' | 'error'>

/** On Windows a program that has just ended, or a virus scanner, still holds its files for a moment. */
const PATIENCE = { retries: 5, delayMs: process.platform === 'win32' ? 1000 : 250 }

const previousOf = (folder: string) => `${folder}-previous`

export const removePatiently = (folder: string, log: Log): Promise<boolean> => removeDirectory(folder, log, PATIENCE)

/** Puts one folder in the place of another. After a failure the earlier one is there again. */
export async function replaceFolder(folder: string, replacement: string, log: Log): Promise<void> {
  const previous = previousOf(folder)
  await restoreFolder(folder, log)
  const isReplaced = await pathExists(folder)
  if (isReplaced)
    await renamePatiently(folder, previous)
  try {
    await renamePatiently(replacement, folder)
  }
  catch (error) {
    if (isReplaced) {
      await renamePatiently(previous, folder).catch((rollback: Error) => {
        throw new Error(`The new files could not be put in place, and the earlier ones could not be put back: ${rollback.message}`, { cause: error })
      })
    }
    throw error
  }
  if (!await removePatiently(previous, log))
    log.warn(`The earlier files are still in ${previous}`)
}

/** Finishes what the end of the program may have cut in the middle. */
export async function restoreFolder(folder: string, log: Log): Promise<void> {
  const previous = previousOf(folder)
  if (!await pathExists(previous))
    return
  if (await pathExists(folder))
    await removePatiently(previous, log)
  else
    await renamePatiently(previous, folder)
}
