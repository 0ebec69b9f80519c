import type { ExecFileOptions } from 'node:child_process'
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

const run = promisify(execFile)

/** A plain name stays bare: the shell finds it only so. */
const asShellWord = (word: string) => /^[\w.-]+$/.test(word) ? word : `"${word.replaceAll('"', '')}"`

/** What one of the user's commands answers. On Windows most are scripts, which only a shell can run. */
export function askCommand(
  command: string,
  args: string[],
  options: Pick<ExecFileOptions, 'env' | 'cwd' | 'timeout'>,
): Promise<{ stdout: string, stderr: string }> {
  return process.platform === 'win32'
    ? run([command, ...args].map(asShellWord).join(' '), { ...options, shell: true, windowsHide: true, encoding: 'utf8' })
    : run(command, args, { ...options, encoding: 'utf8' })
}
