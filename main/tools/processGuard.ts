import type { ChildProcess } from 'node:child_process'
import { spawn } from 'node:child_process'
import { setTimeout as wait } from 'node:timers/promises'
import treeKill from 'tree-kill'

const isWindows = process.platform === 'win32'

/** What a server gets to end by itself at each step. */
const PATIENCE_MS = 1500

/** Reads "+ID" and "-ID" for process groups; when its input ends, so did the program, and the groups follow. */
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
for group in $groups; do kill -TERM -"$group"; done 2>/dev/null
sleep 2
for group in $groups; do kill -KILL -"$group"; done 2>/dev/null
`

/**
 * Sees to it that no process outlives the program, also when that is killed and cannot end anything
 * itself. On Windows a server then only notices that its input has ended.
 */
export function createProcessGuard() {
  let guard: ChildProcess | undefined

  function tell(line: string) {
    if (isWindows)
      return
    if (!guard) {
      guard = spawn('/bin/sh', ['-c', GUARD_SCRIPT], { stdio: ['pipe', 'ignore', 'ignore'], detached: true })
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

/** Ends a server the way the protocol asks for: its input closes, then it is told, then it is killed. */
export async function endServerProcess(child: ChildProcess): Promise<void> {
  const { pid } = child
  const hasEnded = () => !pid || child.exitCode !== null || child.signalCode !== null
  const exit = new Promise<void>(resolve => child.once('exit', () => resolve()))
  child.stdin?.end()
  for (const signal of ['SIGTERM', 'SIGKILL'] as const) {
    if (hasEnded())
      return
    await Promise.race([exit, wait(PATIENCE_MS)])
    if (!hasEnded())
      signalGroup(pid!, signal)
  }
}

function signalGroup(pid: number, signal: NodeJS.Signals) {
  if (isWindows)
    return treeKill(pid, signal, () => {})
  try {
    process.kill(-pid, signal)
  }
  catch {
    // The whole group has ended.
  }
}
