import { formatDate } from '#ui/core/i18n/languageFormats.ts'
import { parseDatabaseTimestamp } from '#ui/data/timestamps.ts'

/** When a conversation was last active, or a note written: today the time, else the day, in other years with the year. */
export function formatLastActivity(timestamp: string | null | undefined): string {
  // Notes keep a zone with their times, the database keeps none.
  const date = timestamp?.endsWith('Z') ? new Date(timestamp) : parseDatabaseTimestamp(timestamp ?? '')
  const now = new Date()
  if (Number.isNaN(date.getTime()))
    return timestamp ?? ''
  if (date.toDateString() === now.toDateString())
    return formatDate(date, { hour: '2-digit', minute: '2-digit' })
  return formatDate(date, { month: 'short', day: 'numeric', year: date.getFullYear() === now.getFullYear() ? undefined : 'numeric' })
}
