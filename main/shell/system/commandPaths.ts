import type { ToolCommandPath } from '#shared/tools/toolCommandPath.ts'
import { statSync } from 'node:fs'
import { dirname, join } from 'node:path'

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
