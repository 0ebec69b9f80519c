import type { UsagePeriod } from '#ui/models/usage/insightsLanguageModelUsage.ts'
import { toDatabaseTimestamp } from '#ui/data/timestamps.ts'

/** Both ends included. Without either it is all time. */
export interface DateRange { start?: Date, end?: Date }

/** From the start of a day until now; days and months below their first run over into those before. */
function since(year: number, month: number, day: number): DateRange {
  return { start: new Date(year, month, day), end: new Date() }
}

function today() {
  const now = new Date()
  return [now.getFullYear(), now.getMonth(), now.getDate()] as const
}

function getLastNDaysDateRange(days: number): DateRange {
  const [year, month, day] = today()
  return since(year, month, day - days)
}

export function getLastNMonthsDateRange(months: number): DateRange {
  const [year, month, day] = today()
  return since(year, month - months, day)
}

const getTodayDateRange = (): DateRange => getLastNDaysDateRange(0)
const getLastNYearsDateRange = (years: number): DateRange => getLastNMonthsDateRange(12 * years)

function getMonthToDateRange(): DateRange {
  const [year, month] = today()
  return since(year, month, 1)
}

function getYearToDateRange(): DateRange {
  const [year] = today()
  return since(year, 0, 1)
}

/** By the keys of their names. */
export const DATE_PRESETS: Record<string, () => DateRange> = {
  today: getTodayDateRange,
  last7Days: () => getLastNDaysDateRange(7),
  last14Days: () => getLastNDaysDateRange(14),
  last30Days: () => getLastNDaysDateRange(30),
  last3Months: () => getLastNMonthsDateRange(3),
  last6Months: () => getLastNMonthsDateRange(6),
  last12Months: () => getLastNYearsDateRange(1),
  monthToDate: getMonthToDateRange,
  yearToDate: getYearToDateRange,
  allTime: () => ({}),
}

/** "All time" gets the first and last day of the data. */
export function spanOf(range: DateRange, days: { date: Date }[]): DateRange {
  return range.start || range.end ? range : { start: days[0]?.date, end: days.at(-1)?.date }
}

export function toUsagePeriod({ start, end }: DateRange): UsagePeriod {
  return { startDate: start && toDatabaseTimestamp(start), endDate: end && toDatabaseTimestamp(end) }
}
