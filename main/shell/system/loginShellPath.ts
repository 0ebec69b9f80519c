import type { DesktopLogger } from '../log/desktopLogger.ts'
import { spawn } from 'node:child_process'
import { userInfo } from 'node:os'

type Log = Pick<DesktopLogger, 'warn'>

/** Some shells take seconds to begin, and one start of a program asks several times. */
const KEPT_MS = 60_000
/** A start-up file may wait for something that never comes. */
const LIMIT_MS = 8000

const MARK = '_SEARCH_PATH_'
/** What start-up files print stands before it or after it. */
const COMMAND = `echo ${MARK}; command env; echo ${MARK}; exit`
/** Keeps start-up files from updating and from starting tmux: the shell shall only tell its environment. */
const QUIET = { DISABLE_AUTO_UPDATE: 'true', ZSH_TMUX_AUTOSTARTED: 'true', ZSH_TMUX_AUTOSTART: 'false' }

let known: { path: Promise<string | undefined>, time: number } | undefined

/** Answers nothing when the shell does not say it in time; then all that it has started ends. */
function ask(shell: string, limitMs: number): Promise<string | undefined> {
  // Without input or a terminal, no start-up file can wait for an answer of the user.
  const child = spawn(shell, ['-ilc', COMMAND], { env: { ...process.env, ...QUIET }, stdio: ['ignore', 'pipe', 'ignore'], detached: true })
  return new Promise((resolve) => {
    const limit = setTimeout(() => {
      try {
        process.kill(-child.pid!, 'SIGKILL')
      }
      catch {
        // The shell has just ended.
      }
      // Does not wait for the output to end: programs that have left the shell's group may keep it open.
      end()
    }, limitMs)
    let output = ''
    const end = () => {
      clearTimeout(limit)
      child.stdout.destroy()
      resolve(/^PATH=(.+)$/m.exec(output.split(MARK)[1] ?? '')?.[1])
    }
    child.stdout.setEncoding('utf8').on('data', (text) => {
      output += text
      // Does not wait for the output to end: programs that a start-up file leaves running may keep it open.
      if (output.split(MARK).length > 2)
        end()
    })
    child.on('error', end).on('close', end)
  })
}

function ownShell(): string {
  try {
    return userInfo().shell || process.env.SHELL || '/bin/sh'
  }
  catch {
    // In a container the user may have no name.
    return process.env.SHELL || '/bin/sh'
  }
}

async function readPath(log?: Log): Promise<string | undefined> {
  const deadline = performance.now() + LIMIT_MS
  // Not every shell understands the command, and a start-up file may start another shell.
  for (const shell of new Set([ownShell(), '/bin/zsh', '/bin/bash'])) {
    const path = performance.now() < deadline ? await ask(shell, deadline - performance.now()) : undefined
    if (path)
      return path
  }
  log?.warn('The login shell does not tell its search path')
  return undefined
}

/** Where the user's shell finds programs: one that was not started from a terminal does not know it. Nothing when the shell does not say. */
export async function loginShellPath(log?: Log): Promise<string | undefined> {
  if (process.platform === 'win32')
    return undefined
  if (!known || performance.now() - known.time > KEPT_MS)
    known = { path: readPath(log), time: performance.now() }
  return known.path
}

/** Call this when the user has just installed something. */
export function forgetLoginShellPath(): void {
  known = undefined
}
