import { dirname, isAbsolute } from 'node:path'

/** A program that macOS starts from the dock knows nothing of what the user's shell finds. */
export async function serverEnvironment(): Promise<NodeJS.ProcessEnv> {
  const path = process.platform === 'darwin' ? await import('shell-path').then(({ shellPath }) => shellPath()) : undefined
  return path ? { ...process.env, PATH: path } : { ...process.env }
}

/** Runtimes call one another: npx at a place of the user's needs the node that lies beside it. */
export function withFolderOf(command: string, env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  if (!isAbsolute(command))
    return env
  const name = Object.keys(env).find(key => key.toUpperCase() === 'PATH') ?? 'PATH'
  const separator = process.platform === 'win32' ? ';' : ':'
  return { ...env, [name]: [env[name], dirname(command)].filter(Boolean).join(separator) }
}
