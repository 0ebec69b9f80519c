/*
 * Writes the first rows of a database: one workspace if there is none, then the appearance and
 * language settings. It runs on whatever runner it is given, and the migration passes its
 * transaction, so the seed is committed together with the tables. Rows that exist already are
 * kept.
 */
import type { StatementRunner } from '../database/workspaceDatabase.ts'
import { sql } from 'drizzle-orm'
import { generateId } from '#ui/core/generateId.ts'
import { languageToBeginWith } from '#ui/core/i18n/useLocalePacks.ts'
import { logDebug, logInfo } from '#ui/core/log/log.ts'
import { SETTINGS_KEYS } from '../settings/settingKeys.ts'
import { DEFAULT_VORN_WORKSPACE_ID } from '../workspaces/workspacePaths.ts'

const appearanceDefaults = {
  'appearance.preferredTheme': 'system',
  'appearance.preferredAccent': 'sky',
  'appearance.preferredBase': 'lighter',
  'appearance.preferredFontSize': '16',
  'appearance.preferredFontStyle': 'galaxy-far-away',
  'appearance.preferredMode': 'normal',
}

/** What a new database starts with. */
export async function seedWorkspaceDatabase(database: StatementRunner): Promise<void> {
  logInfo('Seeding database...')
  // One row is enough to know that the user has workspaces, and then none is added.
  const workspaces = await database.values(sql.raw('SELECT id FROM workspaces LIMIT 1'))
  if (workspaces.length === 0) {
    logInfo('Seeding Workspaces...')
    await database.run(sql`INSERT INTO workspaces (id, name, slug, isActive) VALUES (${DEFAULT_VORN_WORKSPACE_ID}, 'Home', 'default', '1')`)
  }
  logDebug('Seeding appearance and language...')
  // The ids are new on each run, so an existing setting is recognised by its key, not by its id.
  const rows = Object.entries({ ...appearanceDefaults, [SETTINGS_KEYS.LOCALE]: languageToBeginWith() }).map(([key, value]) =>
    sql`(${generateId()}, ${key}, ${value})`,
  )
  // A file that lost only its list of migrations still has these rows, with the user's values.
  await database.run(sql`INSERT INTO settings (id, key, value) VALUES ${sql.join(rows, sql`, `)} ON CONFLICT DO NOTHING`)
  logDebug('Seeding complete')
}
