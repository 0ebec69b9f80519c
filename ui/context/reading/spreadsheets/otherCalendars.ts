import { SSF } from '@e965/xlsx'

/** By the number that Excel has for each. */
const CALENDARS: Record<number, string> = {
  0x06: 'ar-u-ca-islamic-civil',
  0x07: 'th-u-ca-buddhist',
  0x16: 'fa-u-ca-persian',
  0x17: 'ar-u-ca-islamic-umalqura',
}

/** Formats name a calendar as "[$-1170000]", "[$-107041E]" or "[$-fa-IR,16]", older ones as "B2". */
function calendarOf(format: string): string | undefined {
  const [, language, number = ''] = /\[\$-([\w-]+,)?([\da-f]+)\]/i.exec(format) ?? []
  return CALENDARS[Number.parseInt(number, 16) >>> (language ? 0 : 16) & 0xFF] ?? (/B2/i.test(format) ? CALENDARS[0x06] : undefined)
}

/** A sheet may have 100,000 dates, and making one of these takes longer than writing many. */
const writers = new Map<string, Intl.DateTimeFormat>()

function partsOf(day: number, calendar: string, month: 'long' | 'numeric'): Record<string, string> {
  const key = calendar + month
  if (!writers.has(key))
    writers.set(key, new Intl.DateTimeFormat(`${calendar}-nu-latn`, { timeZone: 'UTC', year: 'numeric', month, day: 'numeric' }))
  return Object.fromEntries(writers.get(key)!.formatToParts(day).map(({ type, value }) => [type, value]))
}

/** What goes away, and year, month and day. "AM/PM" also has an "m", and so have minutes, whatever stands between them and the hours or seconds. */
const PARTS = /\\.|am\/pm|\[(?!\$)[^\]]*\]|(\[\$[^\]]*\]|B2)|(y+)|((?<!m|h(?:\\.|[^a-z\\])*)m+(?!m|(?:\\.|[^a-z\\])*s))|((?<!d)d{1,2}(?!d))/gi

/** Writes a date into its format where that has another calendar, such as the Hijri one: the spreadsheet package knows one alone. */
export function writeOtherCalendar(format: string, value: number, date1904?: boolean): string {
  const calendar = calendarOf(format)
  const date = calendar && SSF.parse_date_code(value, { date1904 })
  if (!date)
    return format
  const day = Date.UTC(date.y, date.m - 1, date.d)
  return format.replace(PARTS, (part, language?: string, year?: string, month?: string, dayOfMonth?: string) => {
    if (language)
      return ''
    if (!year && !month && !dayOfMonth)
      return part
    const parts = partsOf(day, calendar, part.length > 2 && month ? 'long' : 'numeric')
    const text = year ? parts.year! : (month ? parts.month! : parts.day!).padStart(part.length > 2 ? 0 : part.length, '0')
    return text.replace(/[\s\S]/g, '\\$&')
  })
}
