import { execFile } from 'node:child_process'
import { dirname } from 'node:path'
import { promisify } from 'node:util'
import { whenRuntimeMissing } from '#main/shell/system/missingRuntime.ts'

const PATIENCE_MS = 20_000

/** Something that a program answers at once, such as its version. */
export interface ProgramQuestion { program: string, option: string, env?: NodeJS.ProcessEnv }

/** Fails if the program cannot run, such as a build for a newer system or another processor. A program that is only slow has not failed. */
export async function assertRuns({ program, option, env }: ProgramQuestion, signal: AbortSignal): Promise<void> {
  try {
    await promisify(execFile)(program, [option], { env, cwd: dirname(program), windowsHide: true, timeout: PATIENCE_MS, signal })
  }
  catch (error) {
    signal.throwIfAborted()
    const { killed, stderr = '', message } = error as Error & { killed?: boolean, stderr?: string }
    if (!killed)
      throw whenRuntimeMissing(error) ?? new Error(`It does not run on this system: ${stderr.trim().split('\n').at(-1) || message}`, { cause: error })
  }
}
