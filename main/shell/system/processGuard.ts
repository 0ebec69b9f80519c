import type { ChildProcess } from 'node:child_process'
import { spawn } from 'node:child_process'
import { setTimeout as wait } from 'node:timers/promises'

const isWindows = process.platform === 'win32'

/** How long a server may take to end by itself at each step. */
const PATIENCE_MS = 1500

/**
 * Reads "+ID" and "-ID" for process groups; when its input ends, so did the program, and the groups
 * follow after as many seconds as its argument says.
 */
const GUARD_SCRIPT = `
groups=" "
while read -r line; do
  group="\${line#?}"
  case "$line" in
    +*) groups="$groups$group " ;;
    -*) groups="\${groups%% $group *} \${groups#* $group }" ;;
  esac
done
[ -n "\${groups# }" ] || exit 0
sleep "$1"
for group in $groups; do kill -TERM -"$group"; done 2>/dev/null
sleep 2
for group in $groups; do kill -KILL -"$group"; done 2>/dev/null
`

interface ProcessGuardOptions {
  /** How long processes may outlive the program before they are told to end: their input has ended too, and some then tidy up by themselves. */
  secondsToNotice?: number
}

/**
 * Sees to it that no process outlives the program, also when that is killed and cannot end anything
 * itself. On Windows a server then only notices that its input has ended.
 */
export function createProcessGuard({ secondsToNotice = 0 }: ProcessGuardOptions = {}) {
  let guard: ChildProcess | undefined

  function tell(line: string) {
    if (isWindows)
      return
    if (!guard) {
      guard = spawn('/bin/sh', ['-c', GUARD_SCRIPT, 'guard', String(secondsToNotice)], { stdio: ['pipe', 'ignore', 'ignore'], detached: true })
      guard.on('error', () => {})
      guard.stdin!.on('error', () => {})
      guard.unref()
      ;(guard.stdin as unknown as { unref?: () => void }).unref?.()
    }
    guard.stdin!.write(`${line}\n`)
  }

  return {
    /** The process must lead a group of its own, so that what it started ends with it. */
    watch(child: ChildProcess) {
      const { pid } = child
      if (!pid)
        return
      tell(`+${pid}`)
      child.once('exit', () => {
        signalGroup(pid, 'SIGKILL')
        tell(`-${pid}`)
      })
    },
    stop() {
      guard?.stdin!.end()
      guard = undefined
    },
  }
}

export type ProcessGuard = ReturnType<typeof createProcessGuard>

/** Ends a server the way it likes best: its input closes, if it reads one, then it is told, then it is killed. */
export async function endServerProcess(child: ChildProcess, patienceMs = PATIENCE_MS): Promise<void> {
  const { pid } = child
  const hasEnded = () => !pid || child.exitCode !== null || child.signalCode !== null
  const exit = new Promise<void>(resolve => child.once('exit', () => resolve()))
  const steps = [() => signalGroup(pid!, 'SIGTERM'), () => signalGroup(pid!, 'SIGKILL')]
  if (child.stdin)
    steps.unshift(() => child.stdin!.end())
  for (const step of steps) {
    if (hasEnded())
      return
    step()
    await Promise.race([exit, wait(patienceMs)])
  }
}

/**
 * Ends a command with all that it has started, first as Ctrl+C does in a terminal: then hooks bring back
 * what they have put aside, and no locks are left. The process must lead a group of its own.
 */
export async function interruptCommand(child: ChildProcess, patienceMs = PATIENCE_MS): Promise<void> {
  const { pid } = child
  const end = new Promise<boolean>(resolve => child.once('close', () => resolve(true)))
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGKILL'] as const) {
    if (!pid)
      return
    signalGroup(pid, signal)
    if (await Promise.race([end, wait(patienceMs)]))
      return
  }
}

function signalGroup(pid: number, signal: NodeJS.Signals) {
  if (isWindows) {
    spawn('taskkill', ['/pid', String(pid), '/t', '/f'], { windowsHide: true, stdio: 'ignore' }).on('error', () => {})
    return
  }
  try {
    process.kill(-pid, signal)
  }
  catch {
    // The whole group has ended.
  }
}
