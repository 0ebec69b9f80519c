import { statSync } from 'node:fs'
import { win32 } from 'node:path'
import { searchPathName } from './serverEnvironment.ts'

interface SearchOptions {
  /** What the command may end with. Scripts need a shell, which not all callers have. */
  extensions?: readonly string[]
  platform?: NodeJS.Platform
  isFile?: (path: string) => boolean
}

/**
 * Windows looks for a program first in the folder where it shall work: a project could put one of its own in its place.
 * So it gets the whole path. Where the command is missing, that leads to nothing, and the system says so.
 */
export function commandOnSearchPath(command: string, env: NodeJS.ProcessEnv, {
  extensions = ['.com', '.exe', '.bat', '.cmd'],
  platform = process.platform,
  isFile = path => statSync(path, { throwIfNoEntry: false })?.isFile() ?? false,
}: SearchOptions = {}): string {
  if (platform !== 'win32' || /[\\/]/.test(command))
    return command
  const searchPath = env[searchPathName(env)] ?? ''
  const folders = searchPath.split(';').map(folder => folder.replaceAll('"', '').trim()).filter(win32.isAbsolute)
  const endings = extensions.includes(win32.extname(command).toLowerCase()) ? [''] : extensions
  const places = folders.flatMap(folder => endings.map(ending => win32.join(folder, command + ending)))
  return places.find(isFile) ?? places[0] ?? win32.join('C:\\', `${command}.missing`)
}
