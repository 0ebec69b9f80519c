/*
 * Reads and writes the rows of the workspace list through drizzle. Lookups by id and by slug share
 * one helper and answer undefined when no row matches, while inserts, updates and deletions return
 * the rows they touched.
 */
import type { WorkspaceRow } from '../schema/schema.ts'
import { eq, or, sql } from 'drizzle-orm'
import { getMasterWorkspaceDb, openMasterDatabase } from '../database/workspaceDb.ts'
import { schemaWorkspaces } from '../schema/schema.ts'

/** The list of workspaces lies in the device-wide database, whichever workspace is open. */

export type NewWorkspaceRow = typeof schemaWorkspaces.$inferInsert

/**
 * Sorting by SQLite's rowid gives the list a stable order that doesn't depend on names or slugs.
 */
export async function fetchAllWorkspaces(): Promise<WorkspaceRow[]> {
  // Must come before the handle is used; the other functions here take the handle without opening
  // anything.
  await openMasterDatabase()
  return getMasterWorkspaceDb().select().from(schemaWorkspaces).orderBy(sql`rowid`)
}

const findFirst = (where: ReturnType<typeof eq>) => getMasterWorkspaceDb().query.schemaWorkspaces.findFirst({ where })

export const fetchWorkspaceById = (id: string): Promise<WorkspaceRow | undefined> => findFirst(eq(schemaWorkspaces.id, id))
export const fetchWorkspaceBySlug = (slug: string): Promise<WorkspaceRow | undefined> => findFirst(eq(schemaWorkspaces.slug, slug))

export const insertWorkspaces = (rows: NewWorkspaceRow[]): Promise<WorkspaceRow[]> => getMasterWorkspaceDb().insert(schemaWorkspaces).values(rows).returning()

export function updateWorkspaceRow(id: string, values: Partial<NewWorkspaceRow>): Promise<WorkspaceRow[]> {
  return getMasterWorkspaceDb().update(schemaWorkspaces).set(values).where(eq(schemaWorkspaces.id, id)).returning()
}

export function deleteWorkspaceRow(id: string): Promise<WorkspaceRow[]> {
  return getMasterWorkspaceDb().delete(schemaWorkspaces).where(eq(schemaWorkspaces.id, id)).returning()
}

/** One statement, so that never two workspaces or none are active. */
export async function markWorkspaceActive(id: string): Promise<void> {
  // With A active and B as the id, A gets false and B gets true; rows that are already inactive
  // are not written.
  await getMasterWorkspaceDb().update(schemaWorkspaces).set({ isActive: sql`${schemaWorkspaces.id} = ${id}` }).where(
    or(eq(schemaWorkspaces.isActive, true), eq(schemaWorkspaces.id, id)),
  )
}
