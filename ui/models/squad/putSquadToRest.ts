import type { WorkspaceDatabase } from '#ui/data/database/workspaceDatabase.ts'
import { eq } from 'drizzle-orm'
import { schemaSettings as settings } from '#ui/data/schema/schema.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'

/** Models for background tasks get files and prompts unasked, and an imported workspace may name a server of its maker. */
export async function putSquadToRest(db: WorkspaceDatabase): Promise<void> {
  await db.delete(settings).where(eq(settings.key, SETTINGS_KEYS.MODEL_SQUAD_ASSIGNMENTS))
}
