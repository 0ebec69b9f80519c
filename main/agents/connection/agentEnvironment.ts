import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'
import { askCommand } from '#main/shell/system/askCommand.ts'
import { loginShellPath } from '#main/shell/system/loginShellPath.ts'
import { comparablePath } from '#main/shell/system/nativePaths.ts'
import { searchPathName, withoutOwnCommands, withoutOwnVariables } from '#main/shell/system/serverEnvironment.ts'

const isWindows = process.platform === 'win32'
const NPM_LIMIT_MS = 5000

/** Adds the folders that a search path lacks. */
function appendPathEntries(path: string | undefined, folders: readonly string[]): string {
  const entries = (path ?? '').split(delimiter).map(entry => entry.trim()).filter(Boolean)
  const known = new Set(entries.map(entry => comparablePath(entry)))
  for (const folder of folders.map(folder => folder.trim()).filter(Boolean)) {
    if (!known.has(comparablePath(folder)))
      entries.push(folder)
    known.add(comparablePath(folder))
  }
  return entries.join(delimiter)
}

let npmFolder: Promise<string> | undefined

/** On Windows npm puts programs right into its prefix, which may be any folder. Asked once, in a folder where no project's settings count. */
function findNpmFolder(env: NodeJS.ProcessEnv): Promise<string> {
  return npmFolder ??= askCommand('npm', ['config', 'get', 'prefix'], { env, cwd: homedir(), timeout: NPM_LIMIT_MS })
    .then(({ stdout }) => stdout.trim(), () => '')
}

/** Where installers put coding agents without telling the shell. */
export async function usualFolders(env: NodeJS.ProcessEnv, platform = process.platform): Promise<string[]> {
  const ofUser = join(homedir(), '.local', 'bin')
  return platform === 'win32'
    ? [ofUser, join(env.APPDATA ?? join(homedir(), 'AppData', 'Roaming'), 'npm'), await findNpmFolder(env)]
    : [ofUser, join(homedir(), '.npm-global/bin'), '/opt/homebrew/bin', '/usr/local/bin', '/opt/local/bin']
}

/** The environment that the user's own terminal would give to a coding agent. */
export async function buildACPCommandEnv(log: Pick<DesktopLogger, 'warn'>, overrides: Record<string, string> = {}): Promise<NodeJS.ProcessEnv> {
  const env = withoutOwnVariables(process.env)
  for (const [name, value] of Object.entries(overrides)) {
    // Windows takes "Path" and "PATH" for one variable.
    if (isWindows)
      Object.keys(env).filter(key => key.toUpperCase() === name.toUpperCase()).forEach(key => delete env[key])
    env[name] = value
  }
  const pathName = searchPathName(env)
  const shellPath = overrides.PATH ? undefined : await loginShellPath(log)
  const path = appendPathEntries(shellPath, (env[pathName] ?? '').split(delimiter))
  env[pathName] = withoutOwnCommands(appendPathEntries(path, await usualFolders(env)))
  return env
}
