import { createGlobalState, useNow } from '@vueuse/core'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatAge } from '#ui/core/i18n/languageFormats.ts'

const DAY_MS = 86_400_000

/** One clock renews all ages on the page. */
const useClock = createGlobalState(() => useNow({ interval: 60_000 }))

const midnightOf = (date: Date) => new Date(date).setHours(0, 0, 0, 0)

/** "3 minutes ago", "yesterday", "2 weeks ago" in the program's language; a date to come reads "just now". */
export function formatRelativeTime(date: Date): string {
  const now = useClock().value
  const seconds = Math.floor((now.getTime() - date.getTime()) / 1000)
  const minutes = Math.floor(seconds / 60)
  const hours = Math.floor(minutes / 60)
  // A day on which summer time begins or ends has 23 or 25 hours.
  const days = Math.round((midnightOf(now) - midnightOf(date)) / DAY_MS)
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
