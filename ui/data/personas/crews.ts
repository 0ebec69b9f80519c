/*
 * Stores crews and their members, whose turns follow `stackRank`. Each exported function returns a
 * Result, so a failed query reaches the caller as an error value. Reading first gives a folder to
 * crews that lack one, and creating falls back on the same orphanage folder. Writes that belong
 * together, such as a crew with its members or a whole new order, go into one batch.
 */
import type { CrewPersonaRow, CrewRow } from '../schema/schema.ts'
import { asc, eq, inArray, sql } from 'drizzle-orm'
import { generateId } from '#ui/core/generateId.ts'
import { Result } from '#ui/core/result.ts'
import { compareNames } from '#ui/core/texts/compareNames.ts'
import { adoptWithoutFolder } from '../adoptWithoutFolder.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { deleting } from '../deleting.ts'
import { schemaCrews as crews, schemaCrewFolders as folders, schemaCrewPersonas as members } from '../schema/schema.ts'
import { ensureCrewOrphanageFolder } from './crewFolders.ts'

/** A crew with its members in the order of their turns. */
export interface CrewRecord extends CrewRow { personas: CrewPersonaRow[] }

/**
 * `updatedAt` is not among them because the functions here set it themselves.
 */
export type CrewChanges = Partial<Pick<CrewRow, 'name' | 'description' | 'colorIcon' | 'responseMode' | 'executionMode' | 'contextMode' | 'folderId'>>

const now = () => new Date().toISOString()

/** By name. */
export function fetchCrews(): Promise<Result<CrewRecord[]>> {
  return Result.from(async () => {
    // Must come before the query, so that the rows read already carry their folder.
    await adoptWithoutFolder({ items: crews, folders, ensureMisc: ensureCrewOrphanageFolder })
    const rows = await getWorkspaceDb().query.schemaCrews.findMany({
      orderBy: asc(crews.id),
      with: { personas: { orderBy: [asc(members.stackRank), asc(members.createdAt)] } },
    })
    // The sort is stable, so crews whose names compare equal stay in the order of their ids.
    return rows.sort(compareNames)
  })
}

/** Stores the crew with its members, or not at all. */
export function createCrew({ personaIds = [], ...crew }: CrewChanges & { name: string, personaIds?: string[] }): Promise<Result<CrewRow>> {
  return Result.from(async () => {
    // Made here and not by the database, because the members in the same batch need it as their
    // `crewId`.
    const id = generateId()
    const db = getWorkspaceDb()
    // The folder in which a crew was begun may be gone by now.
    const known = crew.folderId ? await db.select({ id: folders.id }).from(folders).where(eq(folders.id, crew.folderId)) : []
    // `known` is empty both when no folder was given and when the given one is gone.
    const folderId = known[0]?.id ?? await ensureCrewOrphanageFolder()
    // `folderId` stands behind the spread so that the checked folder wins over the given one.
    // `contextMode` stands before it, as a mere default.
    const insert = db.insert(crews).values({ contextMode: 'contextual', ...crew, folderId, id }).returning()
    const joining = personaIds.map((personaId, stackRank) => ({ crewId: id, personaId, stackRank }))
    // Drizzle refuses an insert without values, so a crew without members is inserted alone. In
    // the batch the crew goes first, since the members refer to it.
    const [row] = joining.length > 0 ? (await db.batch([insert, db.insert(members).values(joining)]))[0] : await insert
    if (!row)
      throw new Error('Failed to create crew')
    return row
  })
}

export function updateCrew(id: string, changes: CrewChanges): Promise<Result<CrewRow>> {
  return Result.from(async () => {
    const [row] = await getWorkspaceDb().update(crews).set({ ...changes, updatedAt: now() }).where(eq(crews.id, id)).returning()
    if (!row)
      throw new Error('Failed to update crew')
    return row
  })
}

export function moveCrews(ids: string[], folderId: string): Promise<Result<CrewRow[]>> {
  // Ids that match no crew are passed over; the result holds just the crews that were moved.
  return Result.from(() => getWorkspaceDb().update(crews).set({ folderId, updatedAt: now() }).where(inArray(crews.id, ids)).returning())
}

/** The personas themselves stay. */
export function deleteCrews(ids: string[]): Promise<Result<CrewRow[]>> {
  return Result.from(() => deleting('crew', getWorkspaceDb().delete(crews).where(inArray(crews.id, ids)).returning()))
}

/** Adds the persona behind the other members. */
export function addPersonaToCrew(crewId: string, personaId: string): Promise<Result<CrewPersonaRow>> {
  return Result.from(async () => {
    // The database works out the rank within the insert, so no earlier read can be out of date. An
    // empty crew gives -1 + 1 = 0, and ranks 0 and 2 give 3.
    const stackRank = sql<number>`(SELECT coalesce(max(stackRank), -1) + 1 FROM ${members} WHERE crewId = ${crewId})`
    const [row] = await getWorkspaceDb().insert(members).values({ crewId, personaId, stackRank }).returning()
    if (!row)
      throw new Error('Failed to add persona to crew')
    return row
  })
}

/** By the id of its place in the crew. */
export function removePersonaFromCrew(memberId: string): Promise<Result<void>> {
  return Result.from(async () => {
    // The returned ids show whether there was such a member; a delete that hits nothing is an
    // error.
    if (!(await getWorkspaceDb().delete(members).where(eq(members.id, memberId)).returning({ id: members.id })).length)
      throw new Error('Failed to remove persona from crew')
  })
}

/** Sets the turns in the order of the ids. */
export function orderCrewMembers(memberIds: string[]): Promise<Result<void>> {
  return Result.from(async () => {
    const db = getWorkspaceDb()
    // The position in the list becomes the rank, counted from 0. Members that are not listed keep
    // the rank they had.
    const [first, ...rest] = memberIds.map((id, stackRank) => db.update(members).set({ stackRank }).where(eq(members.id, id)))
    // A batch needs at least one statement, so an empty list does nothing and succeeds.
    if (first)
      await db.batch([first, ...rest])
  })
}

/** Whether these members answer when nobody is mentioned. */
export function setMembersRespond(memberIds: string[], shouldRespond: boolean): Promise<Result<void>> {
  return Result.from(async () => {
    const written = await getWorkspaceDb().update(members).set({ shouldRespond }).where(inArray(members.id, memberIds)).returning({ id: members.id })
    // Each row is returned once, so the ids must be distinct: one given twice would look like a
    // missing member.
    if (written.length < memberIds.length)
      throw new Error('Failed to update one or more crew personas')
  })
}
