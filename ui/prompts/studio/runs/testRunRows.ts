/*
 * Reads and writes the saved test runs and their comparisons in the workspace database. Each
 * function wraps its query in a `Result`, so callers check for success instead of catching. Runs
 * are read together with their version, whereas inserts and updates return the bare row.
 */
import type { PromptComparisonRow, PromptTestRunRow, PromptVersionRow } from '#ui/data/schema/schema.ts'
import { desc, eq, getTableColumns, inArray, sql } from 'drizzle-orm'
import { createInsertSchema } from 'drizzle-zod'
import { logError, logInfo } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaPromptsComparisons as comparisons, schemaPromptsTestRuns as testRuns, schemaPromptsVersions as versions } from '#ui/data/schema/schema.ts'

/** A saved run with the version that it tried; without one when that was deleted. */
export interface PromptTestRun extends PromptTestRunRow { version?: PromptVersionRow | null }

/**
 * Notes are not part of a new run; they are set later through updatePromptTestRun.
 */
export type NewPromptTestRun = Omit<typeof testRuns.$inferInsert, 'id' | 'notes' | 'createdAt'>
/**
 * The part of a comparison that a judgement supplies, as built by verdictsOf.
 */
export type NewComparison = Pick<PromptComparisonRow, 'promptId' | 'firstRunId' | 'secondRunId' | 'outcome' | 'isBlind'>

/**
 * Derived from the table, so the check follows the schema when columns change.
 */
const testRunInsert = createInsertSchema(testRuns)

export function createPromptTestRun(run: NewPromptTestRun): Promise<Result<PromptTestRunRow>> {
  return Result.from(async () => {
    logInfo('createPromptTestRun...')
    // Serves only as a check: what gets inserted is `run` itself, not the parsed copy.
    const checked = testRunInsert.safeParse(run)
    if (!checked.success) {
      logError('Failed to validate test run', checked.error)
      throw checked.error
    }
    try {
      // `returning` gives a list even for a single row, hence the destructuring and the test for
      // an empty one.
      const [row] = await getWorkspaceDb().insert(testRuns).values(run).returning()
      if (!row)
        throw new Error('Failed to create test run')
      return row
    }
    catch (error) {
      logError('Error creating test run', error)
      // Thrown again after logging, because swallowing it here would make the failure look like a
      // success without a row.
      throw error
    }
  })
}

/** The newest one first. */
export function fetchPromptTestRuns(promptId: string): Promise<Result<PromptTestRun[]>> {
  // The left join matters: an inner join would lose the runs whose version has been deleted.
  return Result.from(() => getWorkspaceDb()
    .select({ ...getTableColumns(testRuns), version: getTableColumns(versions) })
    .from(testRuns)
    .leftJoin(versions, eq(versions.id, testRuns.versionId))
    .where(eq(testRuns.promptId, promptId))
    // Several runs are saved in one second.
    .orderBy(desc(testRuns.createdAt), desc(sql`${testRuns}.rowid`))
    .execute())
}

export function updatePromptTestRun(id: string, changes: Pick<PromptTestRunRow, 'notes'>): Promise<Result<PromptTestRunRow>> {
  return Result.from(async () => {
    // An id that matches no row is no error to the database; it just returns an empty list. The
    // throw turns that into a failure the caller can see.
    const [row] = await getWorkspaceDb().update(testRuns).set(changes).where(eq(testRuns.id, id)).returning()
    if (!row)
      throw new Error('Failed to update test run')
    return row
  })
}

/** Also deletes the comparisons in which the runs took part. */
export function deletePromptTestRuns(ids: string[]): Promise<Result<{ id: string }[]>> {
  // Returns the ids that were really deleted; an id without a row is simply absent from them.
  return Result.from(() => getWorkspaceDb().delete(testRuns).where(inArray(testRuns.id, ids)).returning({ id: testRuns.id }).execute())
}

export function savePromptComparisons(rows: NewComparison[]): Promise<Result<PromptComparisonRow[]>> {
  // All rows go in with one statement, so the pairs of one judgement are saved together or not at
  // all. `rows` must not be empty, as drizzle refuses an insert without values.
  return Result.from(() => getWorkspaceDb().insert(comparisons).values(rows).returning().execute())
}

export function fetchPromptComparisons(promptId: string): Promise<Result<PromptComparisonRow[]>> {
  // No order is asked for, so callers should not rely on one.
  return Result.from(() => getWorkspaceDb().select().from(comparisons).where(eq(comparisons.promptId, promptId)).execute())
}
