/*
 * Keeps user personas together with their versions. What counts is the content of the version in
 * force: the active one, or the newest if none is active. A persona's row holds content of its
 * own, but listings lay the version in force over it. Writes that concern both tables go to the
 * database in one batch. Errors thrown inside Result.from, such as for a blank name or a missing
 * row, reach the caller as a failed Result.
 */
import type { UserPersonaMemory } from '../schema/personaRecords.ts'
import type { UserPersonaRow, UserPersonaVersionRow } from '../schema/schema.ts'
import { asc, eq, getTableColumns, inArray, sql } from 'drizzle-orm'
import { createInsertSchema } from 'drizzle-zod'
import { generateId } from '#ui/core/generateId.ts'
import { Result } from '#ui/core/result.ts'
import { compareNames } from '#ui/core/texts/compareNames.ts'
import { adoptWithoutFolder } from '../adoptWithoutFolder.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { deleting } from '../deleting.ts'
import { schemaPersonaFolders as folders, schemaUserPersonas as personas, schemaUserPersonaVersions as versions } from '../schema/schema.ts'
import { createVersionRepository, setActiveVersionForOwner } from '../versions/versionRepository.ts'
import { ensurePersonaOrphanageFolder } from './personaFolders.ts'

/** What each version keeps of a user persona. */
export type UserPersonaContent = Pick<UserPersonaRow, 'name' | 'description' | 'avatarImageDataUrl' | 'avatarIconName' | 'memories'>

/**
 * The name is trimmed before its length is checked, so ' Two ' is stored as 'Two' and a name of
 * blanks fails. Fields other than the picked ones, such as an id, are dropped by the parse.
 */
const contentSchema = createInsertSchema(versions, { name: name => name.trim().min(1) }).pick({
  name: true,
  description: true,
  avatarImageDataUrl: true,
  avatarIconName: true,
  memories: true,
})
const contentOf = (source: UserPersonaContent) => contentSchema.parse(source) as UserPersonaContent

const repository = createVersionRepository({
  table: versions,
  idColumn: versions.id,
  ownerIdColumn: versions.userPersonaId,
  versionNumberColumn: versions.versionNumber,
})
const now = sql`CURRENT_TIMESTAMP`

/** Of the user persona in the row around it: the active version, else the newest. */
const versionInForce = sql<
  string
>`(SELECT v.id FROM userPersonaVersions v WHERE v.userPersonaId = userPersonas.id ORDER BY v.id = userPersonas.activeVersionId DESC, v.versionNumber DESC LIMIT 1)`

/**
 * A folder without extras or without this key gives NULL here, which does not count as a match.
 */
const inUserStudio = sql`json_extract(${folders.extras}, '$.personaStudioScope') = 'user'`

/** By name, each as its version in force has it. */
export function listUserPersonas(): Promise<Result<UserPersonaRow[]>> {
  return Result.from(async () => {
    // Comes before the query, so that the rows read below already have their new folder.
    await adoptWithoutFolder({
      items: personas,
      folders,
      where: inUserStudio,
      ensureMisc: async () => (await ensurePersonaOrphanageFolder('user')).unwrap().id,
    })
    const { name, description, avatarImageDataUrl, avatarIconName, memories } = getTableColumns(versions)
    // The subquery yields one id at most, so the join never doubles a persona. Its comparison with
    // activeVersionId is 1 for the active version and 0 for the others, hence DESC puts that one
    // first. With a null activeVersionId the version number decides alone.
    const rows = await getWorkspaceDb()
      .select({ persona: personas, version: { name, description, avatarImageDataUrl, avatarIconName, memories } })
      .from(personas)
      .leftJoin(versions, eq(versions.id, versionInForce))
      .orderBy(asc(personas.id))
    // The version's fields replace the persona's own, nulls included. A persona without versions
    // keeps its own fields. The sort is stable, so names that compare as equal stay in the order
    // of their ids.
    return rows.map(({ persona, version }) => ({ ...persona, ...version })).sort(compareNames)
  })
}

/** Also stores its first version, which is the active one. */
export function addUserPersona({ folderId, ...source }: UserPersonaContent & { folderId?: string | null }): Promise<Result<UserPersonaRow>> {
  return Result.from(async () => {
    const content = contentOf(source)
    // Made beforehand because the two rows name each other: the persona its active version, the
    // version its persona.
    const [id, versionId] = [generateId(), generateId()]
    const db = getWorkspaceDb()
    const [[row]] = await db.batch([
      db.insert(personas).values({ ...content, id, folderId, activeVersionId: versionId }).returning(),
      db.insert(versions).values({ ...content, id: versionId, userPersonaId: id, versionNumber: 1 }),
    ])
    return row!
  })
}

/** Also deletes their versions. */
export function deleteUserPersonaRecords(ids: string[]): Promise<Result<UserPersonaRow[]>> {
  return Result.from(() => deleting('userPersona', getWorkspaceDb().delete(personas).where(inArray(personas.id, ids)).returning()))
}

/**
 * A folder that does not exist or lies outside the user studio does not last: the next listing
 * moves such personas to the orphanage folder.
 */
export function moveUserPersonaRecords(ids: string[], folderId: string): Promise<Result<UserPersonaRow[]>> {
  return Result.from(() => getWorkspaceDb().update(personas).set({ folderId }).where(inArray(personas.id, ids)).returning())
}

/** Adds to what is remembered now, whatever was written there meanwhile. */
export function addUserPersonaMemory(id: string, memory: UserPersonaMemory): Promise<Result<void>> {
  return Result.from(async () => {
    const db = getWorkspaceDb()
    // '$[#]' is the place after the last element, so [a] becomes [a, b], and null counts as an
    // empty list. Appending inside SQL keeps both memories when two chats add at once, where
    // reading, changing and writing back could lose one. json() makes the memory an object in the
    // list instead of a string. The bare column name suits both tables.
    const change = { memories: sql`json_insert(coalesce(memories, '[]'), '$[#]', json(${JSON.stringify(memory)}))`, updatedAt: now }
    const [changed] = await db.batch([
      db.update(personas).set(change).where(eq(personas.id, id)).returning({ id: personas.id }),
      db.update(versions).set(change).where(inArray(versions.id, db.select({ id: versionInForce }).from(personas).where(eq(personas.id, id)))),
    ])
    if (!changed.length)
      throw new Error('User persona no longer exists.')
  })
}

/** The newest one first. */
export function listUserPersonaVersions(userPersonaId: string): Promise<Result<UserPersonaVersionRow[]>> {
  return Result.from(() => repository.fetchByOwnerId(userPersonaId))
}

/** Gives the version the next number. The active version stays as it is. */
export function addUserPersonaVersion(userPersonaId: string, content: UserPersonaContent): Promise<Result<UserPersonaVersionRow>> {
  return Result.from(async () => {
    const row = await repository.insertNext(userPersonaId, { ...contentOf(content), userPersonaId })
    if (!row)
      throw new Error('Failed to create user persona version')
    return row
  })
}

/**
 * The persona's row changes along only if this version is in force, which includes the newest one
 * where none is active.
 */
export function updateUserPersonaVersion(id: string, source: UserPersonaContent): Promise<Result<UserPersonaVersionRow>> {
  return Result.from(async () => {
    const change = { ...contentOf(source), updatedAt: now }
    const db = getWorkspaceDb()
    const [[row]] = await db.batch([
      db.update(versions).set(change).where(eq(versions.id, id)).returning(),
      // The persona's own row repeats its active version.
      db.update(personas).set(change).where(eq(versionInForce, id)),
    ])
    if (!row)
      throw new Error('Failed to update user persona version')
    return row
  })
}

/** Without a version, the newest one is used again. */
export function setActiveUserPersonaVersion(userPersonaId: string, versionId: string | null): Promise<Result<true>> {
  return setActiveVersionForOwner({
    ownerId: userPersonaId,
    versionId,
    fetchVersionById: repository.fetchById,
    getVersionOwnerId: version => version.userPersonaId,
    // No content has to be copied, since listings read it through the id stored here. A null id
    // matches no version, so the newest comes into force.
    updateOwnerActiveVersion: (id, activeVersionId) =>
      getWorkspaceDb().update(personas).set({ activeVersionId }).where(eq(personas.id, id)).returning({ id: personas.id }).execute(),
    notFoundMessage: 'User persona version not found',
    ownerMismatchMessage: 'Version does not belong to this user persona',
    updateFailedMessage: 'Failed to set active user persona version',
  })
}

/** When the active version is deleted, the newest of the others is used. */
export function deleteUserPersonaVersion(id: string): Promise<Result<UserPersonaVersionRow>> {
  return Result.from(async () => {
    const db = getWorkspaceDb()
    // The version itself is left out because it still exists when this runs. With versions 1, 2
    // and 3 and 2 active, deleting 2 gives 3. Without another version the result is NULL, and the
    // persona is then listed with the content of its own row.
    const next = sql`(SELECT v.id FROM userPersonaVersions v WHERE v.userPersonaId = userPersonas.id AND v.id <> ${id} ORDER BY v.versionNumber DESC LIMIT 1)`
    const [, [deleted]] = await db.batch([
      db.update(personas).set({ activeVersionId: next }).where(eq(personas.activeVersionId, id)),
      db.delete(versions).where(eq(versions.id, id)).returning(),
    ])
    if (!deleted)
      throw new Error('User persona version not found')
    return deleted
  })
}
