import { delimiter, dirname, isAbsolute, resolve, sep } from 'node:path'
import { loginShellPath } from './loginShellPath.ts'
import { comparablePath } from './nativePaths.ts'

const project = resolve(import.meta.dirname, '../../..')

/** Variables that npm, the program and its scripts have set: the user's tools would take them for theirs. Those by which a company reaches its packages stay. */
const OWN_VARIABLE = /^(?:npm_(?!config_(?:registry|cafile|proxy|https_proxy)$).*|PORT|NODE_ENV|INIT_CWD|SQLITE_TMPDIR)$/i

export function withoutOwnVariables(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(env).filter(([name]) => !OWN_VARIABLE.test(name)))
}

/** The start script puts the commands of the program's packages on the search path, and npm those of all folders above it. */
function holdsOwnCommands(folder: string): boolean {
  const [, owner] = /^(.*)[/\\]node_modules[/\\]\.bin$/.exec(resolve(folder)) ?? []
  return owner !== undefined && comparablePath(`${project}${sep}`).startsWith(comparablePath(`${owner}${sep}`))
}

export const withoutOwnCommands = (path: string): string => path.split(delimiter).filter(folder => !holdsOwnCommands(folder)).join(delimiter)

/** Windows mostly calls it "Path". */
export function searchPathName(env: NodeJS.ProcessEnv): string {
  const names = Object.keys(env)
  return names.includes('PATH') ? 'PATH' : names.find(name => name.toUpperCase() === 'PATH') ?? 'PATH'
}

/** A program that macOS starts from the dock knows nothing of what the user's shell finds. */
export async function serverEnvironment(): Promise<NodeJS.ProcessEnv> {
  const path = process.platform === 'darwin' ? await loginShellPath() : undefined
  return path ? { ...process.env, PATH: path } : { ...process.env }
}

/** Runtimes call one another: npx at a place of the user's needs the node that lies beside it. */
export function withFolderOf(command: string, env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  if (!isAbsolute(command))
    return env
  const name = searchPathName(env)
  return { ...env, [name]: [env[name], dirname(command)].filter(Boolean).join(delimiter) }
}
