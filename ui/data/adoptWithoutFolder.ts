import type { SQL } from 'drizzle-orm'
import type { schemaCrewFolders, schemaCrews, schemaPersonaFolders, schemaPersonas, schemaPromptsLibraryFolders, schemaPromptsLibraryPrompts, schemaUserPersonas } from './schema/schema.ts'
import { isNull, notInArray, or } from 'drizzle-orm'
import { getWorkspaceDb } from './database/workspaceDb.ts'

interface Filing {
  items: typeof schemaPromptsLibraryPrompts | typeof schemaPersonas | typeof schemaUserPersonas | typeof schemaCrews
  folders: typeof schemaPromptsLibraryFolders | typeof schemaPersonaFolders | typeof schemaCrewFolders
  /** Which folders count; without it all do. */
  where?: SQL
  /** Makes "Misc" when it is missing, and answers its id. */
  ensureMisc: () => Promise<string>
}

/** What lies in no known folder moves to "Misc", or no list would show it. */
export async function adoptWithoutFolder({ items, folders, where, ensureMisc }: Filing): Promise<void> {
  const db = getWorkspaceDb()
  const isLost = or(isNull(items.folderId), notInArray(items.folderId, db.select({ id: folders.id }).from(folders).where(where)))
  if ((await db.select({ id: items.id }).from(items).where(isLost).limit(1)).length > 0)
    await db.update(items).set({ folderId: await ensureMisc() }).where(isLost)
}
