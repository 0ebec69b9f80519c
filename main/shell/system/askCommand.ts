import type { ExecFileOptions } from 'node:child_process'
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

const run = promisify(execFile)

/** What one of the user's commands answers to plain words. On Windows most are scripts, which only a shell can run. */
export function askCommand(command: string, args: string[], options: Pick<ExecFileOptions, 'env' | 'cwd' | 'timeout'>): Promise<{ stdout: string }> {
  return process.platform === 'win32'
    ? run([command, ...args].join(' '), { ...options, shell: true, windowsHide: true, encoding: 'utf8' })
    : run(command, args, { ...options, encoding: 'utf8' })
}
