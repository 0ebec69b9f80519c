import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import { link, lstat, rm, stat, symlink } from 'node:fs/promises'
import { copyWhole } from './copyWhole.ts'

/** "completed": something else has that name already and stays. */
export type ImportOutcome = 'imported' | 'unchanged' | 'completed'

/** The outcome for a model in several files. */
export function outcomeOf(outcomes: ImportOutcome[]): ImportOutcome {
  return (['completed', 'imported'] as const).find(outcome => outcomes.includes(outcome)) ?? 'unchanged'
}

/** Links a file of the user's into a models folder, or copies it where no link can be made. Never replaces a file; a link that leads nowhere is none. */
export async function bringFile(source: string, target: string, log: Pick<DesktopLogger, 'warn'>): Promise<ImportOutcome> {
  const [chosen, existing] = await Promise.all([stat(source, { bigint: true }), stat(target, { bigint: true }).catch(() => undefined)])
  if (existing)
    return existing.isFile() && existing.dev === chosen.dev && existing.ino === chosen.ino ? 'unchanged' : 'completed'
  if (await lstat(target).catch(() => undefined))
    await rm(target)
  try {
    await symlink(source, target, 'file')
  }
  catch (error) {
    log.warn('Local model symlink failed, trying hard link:', error)
    await link(source, target).catch(async (error: Error) => {
      log.warn('Local model hard link failed, falling back to copy:', error)
      await copyWhole(source, target)
    })
  }
  return 'imported'
}
