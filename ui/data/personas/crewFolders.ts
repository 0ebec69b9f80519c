/*
 * Reads and writes the folders that crews lie in. Most functions return a Result, so a failed
 * query or a missing row becomes an error value. `ensureCrewOrphanageFolder` returns the bare id
 * and throws instead, so its callers need a Result of their own around it.
 */
import type { CrewFolderRow } from '../schema/schema.ts'
import { desc, eq } from 'drizzle-orm'
import { createInsertSchema } from 'drizzle-zod'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { deleting } from '../deleting.ts'
import { DEFAULT_CREW_ORPHANAGE_FOLDER_ID } from '../folders.ts'
import { schemaCrews as crews, schemaCrewFolders as folders } from '../schema/schema.ts'

export type NewCrewFolder = typeof folders.$inferInsert

const folderInsert = createInsertSchema(folders)

/** The newest one first. Crew folders lie in no other. */
export function fetchCrewFolders(): Promise<Result<CrewFolderRow[]>> {
  return Result.from(() => getWorkspaceDb().select().from(folders).orderBy(desc(folders.createdAt), desc(folders.id)))
}

/** "Misc", which takes crews without a folder, is made when it is first needed. */
export async function ensureCrewOrphanageFolder(): Promise<string> {
  // The id is fixed, so once the folder exists the insert does nothing, and a folder renamed since
  // keeps its name.
  await getWorkspaceDb().insert(folders).values({ id: DEFAULT_CREW_ORPHANAGE_FOLDER_ID, name: 'Misc' }).onConflictDoNothing()
  return DEFAULT_CREW_ORPHANAGE_FOLDER_ID
}

export function saveCrewFolder(folder: NewCrewFolder): Promise<Result<CrewFolderRow>> {
  return Result.from(async () => {
    // A folder that does not fit the table throws here, before the database is asked, and ends as
    // an error Result.
    const [row] = await getWorkspaceDb().insert(folders).values(folderInsert.parse(folder) as NewCrewFolder).returning()
    if (!row)
      throw new Error('Failed to save folder')
    return row
  })
}

export function updateCrewFolder(id: string, changes: Partial<NewCrewFolder>): Promise<Result<CrewFolderRow>> {
  return Result.from(async () => {
    // An id that matches no folder returns no row, which counts as a failure.
    const [row] = await getWorkspaceDb().update(folders).set(changes).where(eq(folders.id, id)).returning()
    if (!row)
      throw new Error('Failed to update folder')
    return row
  })
}

/** With the crews in it. */
export function deleteCrewFolder(id: string): Promise<Result<void>> {
  return Result.from(async () => {
    const db = getWorkspaceDb()
    // One batch keeps crews and folder together: both go or both stay. `deleting` gets the first
    // result only, the ids of the crews.
    await deleting('crew', db.batch([
      db.delete(crews).where(eq(crews.folderId, id)).returning({ id: crews.id }),
      db.delete(folders).where(eq(folders.id, id)),
    ]).then(([deleted]) => deleted))
  })
}
