/** "2026-01-31 12:00:00" in UTC, the form in which the database compares times. */
export const toDatabaseTimestamp = (date: Date): string => date.toISOString().slice(0, 19).replace('T', ' ')

/** The same with milliseconds, where the order within a second matters. */
export const toPreciseDatabaseTimestamp = (date: Date): string => date.toISOString().slice(0, 23).replace('T', ' ')

/** Of either form above. */
export const parseDatabaseTimestamp = (timestamp: string): Date => new Date(`${timestamp.replace(' ', 'T')}Z`)

/** Midnight of a stored day in local time, so that a chart names the same day. */
export function databaseDayToDate(day: string): Date {
  const [year = 1970, month = 1, date = 1] = day.split('-').map(Number)
  return new Date(year, month - 1, date)
}
