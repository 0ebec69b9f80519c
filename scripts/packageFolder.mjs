import { cpSync, existsSync, mkdirSync, renameSync, rmSync } from 'node:fs'
import { dirname, isAbsolute, join, relative } from 'node:path'

/** Written into the packages' folder once all of them are there. */
export const COMPLETE = '.installed'

const DELAYS_MS = [50, 100, 200, 400, 800, 1600, 3200]

/** Renews the folder of the packages: the old ones return unless the new ones are complete. */
export function createPackageFolder({ root, isWindows = process.platform === 'win32', runtime = process.execPath }) {
  const packages = join(root, 'node_modules')
  const former = join(root, 'dist', 'former-packages')
  const formerRuntime = join(root, 'dist', 'former-runtime')

  /** On Windows a virus scanner holds new files for a moment, and neither they nor the folder around them can be renamed meanwhile. */
  function renamePatiently(from, to) {
    for (const delayMs of isWindows ? DELAYS_MS : []) {
      try {
        return renameSync(from, to)
      }
      catch (error) {
        if (!['EPERM', 'EACCES', 'EBUSY'].includes(error.code))
          throw error
      }
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, delayMs)
    }
    renameSync(from, to)
  }

  /** Windows moves no folder in which a program runs, but the program itself. */
  function moveRuntimeOut() {
    const place = relative(packages, runtime)
    if (!isWindows || place.startsWith('..') || isAbsolute(place))
      return
    mkdirSync(dirname(join(formerRuntime, place)), { recursive: true })
    renamePatiently(runtime, join(formerRuntime, place))
  }

  function bringRuntimeBack() {
    if (existsSync(formerRuntime))
      cpSync(formerRuntime, packages, { recursive: true })
  }

  /** The runtime of a program that is still open can only be removed by a later start. */
  function removeRuntime() {
    try {
      rmSync(formerRuntime, { recursive: true, force: true })
    }
    catch {}
  }

  return {
    /** False when another program holds the packages. */
    setAside() {
      if (!existsSync(packages))
        return true
      mkdirSync(dirname(former), { recursive: true })
      removeRuntime()
      moveRuntimeOut()
      try {
        renamePatiently(packages, former)
      }
      catch {
        bringRuntimeBack()
        // On other systems the folder is a disk of its own, which cannot be moved, only emptied.
        return !isWindows
      }
      return true
    },
    /** To be called after an installation, also after one that was cut short: the former packages return unless the new ones are complete. */
    settle() {
      if (existsSync(former)) {
        if (existsSync(join(packages, COMPLETE))) {
          rmSync(former, { recursive: true, force: true, maxRetries: 10 })
        }
        else {
          rmSync(packages, { recursive: true, force: true, maxRetries: 10 })
          renamePatiently(former, packages)
          bringRuntimeBack()
        }
      }
      removeRuntime()
    },
  }
}
