import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { WORKSPACE_MARKER_FILE_NAME } from '#shared/channels/workspaceStorage.ts'

/** Some disks have to wake up first. */
const PATIENCE_MS = 5000

const questions = new Map<string, Promise<boolean>>()

/**
 * Whether a folder's disk answers at all, also that there is no such folder. A network drive may keep silent for hours,
 * and whoever asks it waits as long. So one question is open at a time, and nobody waits for it any more once it was late.
 */
export function doesAnswer(folder: string, patienceMs = PATIENCE_MS): Promise<boolean> {
  const asked = questions.get(folder)
  if (asked)
    return asked
  // Reads a file: what is known of the folder itself the system may answer from memory.
  const answered = readFile(join(folder, WORKSPACE_MARKER_FILE_NAME)).then(() => true, () => true)
  const inTime = Promise.race([answered, wait(patienceMs, false, { ref: false })])
  questions.set(folder, inTime)
  void answered.then(() => questions.delete(folder))
  return inTime
}

export async function assertAnswers(folder: string): Promise<void> {
  if (!await doesAnswer(folder))
    throw new Error(`Workspace location is unavailable: ${folder} does not answer`)
}
