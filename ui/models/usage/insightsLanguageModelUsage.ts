/*
 * Writes one row for each model call and reads the rows back as daily totals for charts. A record
 * is checked against the table's schema before it is inserted, and the outcome is handed over as a
 * Result. The three readers share their building blocks: within gives the limits of the period,
 * day groups by local date, and withDate turns the day's text into a Date. Unlike saving, the
 * readers let a database error reject their promise.
 */
import type { SQL } from 'drizzle-orm'
import type { InsightsLanguageModelUsageRow } from '#ui/data/schema/schema.ts'
import { and, asc, avg, count, eq, gte, inArray, lte, sql, sum } from 'drizzle-orm'
import { createInsertSchema } from 'drizzle-zod'
import { logError, logInfo } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaInsightsLanguageModelUsage as usage } from '#ui/data/schema/schema.ts'
import { databaseDayToDate } from '#ui/data/timestamps.ts'

export type ModelUsageInput = typeof usage.$inferInsert

/** Times in the database's text form, both ends included. */
export interface UsagePeriod { startDate?: string, endDate?: string }

/**
 * Built from the table, so a change of its columns changes this check and ModelUsageInput
 * together.
 */
const usageInsert = createInsertSchema(usage)

export async function saveNewInsightsLanguageModelUsage(record: ModelUsageInput): Promise<Result<InsightsLanguageModelUsageRow>> {
  logInfo('saveNewInsightsLanguageModelUsage...')
  // Types are gone at run time, so a text such as 'many' for promptTokens is caught here, before
  // the database is touched.
  const checked = usageInsert.safeParse(record)
  if (!checked.success) {
    logError('Failed to validate model usage', checked.error)
    return Result.err(checked.error)
  }
  return Result.from(async () => {
    // The checked data is inserted, not the record as it came. returning() gives a list, here of
    // the one new row.
    const [row] = await getWorkspaceDb().insert(usage).values(checked.data).returning()
    if (row)
      return row
    logError('Failed to insert new model usage')
    throw new Error('Failed to insert model usage')
  })
}

/** The day in the user's own time zone, in which periods are chosen, too. */
const day = sql<string>`date(${usage.createdAt}, 'localtime')`

/**
 * Limits are compared as text with createdAt as stored, without the shift to local time that day
 * makes, so they must have the same form and zone. '2026-01-03' alone sorts before '2026-01-03
 * 12:00:00' and as an end would leave that call out. A missing or empty limit gives undefined,
 * which and() skips.
 */
function within({ startDate, endDate }: UsagePeriod): (SQL | undefined)[] {
  return [
    startDate ? gte(usage.createdAt, startDate) : undefined,
    endDate ? lte(usage.createdAt, endDate) : undefined,
  ]
}

const withDate = <T extends { date: string }>(rows: T[]) => rows.map(({ date, ...totals }) => ({ date: databaseDayToDate(date), ...totals }))

/** One record a day that has any. */
export async function fetchUsageByDay({ providerIds, ...period }: UsagePeriod & { providerIds?: string[] }) {
  // An empty providerIds counts like a missing one: no filter, so calls of every provider are
  // summed.
  return withDate(await getWorkspaceDb()
    .select({
      date: day,
      totalCount: count(),
      totalPromptTokens: sum(usage.promptTokens).mapWith(Number),
      totalCompletionTokens: sum(usage.completionTokens).mapWith(Number),
      totalTokens: sum(usage.totalTokens).mapWith(Number),
      totalCost: sum(usage.totalCostInUSD).mapWith(Number),
    })
    .from(usage)
    .where(and(providerIds?.length ? inArray(usage.providerId, providerIds) : undefined, ...within(period)))
    .groupBy(day)
    .orderBy(asc(day)))
}

export async function fetchTokensByDayAndModel({ providerId, ...period }: UsagePeriod & { providerId: string }) {
  // One row for each pair of day and model. Only days are ordered; models within a day come in no
  // promised order.
  return withDate(await getWorkspaceDb()
    .select({ date: day, modelId: usage.modelId, totalTokens: sum(usage.totalTokens).mapWith(Number) })
    .from(usage)
    .where(and(eq(usage.providerId, providerId), ...within(period)))
    .groupBy(day, usage.modelId)
    .orderBy(asc(day)))
}

/** Every call weighs the same, whatever its length. Where a server has counted no tokens, the speed is stored as 0 and not known. */
export async function fetchSpeedByDay({ providerId, modelId, ...period }: UsagePeriod & { providerId: string, modelId: string }) {
  // nullif turns a speed of 0 into null, which avg passes over: 10 and 0 give 10, not 5. A day
  // with nothing but zeros has the speed null.
  return withDate(
    await getWorkspaceDb()
      .select({
        date: day,
        avgTokensPerSec: sql<number | null>`avg(nullif(${usage.tokensPerSec}, 0))`,
        avgTimeToFirstResponseSec: avg(usage.timeToFirstResponseInSec).mapWith(Number),
      })
      .from(usage)
      .where(and(eq(usage.providerId, providerId), eq(usage.modelId, modelId), ...within(period)))
      .groupBy(day)
      .orderBy(asc(day)),
  )
}
