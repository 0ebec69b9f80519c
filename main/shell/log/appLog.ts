/*
 * Reads and empties one log file, and turns a failure into a result with `success: false` instead
 * of a rejection. The caller supplies the path and the logger, so both functions hold no state of
 * their own.
 */
import type { DesktopLogger } from './desktopLogger.ts'
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'

interface AppLogOptions { path: string, log: Pick<DesktopLogger, 'error'> }

const textOf = (error: unknown) => error instanceof Error ? error.message : String(error)

/** What the log viewer reads and empties. */
export async function readAppLog({ path, log }: AppLogOptions): Promise<{ success: boolean, content?: string, error?: string }> {
  try {
    return { success: true, content: await readFile(path, 'utf8') }
  }
  catch (error) {
    log.error('Failed to read log file:', error)
    return { success: false, error: textOf(error) }
  }
}

export async function clearAppLog({ path, log }: AppLogOptions): Promise<{ success: boolean, error?: string }> {
  try {
    // `writeFile` makes a missing file but not a missing folder, so clearing works even before
    // anything has been logged.
    await mkdir(dirname(path), { recursive: true })
    await writeFile(path, '')
    // What was set aside when the log had grown too large.
    await rm(`${path}.old`, { force: true })
    return { success: true }
  }
  catch (error) {
    log.error('Failed to clear log file:', error)
    return { success: false, error: textOf(error) }
  }
}
