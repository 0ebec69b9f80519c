import { t } from '#ui/core/i18n/i18n.ts'
import { formatAge } from '#ui/core/i18n/languageFormats.ts'

/** "3 minutes ago", "yesterday", "2 weeks ago" in the program's language; a date to come reads "just now". */
export function formatRelativeTime(date: Date): string {
  const seconds = Math.floor((Date.now() - date.getTime()) / 1000)
  const minutes = Math.floor(seconds / 60)
  const hours = Math.floor(minutes / 60)
  const days = Math.floor(hours / 24)
  if (seconds < 60)
    return t('kit.justNow')
  if (minutes < 60)
    return formatAge(minutes, 'minute')
  if (hours < 24)
    return formatAge(hours, 'hour')
  if (days < 7)
    return formatAge(days, 'day')
  if (days < 30)
    return formatAge(Math.floor(days / 7), 'week')
  if (days < 365)
    return formatAge(Math.floor(days / 30), 'month')
  return formatAge(Math.floor(days / 365), 'year')
}

const shortUnits = [['d', 86_400_000], ['h', 3_600_000], ['m', 60_000]] as const

/** "5m ago" or "in 2h"; nothing for a missing or unreadable date. */
export function formatShortRelativeTime(date: Date | string | number | null | undefined): string {
  const time = date == null ? Number.NaN : new Date(date).getTime()
  if (Number.isNaN(time))
    return ''
  const difference = time - Date.now()
  const size = Math.abs(difference)
  const [letter, length] = shortUnits.find(([, unit]) => size >= unit) ?? ['s', 1000]
  const count = Math.max(Math.round(size / length), letter === 's' ? 1 : 0)
  return difference >= 0 ? `in ${count}${letter}` : `${count}${letter} ago`
}
