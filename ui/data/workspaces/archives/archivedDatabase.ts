import type { DatabaseDescription } from '#shared/channels/workspaceArchives.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { migrationJournal } from '../../migrations/migrationJournal.ts'

/** Throws for a database that this program could not open; the reason is for the person who chose the file. */
export function assertUsableDatabase({ isSound, schemaTime }: DatabaseDescription, name: string): void {
  if (!isSound)
    throw new Error(t('manageData.damagedWorkspace', { name }))
  if (schemaTime > migrationJournal.at(-1)!.when)
    throw new Error(t('manageData.newerWorkspace', { name }))
}
