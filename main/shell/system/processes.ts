import type { DesktopLogger } from '../log/desktopLogger.ts'
import { execFile } from 'node:child_process'
import { readdir, readFile, readlink, realpath } from 'node:fs/promises'
import { sep } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { promisify } from 'node:util'
import { powerShell } from '#main/host/runCommand.ts'
import { comparablePath } from './nativePaths.ts'

const run = promisify(execFile)
type Log = Pick<DesktopLogger, 'warn'>

const PATIENCE_MS = 2000
const OUTPUT_LIMIT = 64 * 1024 * 1024
const WINDOWS_LIST = 'Get-CimInstance Win32_Process | ForEach-Object { "$($_.ProcessId) $($_.ParentProcessId) $($_.ExecutablePath)" }'

interface RunningProcess {
  pid: number
  parent: number
  /** The program's whole path; empty for what another user runs. */
  program: string
}

/**
 * Ends what an earlier run has left behind of the programs in this folder, so that their ports and
 * files are free. A program of the same name elsewhere is somebody else's, and what this run has
 * started stays.
 */
export async function cleanupGhostProcesses(folder: string, log: Log): Promise<number> {
  let targets: number[]
  try {
    const start = comparablePath(await realpath(folder).catch(() => folder) + sep)
    const processes = await listProcesses()
    const parents = new Map(processes.map(({ pid, parent }) => [pid, parent]))
    targets = processes.filter(({ pid, program }) => comparablePath(program).startsWith(start) && !comesFromUs(pid, parents)).map(({ pid }) => pid)
  }
  catch (error) {
    log.warn(`[cleanup] failed to list the processes of ${folder}: ${(error as Error).message}`)
    return 0
  }

  targets.forEach(pid => signal(pid, 'SIGTERM'))
  const deadline = Date.now() + PATIENCE_MS
  let alive = targets.filter(isAlive)
  while (alive.length > 0 && Date.now() < deadline) {
    await wait(100)
    alive = alive.filter(isAlive)
  }
  alive.forEach(pid => signal(pid, 'SIGKILL'))
  if (targets.length > 0)
    log.warn(`[cleanup] ended ${targets.length} process(es) that an earlier run had left in ${folder}`)
  return targets.length
}

function comesFromUs(pid: number, parents: Map<number, number>): boolean {
  // Windows gives the ids of the dead to others, so the way up may lead in a circle.
  const seen = new Set<number>()
  for (let current: number | undefined = pid; current !== undefined && !seen.has(current); current = parents.get(current)) {
    if (current === process.pid)
      return true
    seen.add(current)
  }
  return false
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

async function listProcesses(): Promise<RunningProcess[]> {
  if (process.platform === 'linux')
    return listOnLinux()
  const { command, args } = process.platform === 'win32' ? powerShell(WINDOWS_LIST) : { command: 'ps', args: ['-A', '-o', 'pid=,ppid=,comm='] }
  const { stdout } = await run(command, args, { windowsHide: true, maxBuffer: OUTPUT_LIMIT })
  return Array.from(stdout.matchAll(/^ *(\d+) +(\d+) (.*)$/gm), ([, pid, parent, program]) => ({
    pid: Number(pid),
    parent: Number(parent),
    program: program!.trim(),
  }))
}

/** The system's own files know the whole path; its tools cut names short, and may be missing. */
async function listOnLinux(): Promise<RunningProcess[]> {
  const ids = (await readdir('/proc')).filter(name => /^\d+$/.test(name))
  return Promise.all(ids.map(async (id) => {
    const [program, state] = await Promise.all([readlink(`/proc/${id}/exe`).catch(() => ''), readFile(`/proc/${id}/stat`, 'utf8').catch(() => '')])
    // The name before it may hold anything, also brackets and blanks.
    const [, parent] = state.slice(state.lastIndexOf(')') + 2).split(' ')
    return { pid: Number(id), parent: Number(parent), program: program.replace(/ \(deleted\)$/, '') }
  }))
}
