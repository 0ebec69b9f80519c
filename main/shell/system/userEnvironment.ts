import type { DesktopLogger } from '../log/desktopLogger.ts'
import { withoutOwnCommands, withoutOwnVariables } from './serverEnvironment.ts'

type Log = Pick<DesktopLogger, 'warn'>

/** Some shells take seconds to begin, and one start of a program asks several times. */
const KEPT_MS = 60_000

let known: { path: Promise<string | undefined>, time: number } | undefined

/** A program that was not started from a terminal knows nothing of what the user's shell finds. */
export async function loginShellPath(log: Log): Promise<string | undefined> {
  if (process.platform === 'win32')
    return undefined
  if (!known || Date.now() - known.time > KEPT_MS)
    known = { path: readLoginShellPath(log), time: Date.now() }
  return known.path
}

async function readLoginShellPath(log: Log): Promise<string | undefined> {
  try {
    const { shellPath } = await import('shell-path')
    return await shellPath()
  }
  catch (error) {
    log.warn('The search path of the login shell cannot be read:', error)
    return undefined
  }
}

/** What the user's own terminal would give to a program. */
export async function userEnvironment(log: Log): Promise<NodeJS.ProcessEnv> {
  const env = withoutOwnVariables(process.env)
  const path = await loginShellPath(log)
  return path ? { ...env, PATH: withoutOwnCommands(path) } : env
}
