import type { WorkspaceDatabase } from '#ui/data/database/workspaceDatabase.ts'
import { eq, inArray } from 'drizzle-orm'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaSettings as settings } from '#ui/data/schema/schema.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'

const { COMMAND_PATHS, AUTO_CONNECT } = SETTINGS_KEYS.PELLORE

/** Each start runs the runtimes that a workspace names, to learn their versions, and may connect to another machine. An imported workspace gets the runtimes of the open one instead. */
export async function takeOwnRuntimes(db: WorkspaceDatabase): Promise<void> {
  await db.delete(settings).where(inArray(settings.key, [COMMAND_PATHS, AUTO_CONNECT]))
  const own = await getWorkspaceDb().select().from(settings).where(eq(settings.key, COMMAND_PATHS))
  if (own.length > 0)
    await db.insert(settings).values(own.map(({ key, value }) => ({ key, value })))
}
