import { statSync } from 'node:fs'
import { access, constants, stat } from 'node:fs/promises'
import { dirname, posix, win32 } from 'node:path'
import { doesAnswer } from '#main/storage/silentDisks.ts'
import { searchPathName } from './serverEnvironment.ts'

interface SearchOptions {
  /** What the command may end with on Windows. Scripts need a shell, which not all callers have. */
  extensions?: readonly string[]
  platform?: NodeJS.Platform
}

/** Where the system looks for a command, in its order. A folder that is none of the user's own could hold anything. */
function placesOf(
  command: string,
  env: NodeJS.ProcessEnv,
  { extensions = ['.com', '.exe', '.bat', '.cmd'], platform = process.platform }: SearchOptions,
): string[] {
  const isWindows = platform === 'win32'
  const { delimiter, extname, isAbsolute, join } = isWindows ? win32 : posix
  const folders = (env[searchPathName(env)] ?? '').split(delimiter).map(folder => isWindows ? folder.replaceAll('"', '').trim() : folder).filter(isAbsolute)
  const endings = !isWindows || extensions.includes(extname(command).toLowerCase()) ? [''] : extensions
  return folders.flatMap(folder => endings.map(ending => join(folder, command + ending)))
}

/** What cannot be looked at counts as missing, also on a network drive that has fallen silent. */
async function canRun(path: string): Promise<boolean> {
  return await doesAnswer(dirname(path)) && access(path, constants.X_OK).then(async () => (await stat(path)).isFile()).catch(() => false)
}

/** The first place where the system finds a command, or nothing. */
export async function findCommand(
  command: string,
  env: NodeJS.ProcessEnv,
  { isProgram = canRun, ...options }: SearchOptions & { isProgram?: (path: string) => Promise<boolean> } = {},
): Promise<string | undefined> {
  for (const place of placesOf(command, env, options)) {
    if (await isProgram(place))
      return place
  }
}

/**
 * Windows looks for a program first in the folder where it shall work: a project could put one of its own in its place.
 * So it gets the whole path. Where the command is missing, that leads to nothing, and the system says so.
 */
export function commandOnSearchPath(command: string, env: NodeJS.ProcessEnv, {
  platform = process.platform,
  isFile = path => statSync(path, { throwIfNoEntry: false })?.isFile() ?? false,
  ...options
}: SearchOptions & { isFile?: (path: string) => boolean } = {}): string {
  if (platform !== 'win32' || /[\\/]/.test(command))
    return command
  const places = placesOf(command, env, { ...options, platform })
  return places.find(isFile) ?? places[0] ?? win32.join('C:\\', `${command}.missing`)
}
