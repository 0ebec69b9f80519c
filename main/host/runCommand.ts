import { execFile, spawn } from 'node:child_process'

export interface CommandResult { code: number | undefined, output: string }

/** Runs a tool of the system to its end; no code when there is no such tool. Without a limit the user may take their time with it. */
export function runCommand(command: string, args: string[], env: Record<string, string> = {}, limitMs = 0): Promise<CommandResult> {
  return new Promise((resolve, reject) => {
    execFile(
      command,
      args,
      { env: { ...process.env, ...env }, windowsHide: true, maxBuffer: 16_000_000, timeout: limitMs, killSignal: 'SIGKILL' },
      (error, output) => {
        if (limitMs > 0 && error?.killed)
          return reject(new Error(`${command} does not answer`))
        const code = error ? error.code : 0
        resolve({ code: code === 'ENOENT' ? undefined : typeof code === 'number' ? code : 1, output })
      },
    )
  })
}

/** Runs a script on Windows. It can only use what is compiled: by the system's default policy PowerShell loads no modules of scripts. */
export function powerShell(script: string) {
  return {
    command: 'powershell',
    args: ['-NoProfile', '-STA', '-Command', `[Console]::OutputEncoding = [Text.Encoding]::UTF8; ${script}`],
  }
}

/** Starts a program that outlives us; rejects when it cannot be started. */
export function startDetached(command: string, args: string[], options: { windowsVerbatimArguments?: boolean } = {}): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, { ...options, detached: true, stdio: 'ignore' })
    child.once('error', reject)
    child.once('spawn', () => {
      child.unref()
      resolve()
    })
  })
}
