import type { DesktopLogger } from '../log/desktopLogger.ts'
import { renameSync } from 'node:fs'
import { access, lstat, readdir, rename, rm, stat, statfs } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'

type Log = Pick<DesktopLogger, 'error'>

const DELAYS_MS = [50, 100, 200, 400, 800, 1600, 3200]
const MOST_REASONS = 5

export const pathExists = (path: string): Promise<boolean> => access(path).then(() => true, () => false)

/** Whether two paths lead to one place, through links or by names that differ only in their case. */
export async function isSamePlace(one: string, other: string): Promise<boolean> {
  const [first, second] = await Promise.all([one, other].map(path => stat(path, { bigint: true }).catch(() => undefined)))
  return first !== undefined && first.ino === second?.ino && first.dev === second.dev
}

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

/** On Windows a virus scanner holds new files for a moment, and a program that has just ended its own. Neither they nor the folder around them can be renamed meanwhile. */
export async function renamePatiently(from: string, to: string, { platform = process.platform, move = rename } = {}): Promise<void> {
  for (const delayMs of platform === 'win32' ? DELAYS_MS : []) {
    try {
      return await move(from, to)
    }
    catch (error) {
      throwUnlessHeld(error)
    }
    await wait(delayMs)
  }
  return move(from, to)
}

/** The same where nothing can be awaited. It gives up sooner, as all else stands still. */
export function renameSyncPatiently(from: string, to: string): void {
  for (const delayMs of process.platform === 'win32' ? DELAYS_MS.slice(0, 4) : []) {
    try {
      return renameSync(from, to)
    }
    catch (error) {
      throwUnlessHeld(error)
    }
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, delayMs)
  }
  renameSync(from, to)
}

function throwUnlessHeld(error: unknown): void {
  if (!['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? ''))
    throw error
}

/** Removes what it can, where `rm` ends at the first file that another program holds. Fails with the reasons why something stays. */
export async function removeAll(...paths: string[]): Promise<void> {
  const reasons = (await Promise.all(paths.map(removeWhatCan))).flat()
  if (reasons.length > 0)
    throw new Error([...reasons.slice(0, MOST_REASONS), ...reasons.length > MOST_REASONS ? ['…'] : []].join('; '))
}

async function removeWhatCan(path: string): Promise<string[]> {
  const remove = () => rm(path, { recursive: true, force: true }).then(() => [], (error: Error) => [error.message])
  const reasons = await remove()
  // Links are not followed: what lies there is not ours.
  const isFolder = reasons.length > 0 && await lstat(path).then(found => found.isDirectory(), () => false)
  const names = isFolder ? await readdir(path).catch(() => []) : []
  const inside: string[] = []
  for (const name of names)
    inside.push(...await removeWhatCan(join(path, name)))
  if (names.length === 0)
    return reasons
  return inside.length > 0 ? inside : remove()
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
