import type { DesktopLogger } from '../log/desktopLogger.ts'
import { loginShellPath } from './loginShellPath.ts'
import { searchPathName, withoutOwnCommands, withoutOwnVariables } from './serverEnvironment.ts'

/** What the user's own terminal would give to a program. */
export async function userEnvironment(log: Pick<DesktopLogger, 'warn'>): Promise<NodeJS.ProcessEnv> {
  const env = withoutOwnVariables(process.env)
  const name = searchPathName(env)
  return { ...env, [name]: withoutOwnCommands(await loginShellPath(log) ?? env[name] ?? '') }
}
