import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import { formatWithOptions } from 'node:util'

/** A larger file is set aside once, as `<name>.old`, and a new one begins. */
const SIZE_LIMIT = 5 * 1024 * 1024

export type FileLevel = 'error' | 'warn' | 'info' | 'verbose' | 'debug' | 'silly'

/** Writes lines of text to one file, at once: the last line before a crash is the one that tells. */
export function createLogFile() {
  let path: string | undefined
  let size = 0

  function open(newPath: string): void {
    path = newPath
    mkdirSync(dirname(path), { recursive: true })
    size = statSync(path, { throwIfNoEntry: false })?.size ?? 0
  }

  function write(level: FileLevel, scope: string | undefined, args: unknown[]): void {
    if (!path)
      return
    const text = formatWithOptions({ colors: false, depth: 6 }, ...args)
    const line = `[${new Date().toISOString()}] [${level}] ${scope ? `(${scope}) ` : ''}${text}\n`
    try {
      if (size > SIZE_LIMIT) {
        renameSync(path, `${path}.old`)
        size = 0
      }
      appendFileSync(path, line)
      size += Buffer.byteLength(line)
    }
    catch (error) {
      // A full disk must not end the program; the console still has the line.
      console.warn('The log file cannot be written:', (error as Error).message)
    }
  }

  return { open, write }
}
