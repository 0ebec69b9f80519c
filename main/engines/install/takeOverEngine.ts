import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ProgramQuestion } from './assertRuns.ts'
import { dirname } from 'node:path'
import { pathExists } from '#main/shell/system/files.ts'
import { cleanupGhostProcesses } from '#main/shell/system/processes.ts'
import { assertRuns } from './assertRuns.ts'

interface EarlierEngine {
  /** Where the engine's program belongs. */
  program: string
  /** The program as an earlier version of this one has left it elsewhere. */
  earlier: ProgramQuestion
  readVersion: (program: string) => Promise<string | null | undefined>
  /** The program last: by it the engine counts as installed. */
  move: () => Promise<void>
  signal: AbortSignal
  log: DesktopLogger
}

/** Goes on with the engine that an earlier version has installed. One that does not run stays where it is, so that it can be installed anew. */
export async function takeOverEngine({ program, earlier, readVersion, move, signal, log }: EarlierEngine): Promise<void> {
  if (await pathExists(program) || !await pathExists(earlier.program))
    return
  try {
    await cleanupGhostProcesses(dirname(earlier.program), log)
    await assertRuns(earlier, signal)
    // The system also runs an empty file, which then says nothing.
    if (!await readVersion(earlier.program))
      throw new Error('It does not tell its version')
    await move()
    log.info(`${earlier.program} is now ${program}`)
  }
  catch (error) {
    log.warn(`${earlier.program} cannot be taken over:`, error)
  }
}
