/*
 * Reads and writes the folders of skills in the open workspace's database. Most functions answer a
 * Result, in which a blank name, an unknown id on update or a database error is a failure;
 * ensureMiscSkillFolder rejects instead.
 */
import type { SkillFolderRow } from '../schema/schema.ts'
import { eq } from 'drizzle-orm'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { DEFAULT_SKILL_ORPHANAGE_FOLDER_ID } from '../folders.ts'
import { schemaSkillFolders as folders } from '../schema/schema.ts'

export type SkillFolderValues = Pick<typeof folders.$inferInsert, 'name' | 'colorIcon' | 'isExpanded'>

export function fetchSkillFolders(): Promise<Result<SkillFolderRow[]>> {
  // The id settles the order of folders with the same creation time.
  return Result.from(() => getWorkspaceDb().select().from(folders).orderBy(folders.createdAt, folders.id))
}

/** "Misc" takes the skills without a folder; it is made when it is first needed. */
export async function ensureMiscSkillFolder(): Promise<void> {
  // The fixed id makes repeated calls harmless: a second insert conflicts and leaves the row
  // alone, even if it was renamed.
  await getWorkspaceDb().insert(folders).values({ id: DEFAULT_SKILL_ORPHANAGE_FOLDER_ID, name: 'Misc' }).onConflictDoNothing()
}

/**
 * Undefined passes, because an update may leave the name out; '  ' trims to nothing and throws.
 */
function assertName(name: string | undefined): void {
  if (name !== undefined && !name.trim())
    throw new Error('Folder name is required')
}

export function saveSkillFolder(folder: SkillFolderValues): Promise<Result<SkillFolderRow>> {
  return Result.from(async () => {
    assertName(folder.name)
    return (await getWorkspaceDb().insert(folders).values(folder).returning())[0]!
  })
}

export function updateSkillFolder(id: string, changes: Partial<SkillFolderValues>): Promise<Result<SkillFolderRow>> {
  // The check runs inside Result.from, so its error reaches the caller as a failed Result.
  return Result.from(async () => {
    assertName(changes.name)
    const [row] = await getWorkspaceDb().update(folders).set(changes).where(eq(folders.id, id)).returning()
    // An unknown id changes no row and raises no database error, so the empty answer is made a
    // failure here.
    if (!row)
      throw new Error('Failed to update skill folder')
    return row
  })
}

/** The row alone: its skills lie on the disk. */
export const deleteSkillFolderRow = (id: string): Promise<Result<unknown>> => Result.from(() => getWorkspaceDb().delete(folders).where(eq(folders.id, id)))
