/*
 * Turns one date into texts for the day, the time, both together and the short name of the time
 * zone. All four are made in one go for one language, so a failure in any of them redoes the whole
 * set and never mixes two languages.
 */
import { logError } from '../log/log.ts'

interface DateFormatOptions {
  locale?: string
  dateOptions?: Intl.DateTimeFormatOptions
  dateTimeOptions?: Intl.DateTimeFormatOptions
  timeOptions?: Intl.DateTimeFormatOptions
}

export interface DateParts { date: string, dateTime: string, time: string, timeZone: string }

/**
 * Options from the caller replace these whole: `{ month: 'short' }` alone shows neither day nor
 * year.
 */
const DATE: Intl.DateTimeFormatOptions = { year: 'numeric', month: 'long', day: 'numeric' }
const TIME: Intl.DateTimeFormatOptions = { hour: 'numeric', minute: 'numeric', second: 'numeric' }

/** The texts of a date; all empty when it is none. */
export function formatDateParts(
  date: Date,
  { locale = 'en-US', dateOptions = DATE, dateTimeOptions = { ...DATE, ...TIME, timeZoneName: 'short' }, timeOptions = TIME }: DateFormatOptions = {},
): DateParts {
  if (!(date instanceof Date) || Number.isNaN(date.getTime()))
    return { date: '', dateTime: '', time: '', timeZone: '' }

  const format = (language?: string): DateParts => ({
    date: date.toLocaleDateString(language, dateOptions),
    dateTime: date.toLocaleString(language, dateTimeOptions),
    time: date.toLocaleTimeString(language, timeOptions),
    timeZone: new Intl.DateTimeFormat(language, { timeZoneName: 'short' }).formatToParts(date).find(({ type }) => type === 'timeZoneName')?.value ?? '',
  })
  try {
    return format(locale)
  }
  catch (error) {
    logError('Error formatting date:', error)
    // A malformed tag such as "en_US" ends here, in the default language of the runtime. The
    // options stay the same, so an error that they cause is thrown again, to the caller.
    return format()
  }
}
