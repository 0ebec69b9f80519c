import type { DesktopLogger } from '../log/desktopLogger.ts'
import { loginShellPath } from './loginShellPath.ts'
import { withoutOwnCommands, withoutOwnVariables } from './serverEnvironment.ts'

/** What the user's own terminal would give to a program. */
export async function userEnvironment(log: Pick<DesktopLogger, 'warn'>): Promise<NodeJS.ProcessEnv> {
  const env = withoutOwnVariables(process.env)
  const path = await loginShellPath(log)
  return path ? { ...env, PATH: withoutOwnCommands(path) } : env
}
