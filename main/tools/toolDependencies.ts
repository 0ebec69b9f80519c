import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ToolFeatures } from '#shared/channels/tools.ts'
import type { ToolCommandPath } from '#shared/tools/toolCommandPath.ts'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { askCommand } from '#main/shell/system/askCommand.ts'
import { fullCommandFinder } from '#main/shell/system/commandPaths.ts'
import { serverEnvironment } from '#main/shell/system/serverEnvironment.ts'

type Log = Pick<DesktopLogger, 'info' | 'warn'>

const isWindows = process.platform === 'win32'
const PYTHON = isWindows ? 'python' : 'python3'
const PROBE_LIMIT_MS = 30_000

/** Which runtimes for tools this machine has. */
export async function fetchToolDependencies(commandPaths: ToolCommandPath[] = [], log: Log): Promise<ToolFeatures> {
  const features: ToolFeatures = {}
  const hasPythonPath = commandPaths.some(({ command }) => command === 'python3' || command === 'python')
  for (const name of ['npx', 'node', 'npm', PYTHON, 'uv', 'docker', 'uvx', 'bun', 'bunx']) {
    // Without the developer tools, macOS would ask the user to install them.
    if (name === PYTHON && process.platform === 'darwin' && !hasPythonPath && !await answerOf('xcode-select', ['-p'], process.env).catch(() => ''))
      continue
    const words = commandWords(name, commandPaths)
    const version = await getToolDependencyVersion(words, log)
    if (version)
      features[name] = { version, path: words.join(' ') }
  }
  log.info(`Available dependencies: ${Object.entries(features).map(([name, { version, path }]) => `${name} (${version}) [${path}]`).join(', ') || 'none'}`)
  return features
}

/** An npx at a place of the user's is run by the node beside it, which the search path may not hold. On Windows it finds that itself. */
function commandWords(name: string, paths: ToolCommandPath[]): string[] {
  const command = fullCommandFinder(name, paths)
  if (name !== 'npx' || command === name || isWindows)
    return [command]
  const node = fullCommandFinder('node', paths)
  return [node === 'node' ? join(dirname(command), 'node') : node, command]
}

async function getToolDependencyVersion([program, ...args]: string[], log: Log): Promise<string | undefined> {
  const command = [program, ...args].join(' ')
  log.info(`Getting version for ${command} with flag --version`)
  try {
    const output = await answerOf(program!, [...args, '--version'], await serverEnvironment())
    if (output)
      log.info(`Listing version for ${command}: ${output}`)
    else
      log.warn(`Couldn't get version info for ${command}, no output.`)
    return output || undefined
  }
  catch (error) {
    log.warn(`${command} not available: ${(error as Error).message.split('\n')[0]}`)
  }
}

/** Some runtimes print their version to the error output. */
async function answerOf(program: string, args: string[], env: NodeJS.ProcessEnv): Promise<string> {
  const { stdout, stderr } = await askCommand(program, args, { env, cwd: homedir(), timeout: PROBE_LIMIT_MS })
  return (stdout || stderr).replace(/\r\n|\r|\n/g, '').trim()
}
