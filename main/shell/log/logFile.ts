import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import { formatWithOptions } from 'node:util'

/** A larger file is set aside once, as `<name>.old`, and a new one begins. */
const SIZE_LIMIT = 5 * 1024 * 1024

export type FileLevel = 'error' | 'warn' | 'info' | 'verbose' | 'debug' | 'silly'

/** A full or read-only disk must not end the program; the console still has the lines. */
const warn = (error: unknown) => console.warn('The log file cannot be written:', (error as Error).message)

/** Makes the folder anew when a clean-up has removed it. */
function append(path: string, line: string): void {
  try {
    appendFileSync(path, line)
  }
  catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT')
      throw error
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
    appendFileSync(path, line)
  }
}

/** Writes lines of text to one file, at once: the last line before a crash is the one that tells. */
export function createLogFile() {
  let path: string | undefined
  let size = 0

  function open(newPath: string): void {
    try {
      mkdirSync(dirname(newPath), { recursive: true, mode: 0o700 })
      size = statSync(newPath, { throwIfNoEntry: false })?.size ?? 0
      path = newPath
    }
    catch (error) {
      warn(error)
    }
  }

  function write(level: FileLevel, scope: string | undefined, args: unknown[]): void {
    if (!path)
      return
    const text = formatWithOptions({ colors: false, depth: 6 }, ...args)
    const line = `[${new Date().toISOString()}] [${level}] ${scope ? `(${scope}) ` : ''}${text}\n`
    try {
      // The log's viewer may have emptied the file meanwhile.
      if (size > SIZE_LIMIT)
        size = statSync(path, { throwIfNoEntry: false })?.size ?? 0
      if (size > SIZE_LIMIT) {
        renameSync(path, `${path}.old`)
        size = 0
      }
      append(path, line)
      size += Buffer.byteLength(line)
    }
    catch (error) {
      warn(error)
    }
  }

  return { open, write }
}
