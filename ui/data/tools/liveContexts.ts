/*
 * Reads and writes live contexts, and the results they gave, in the open workspace. Inserts and
 * updates of whole values pass through `checked` before the database is asked, so bad input comes
 * back as a failed `Result` with nothing written. Lists that are empty skip the query where
 * Drizzle would refuse them. Results are saved, selected and deleted by their own ids, apart from
 * the contexts.
 */
import type { LiveContextResultRow, LiveContextRow } from '../schema/schema.ts'
import { eq, inArray } from 'drizzle-orm'
import { createInsertSchema, createUpdateSchema } from 'drizzle-zod'
import { z } from 'zod'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { deleting } from '../deleting.ts'
import { schemaLiveContexts as liveContexts, schemaLiveContextResults as results } from '../schema/schema.ts'

export type NewLiveContext = typeof liveContexts.$inferInsert
export type NewLiveContextResult = typeof results.$inferInsert

/**
 * Further keys pass. `url` has to be a string but is not checked to be a valid address; the other
 * three may be missing or null.
 */
const payload = z.looseObject({
  url: z.string(),
  headers: z.record(z.string(), z.string()).nullish(),
  body: z.string().nullish(),
  processingFunction: z.string().nullish(),
})
const liveContextInsert = createInsertSchema(liveContexts, { payload })
/**
 * An update may leave the payload out, but one that is given must be complete: { payload: {
 * headers: {} } } fails for want of a `url`, as the column is replaced as a whole.
 */
const liveContextUpdate = createUpdateSchema(liveContexts, { payload: payload.optional() })
const resultInsert = createInsertSchema(results)

/**
 * Only checks: the parsed output is dropped, and callers store the value they passed in. The error
 * is logged and thrown again for `Result.from` to catch.
 */
function checked<T>(schema: z.ZodType<T>, value: unknown, name: string): void {
  const { error } = schema.safeParse(value)
  if (error) {
    logError('Failed to validate %s', name, error)
    throw error
  }
}

export function fetchLiveContexts(): Promise<Result<LiveContextRow[]>> {
  // The id settles the order of contexts created at the same time, so the list does not shuffle
  // between reads.
  return Result.from(() => getWorkspaceDb().select().from(liveContexts).orderBy(liveContexts.createdAt, liveContexts.id))
}

/** In the order of the ids; unknown ones are left out. */
export function findLiveContextsByIds(ids: readonly string[]): Promise<Result<LiveContextRow[]>> {
  return Result.from(async () => {
    const rows = ids.length ? await getWorkspaceDb().select().from(liveContexts).where(inArray(liveContexts.id, [...ids])) : []
    // Repeated ids count once, at their first place: for ['b', 'x', 'a', 'b'] with 'x' unknown,
    // the rows are b and a.
    return [...new Set(ids)].flatMap(id => rows.find(row => row.id === id) ?? [])
  })
}

/** All or none are stored. */
export function insertLiveContexts(rows: NewLiveContext[]): Promise<Result<LiveContextRow[]>> {
  return Result.from(async () => {
    checked(liveContextInsert.array(), rows, 'liveContext')
    return rows.length ? getWorkspaceDb().insert(liveContexts).values(rows).returning() : []
  })
}

export function repoUpdateLiveContext(id: string, changes: Partial<NewLiveContext>): Promise<Result<LiveContextRow>> {
  return Result.from(async () => {
    checked(liveContextUpdate, changes, 'liveContext')
    const [row] = await getWorkspaceDb().update(liveContexts).set(changes).where(eq(liveContexts.id, id)).returning()
    // An update that matches no row is no error to the database, so an unknown id has to be caught
    // here.
    if (!row)
      throw new Error('Failed to update liveContext')
    return row
  })
}

export function deleteLiveContexts(ids: string[]): Promise<Result<LiveContextRow[]>> {
  return Result.from(() => deleting('liveContext', getWorkspaceDb().delete(liveContexts).where(inArray(liveContexts.id, ids)).returning()))
}

/** Only selected results are given to models. */
export function saveLiveContextResults(rows: NewLiveContextResult[]): Promise<Result<LiveContextResultRow[]>> {
  return Result.from(async () => {
    checked(resultInsert.array(), rows, 'LiveContextResults')
    return rows.length ? getWorkspaceDb().insert(results).values(rows).returning() : []
  })
}

/** For replies that no conversation keeps; those of messages go with them. */
export function deleteLiveContextResults(ids: readonly string[]): Promise<Result<void>> {
  return Result.from(async () => {
    // An empty list succeeds without a query.
    if (ids.length)
      await getWorkspaceDb().delete(results).where(inArray(results.id, [...ids]))
  })
}

/**
 * Flips the stored `isSelected`, so a second call restores the first state. The row returned is
 * the one after the change.
 */
export function toggleLiveContextResultsSelection(id: string): Promise<Result<LiveContextResultRow>> {
  return Result.from(async () => {
    const [current] = await getWorkspaceDb().select().from(results).where(eq(results.id, id))
    if (!current)
      throw new Error(`Failed to find LiveContextResults by id: ${id}`)
    const [row] = await getWorkspaceDb().update(results).set({ isSelected: !current.isSelected }).where(eq(results.id, id)).returning()
    if (!row)
      throw new Error(`Failed to update LiveContextResults by id: ${id}`)
    return row
  })
}
