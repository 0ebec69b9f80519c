import { formatDate, formatNumber } from '#ui/core/i18n/languageFormats.ts'

const TIMESTAMP = /^\d{4}-\d{2}-\d{2}[ T]\d{2}:\d{2}:\d{2}(?:\.\d+)?/
const two = (value: number): string => String(value).padStart(2, '0')

/** "Jan 5, 03:45 PM" */
export function formatShortDateTime(date: Date | string | number): string {
  return formatDate(date, { month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' })
}

/** The same instant in local time, as "YYYY-MM-DD HH:MM:SS"; any text that is not a bare UTC timestamp stays. */
export function convertUtcTimestampToLocal(timestamp: string): string {
  if (TIMESTAMP.exec(timestamp)?.[0] !== timestamp)
    return timestamp
  const date = new Date(`${timestamp.replace(' ', 'T')}Z`)
  if (Number.isNaN(date.getTime()))
    return timestamp
  return `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())} ${two(date.getHours())}:${two(date.getMinutes())}:${two(date.getSeconds())}`
}

/** A log line with its leading UTC timestamp in local time. */
export function formatLogTimestamp(line: string): string {
  const timestamp = TIMESTAMP.exec(line)?.[0]
  const rest = line.slice(timestamp?.length)
  return timestamp && (rest === '' || /^\s/.test(rest)) ? convertUtcTimestampToLocal(timestamp) + rest : line
}

function supportedLocale(locale: string | undefined): string | undefined {
  try {
    return Intl.DateTimeFormat.supportedLocalesOf(locale)[0]
  }
  catch {
    return undefined // For a malformed language tag, the system's language is used.
  }
}

/** The time of a message: with "yesterday" or the date when it is not of today. */
export function formatChatTimestamp({ date, locale, now }: { date: Date, locale?: string, now: Date }): string {
  const language = supportedLocale(locale)
  const time = { hour: 'numeric', minute: '2-digit' } as const
  const yesterday = new Date(now.getFullYear(), now.getMonth(), now.getDate() - 1)
  if (date.toDateString() === now.toDateString())
    return date.toLocaleTimeString(language, time)
  if (date.toDateString() === yesterday.toDateString()) {
    const word = new Intl.RelativeTimeFormat(language, { numeric: 'auto' }).format(-1, 'day')
    const [first = '', ...rest] = word
    return `${first.toLocaleUpperCase(language)}${rest.join('')}, ${date.toLocaleTimeString(language, time)}`
  }
  const year = date.getFullYear() === now.getFullYear() ? undefined : 'numeric'
  return date.toLocaleString(language, { day: 'numeric', month: 'short', year, ...time })
}

/** Everything about an instant: weekday, date, time to the second and time zone. */
export function formatLongDateTime({ date, locale }: { date: Date, locale?: string }): string {
  return date.toLocaleString(supportedLocale(locale), {
    weekday: 'long',
    month: 'long',
    day: 'numeric',
    year: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
    second: '2-digit',
    timeZoneName: 'long',
  })
}

/** "250ms", "2.5s"; nothing for what is no duration. */
export function formatDurationSeconds(seconds: number): string {
  if (!Number.isFinite(seconds) || seconds < 0)
    return ''
  const inUnit = (value: number, unit: string) =>
    formatNumber(value, { style: 'unit', unit, unitDisplay: 'narrow', useGrouping: false, maximumFractionDigits: 1 })
  return seconds < 1 ? inUnit(Math.round(seconds * 1000), 'millisecond') : inUnit(seconds, 'second')
}

export function useDateFormats() {
  return {
    /** "Jan 5, 2025" */
    getShortMonthDayAndYear: (date: Date): string => formatDate(date, { month: 'short', day: 'numeric', year: 'numeric' }),
  }
}
