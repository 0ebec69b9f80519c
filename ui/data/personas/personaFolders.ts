/*
 * Keeps the folder tree in which personas lie, with the folders of both studios in one table. The
 * studio of a folder is read from the `personaStudioScope` key in its `extras`, so a change of
 * `extras` can move a folder as much as a change of parent can. Saving and updating first parse
 * the values, then compare the folder with the stored ones, and write only when that passes.
 * Errors thrown on the way come back as a failed `Result`.
 */
import type { PersonaFolderRow } from '../schema/schema.ts'
import { desc, eq, sql } from 'drizzle-orm'
import { createInsertSchema, createUpdateSchema } from 'drizzle-zod'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { deleting } from '../deleting.ts'
import { DEFAULT_PERSONA_ORPHANAGE_FOLDER_ID, DEFAULT_USER_PERSONA_ORPHANAGE_FOLDER_ID } from '../folders.ts'
import { assertParent } from '../folderTree.ts'
import { schemaPersonaFolders as folders, schemaPersonas as personas } from '../schema/schema.ts'

/** One table holds the folders of both: personas that answer, and personas of the user. */
export type PersonaStudioScope = 'assistant' | 'user'
export type NewPersonaFolder = typeof folders.$inferInsert

const folderInsert = createInsertSchema(folders)
const folderUpdate = createUpdateSchema(folders)

/**
 * Anything but the exact string 'user' counts as 'assistant', so folders with null `extras` or
 * without the key belong there.
 */
export function scopeOfFolder({ extras }: Pick<NewPersonaFolder, 'extras'>): PersonaStudioScope {
  return (extras as { personaStudioScope?: unknown } | null)?.personaStudioScope === 'user' ? 'user' : 'assistant'
}

export function listPersonaFolders(): Promise<Result<PersonaFolderRow[]>> {
  // The id settles the order of folders that share a creation time.
  return Result.from(() => getWorkspaceDb().select().from(folders).orderBy(desc(folders.createdAt), desc(folders.id)))
}

export function fetchPersonaFolder(id: string): Promise<Result<PersonaFolderRow | undefined>> {
  return Result.from(async () => (await getWorkspaceDb().select().from(folders).where(eq(folders.id, id)))[0])
}

/** "Misc", which takes what has no folder, is made when it is first needed. */
export function ensurePersonaOrphanageFolder(scope: PersonaStudioScope = 'assistant'): Promise<Result<PersonaFolderRow>> {
  return Result.from(async () => {
    const id = scope === 'user' ? DEFAULT_USER_PERSONA_ORPHANAGE_FOLDER_ID : DEFAULT_PERSONA_ORPHANAGE_FOLDER_ID
    // On conflict only the scope key is set: a renamed "Misc" keeps its name, and other keys in
    // `extras` survive. An update, unlike ignoring the conflict, also makes `returning()` yield
    // the existing row, which `row!` relies on.
    const [row] = await getWorkspaceDb().insert(folders).values({ id, name: 'Misc', extras: { personaStudioScope: scope } }).onConflictDoUpdate({
      target: folders.id,
      set: { extras: sql`json_set(coalesce(${folders.extras}, '{}'), '$.personaStudioScope', ${scope})` },
    }).returning()
    return row!
  })
}

/** A folder lies in none of another studio, nor inside of itself, however deep. */
function validatePersonaFolderParent(folder: NewPersonaFolder): Promise<Result<void>> {
  return Result.from(async () => {
    const stored = (await listPersonaFolders()).unwrap()
    const scope = scopeOfFolder(folder)
    // Children are compared too, because a new scope on the parent would leave them behind. If 'a'
    // and its child 'b' are both 'assistant', turning 'a' into 'user' fails here.
    if (folder.id && stored.some(child => child.folderParentId === folder.id && scopeOfFolder(child) !== scope))
      throw new Error('A folder and its children must belong to the same Persona Studio.')
    // A parent of the other studio is filtered out beforehand, so it is refused like one that does
    // not exist.
    assertParent(folder, stored.filter(other => scopeOfFolder(other) === scope), 'Choose a parent folder in the same Persona Studio.')
  })
}

export function savePersonaFolder(folder: NewPersonaFolder): Promise<Result<PersonaFolderRow>> {
  return Result.from(async () => {
    const values = folderInsert.parse(folder) as NewPersonaFolder
    await Result.orThrow(validatePersonaFolderParent(values))
    const [row] = await getWorkspaceDb().insert(folders).values(values).returning()
    if (!row)
      throw new Error('Failed to save folder')
    return row
  })
}

export function updatePersonaFolder(id: string, changes: Partial<NewPersonaFolder>): Promise<Result<PersonaFolderRow>> {
  return Result.from(async () => {
    const values = folderUpdate.parse(changes) as Partial<NewPersonaFolder>
    // A mere rename skips the check. `in` asks whether the key is there, so moving to the top with
    // a null parent is checked as well.
    if ('folderParentId' in values || 'extras' in values) {
      const stored = (await fetchPersonaFolder(id)).unwrap()
      if (!stored) {
        throw new Error('Folder not found.')
      }
      // The stored row fills in what the changes leave out: a new parent alone is still judged
      // with the stored scope.
      await Result.orThrow(validatePersonaFolderParent({ ...stored, ...values, id }))
    }
    const [row] = await getWorkspaceDb().update(folders).set(values).where(eq(folders.id, id)).returning()
    if (!row)
      throw new Error('Failed to update folder')
    return row
  })
}

/** With the personas in it. Its subfolders move to the top. */
export function deletePersonaFolder(id: string): Promise<Result<void>> {
  return Result.from(async () => {
    const db = getWorkspaceDb()
    // The batch applies all three statements or none. Only the rows of the first one, the deleted
    // personas, are passed on to `deleting`.
    await deleting('persona', db.batch([
      db.delete(personas).where(eq(personas.folderId, id)).returning({ id: personas.id }),
      db.update(folders).set({ folderParentId: null }).where(eq(folders.folderParentId, id)),
      db.delete(folders).where(eq(folders.id, id)),
    ]).then(([deleted]) => deleted))
  })
}
