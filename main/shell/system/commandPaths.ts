import type { ToolCommandPath } from '#shared/tools/toolCommandPath.ts'
import { execFile } from 'node:child_process'
import { statSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { promisify } from 'node:util'

const find = (path: string) => statSync(path, { throwIfNoEntry: false })

/** The command by the user's paths; without one its bare name, to be found by the system. */
export function fullCommandFinder(command: string, paths: readonly ToolCommandPath[] = [], appliesNpxRule = false): string {
  const path = paths.find(entry => entry.command === command)?.path
  if (!path)
    return command
  // A folder may be named like its command, as /opt/uv is, and a program not quite so, as node.exe is.
  const place = find(path)
  const isProgram = place ? !place.isDirectory() : path.endsWith(command)
  const fullCommand = isProgram ? path : join(path, command)
  return command === 'npx' && appliesNpxRule ? fixNpxPath(fullCommand, paths) : fullCommand
}

/** Puts the runtime in front of npx, which itself only finds it on the search path. */
function fixNpxPath(npxPath: string, paths: readonly ToolCommandPath[] = []): string {
  const hasNode = paths.some(({ command }) => command === 'node')
  return `${hasNode ? fullCommandFinder('node', paths) : join(dirname(npxPath), 'node')} ${npxPath}`
}

/** The first place where the system finds a command, or nothing. */
export async function resolveCommandPath(command: string, env: NodeJS.ProcessEnv = process.env): Promise<string | undefined> {
  try {
    const { stdout } = await promisify(execFile)(process.platform === 'win32' ? 'where' : 'which', [basename(command)], { env })
    return stdout.split(/\r?\n/).map(line => line.trim()).find(Boolean)
  }
  catch {
    return undefined
  }
}
