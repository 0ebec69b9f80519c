import type { DesktopLogger } from '../log/desktopLogger.ts'
import { execFile } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { basename } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { promisify } from 'node:util'
import treeKill from 'tree-kill'

const run = promisify(execFile)
type Log = Pick<DesktopLogger, 'info' | 'warn' | 'error'>

/** Linux cuts the names of commands to this length. */
const COMMAND_NAME_LIMIT = 15

export async function killProcessByIdOnWindows(pid: number | undefined, log: Log): Promise<boolean> {
  if (!pid) {
    log.warn('No PID provided to killProcessByIdOnWindows')
    return false
  }
  try {
    await promisify<number, string>(treeKill)(pid, 'SIGKILL')
    log.info(`Process ${pid} killed successfully`)
    return true
  }
  catch (error) {
    const { message } = error as Error
    if (!/no running instance|not found/.test(message))
      log.error(`Failed to kill process ${pid}: ${message}`)
    return false
  }
}

interface RunningProcess {
  pid: number
  /** The command's name; on macOS its whole path. */
  command: string
  /** The program's own path, as it was started. */
  program?: string
}

/**
 * Whether a process runs this program. Later arguments never count: an editor or a `tail` that has
 * a file of that name open is somebody else's.
 */
export function runsProgram({ command, program = '' }: RunningProcess, binaryName: string): boolean {
  const name = basename(command)
  return name === binaryName || (name.length === COMMAND_NAME_LIMIT && binaryName.startsWith(name)) || basename(program) === binaryName
}

const isAlive = (pid: number) => signal(pid, 0)

function signal(pid: number, name: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(pid, name)
  }
  catch {
    return false
  }
}

interface CleanupRequest { binaryName: string, restrictToMac?: boolean, forceWindows?: boolean, forcePosix?: boolean }

/** Ends engine processes that an earlier run has left behind, so that their port and files are free. */
export async function cleanupGhostProcessesByName({ binaryName, restrictToMac = false, forceWindows, forcePosix }: CleanupRequest, log: Log): Promise<number> {
  if (restrictToMac && process.platform !== 'darwin')
    return 0
  if (forceWindows ?? (process.platform === 'win32' && !restrictToMac))
    return cleanUpOnWindows(binaryName, log)
  return forcePosix === false ? 0 : cleanUpOnPosix(binaryName, log)
}

async function cleanUpOnWindows(binaryName: string, log: Log): Promise<number> {
  try {
    await run('taskkill', ['/IM', binaryName, '/F'], { windowsHide: true })
    log.warn(`[cleanup] attempted to kill orphan processes for ${binaryName} (Windows)`)
    return 1
  }
  catch (error) {
    const { message } = error as Error
    if (!message.includes('not found') && !message.includes('ERROR: The process'))
      log.warn(`[cleanup] failed to kill processes for ${binaryName}: ${message}`)
    return 0
  }
}

async function cleanUpOnPosix(binaryName: string, log: Log): Promise<number> {
  let targets: number[]
  try {
    targets = await listProcesses(binaryName)
  }
  catch (error) {
    log.warn(`[cleanup] failed to enumerate processes for ${binaryName}: ${(error as Error).message}`)
    return 0
  }

  targets.forEach(pid => signal(pid, 'SIGTERM'))
  const deadline = Date.now() + 2000
  let alive = targets.filter(isAlive)
  while (alive.length > 0 && Date.now() < deadline) {
    await wait(100)
    alive = alive.filter(isAlive)
  }
  alive.forEach(pid => signal(pid, 'SIGKILL'))
  const remaining = alive.filter(isAlive)

  const cleaned = targets.length - remaining.length
  if (cleaned > 0)
    log.warn(`[cleanup] cleaned up ${cleaned} orphan process(es) for ${binaryName}`)
  if (remaining.length > 0)
    log.warn(`[cleanup] some processes resisted kill for ${binaryName}: ${remaining.join(', ')}`)
  return cleaned
}

async function listProcesses(binaryName: string): Promise<number[]> {
  const { stdout } = await run('ps', ['-A', '-o', 'pid=,comm='], { maxBuffer: 64 * 1024 * 1024 })
  const processes = await Promise.all(stdout.split('\n').filter(line => line.trim()).map(async (line): Promise<RunningProcess> => {
    const [pid = '', ...command] = line.trim().split(/\s+/)
    return { pid: Number(pid), command: command.join(' '), program: await startedPath(pid) }
  }))
  return processes.filter(({ pid }) => pid !== process.pid).filter(found => runsProgram(found, binaryName)).map(({ pid }) => pid)
}

/** Linux tells it whole, blanks included; elsewhere the command's name has it. */
async function startedPath(pid: string): Promise<string | undefined> {
  if (process.platform !== 'linux')
    return undefined
  return readFile(`/proc/${pid}/cmdline`, 'utf8').then(text => text.split('\0')[0], () => undefined)
}
