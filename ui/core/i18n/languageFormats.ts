import { i18n, t } from './i18n.ts'
import { BASE_LOCALE, DEVELOPER_LOCALE } from './localeCodes.ts'

type Format<Result, Options> = new (language: string, options?: Options) => Result

/** Made once for each language, form and time zone, which changes on journeys: lists write hundreds of dates. */
const made = new Map<string, unknown>()

/** The program's language, which need not be the system's. */
export function currentLanguage(): string {
  const code: string = i18n.global.locale.value
  return code === DEVELOPER_LOCALE ? BASE_LOCALE : code
}

function formatOf<Result, Options>(Kind: Format<Result, Options>, options?: Options): Result {
  const language = currentLanguage()
  const key = `${Kind.name} ${language} ${JSON.stringify(options)} ${new Date().getTimezoneOffset()}`
  const format = made.get(key) ?? new Kind(language, options)
  made.set(key, format)
  return format as Result
}

/** "1,234.5" */
export const formatNumber = (value: number, options?: Intl.NumberFormatOptions): string => formatOf(Intl.NumberFormat, options).format(value)

/** "75%" of a number from 0 to 100, with the blank that the language wants before the sign. */
export const formatPercent = (percent: number): string => formatNumber(percent / 100, { style: 'percent' })

const BYTE_UNITS = ['B', 'KB', 'MB', 'GB', 'TB']

/** "1.5 KB": steps of 1000, always with the given number of decimals. */
export function formatByteSize(count: number | null | undefined, decimals = 1): string {
  if (!count || !Number.isFinite(count))
    return t('kit.byteSize.B', { amount: 0 })
  // log10 is exact for powers of ten, the quotient of two natural logarithms is not.
  const step = Math.min(Math.max(Math.floor(Math.log10(count) / 3), 0), BYTE_UNITS.length - 1)
  const amount = formatNumber(count / 1000 ** step, { minimumFractionDigits: decimals, maximumFractionDigits: decimals, useGrouping: false })
  return t(`kit.byteSize.${BYTE_UNITS[step]}`, { amount })
}

/** "Jan 5, 2025"; nothing for what is no date. */
export function formatDate(date: Date | number | string, options: Intl.DateTimeFormatOptions = { dateStyle: 'medium' }): string {
  const parsed = new Date(date)
  return Number.isNaN(parsed.getTime()) ? '' : formatOf(Intl.DateTimeFormat, options).format(parsed)
}

/** "3 minutes ago"; one day back is "yesterday". */
export function formatAge(count: number, unit: Intl.RelativeTimeFormatUnit): string {
  return formatOf(Intl.RelativeTimeFormat, { numeric: unit === 'day' && count === 1 ? 'auto' : 'always' }).format(-count, unit)
}

/** "Notes, Plans, Drafts" */
export const formatList = (texts: Iterable<string>): string => formatOf(Intl.ListFormat, { style: 'narrow' }).format(texts)

/** "3 imported, one could not be read": notes behind each other, which no "and" may join. */
export const formatNotes = (notes: readonly unknown[]): string => joinBy('notes', notes)

/** Whole sentences behind each other, in some languages without a blank. */
export const formatSentences = (sentences: readonly unknown[]): string => joinBy('sentences', sentences)

function joinBy(key: 'notes' | 'sentences', parts: readonly unknown[]): string {
  const [start = '', ...others] = parts.filter((part): part is string => typeof part === 'string' && part !== '')
  return others.reduce((first, next) => t(key, { first, next }), start)
}
