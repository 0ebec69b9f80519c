/*
 * Reads the old prompts in one query and saves them with one call into a folder made for this run,
 * then reloads the library store. An abort is heeded only between the reading and the first write;
 * from then on the step runs to its end. A failed save is thrown by unwrap, so it reaches the
 * caller as an error of the whole step and not as an entry in failures.
 */
import type { MigrationContext, MigrationOutcome } from './migrationStatus.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatNumber } from '#ui/core/i18n/languageFormats.ts'
import { savePromptsLibraryFolder } from '#ui/data/prompts/promptFolders.ts'
import { PROMPT_SOURCES, saveNewPromptsLibraryPrompt } from '#ui/data/prompts/prompts.ts'
import { toDatabaseTimestamp } from '#ui/data/timestamps.ts'
import { usePromptsLibraryStore } from '#ui/prompts/library/promptsLibraryStore.ts'
import { dateOf, textOf } from './oldValues.ts'

/** All prompts in a new folder, or none. */
export async function migratePrompts({ database, signal }: MigrationContext): Promise<MigrationOutcome> {
  const rows = await database.select('prompts')
  signal.throwIfAborted()
  const folder = (await savePromptsLibraryFolder({ name: `Migrated Prompts - ${Date.now()}` })).unwrap()
  // With no rows the save is skipped and the outcome counts 0 prompts.
  const saved = rows.length === 0
    ? []
    : (await saveNewPromptsLibraryPrompt(rows.map(row => ({
        title: textOf(row.act),
        text: textOf(row.prompt),
        folderId: folder.id,
        source: PROMPT_SOURCES.LEGACY,
        isBookmarked: Boolean(row.is_bookmarked),
        createdAt: toDatabaseTimestamp(dateOf(row.created_at) ?? new Date()),
      })))).unwrap()
  await usePromptsLibraryStore().reload()
  return {
    detail: t('settings.dataMigrate.taken.prompts', { count: formatNumber(saved.length) }, saved.length),
    failures: [],
    next: { label: t('settings.dataMigrate.next.prompts'), open: async () => '/prompt-studio' },
  }
}
