/*
 * Checks dates, numbers, lists, byte sizes and joined notes against exact strings. The tests set
 * the shared `i18n` locale directly and load no translation, because the formatters take only the
 * code from it; texts such as the size units then come from the base language.
 */
import { afterEach, expect, it } from 'vitest'
import { i18n } from './i18n.ts'
import { formatByteSize, formatDate, formatList, formatNotes, formatNumber } from './languageFormats.ts'
import { BASE_LOCALE, DEVELOPER_LOCALE } from './localeCodes.ts'

// The locale is global state, so without this a language set by one test would carry over into the
// next.
afterEach(() => void (i18n.global.locale.value = BASE_LOCALE))

it.each([
  [BASE_LOCALE, ['Jan 5, 2025', '1,234.5', 'A, B, C']],
  ['de-DE', ['05.01.2025', '1.234,5', 'A, B und C']],
  ['ja-JP', ['2025/01/05', '1,234.5', 'A、B、C']],
  // This is no language: dates and numbers are English then.
  [DEVELOPER_LOCALE, ['Jan 5, 2025', '1,234.5', 'A, B, C']],
])('writes dates, numbers and lists in the program\'s language %s', (language, texts) => {
  i18n.global.locale.value = language as typeof BASE_LOCALE
  expect([formatDate(new Date(2025, 0, 5)), formatNumber(1234.5), formatList(['A', 'B', 'C'])]).toEqual(texts)
})

// The unit is chosen before rounding: 999,999 stays in KB and rounds up to 1000.0. Below one byte
// the step is raised to 0, and 5e15 would be step 5 but is held at TB, the last unit.
it.each([
  [0, undefined, '0 B'],
  [undefined, undefined, '0 B'],
  [Number.NaN, undefined, '0 B'],
  [0.5, undefined, '0.5 B'],
  [999, undefined, '999.0 B'],
  [1000, undefined, '1.0 KB'],
  [999_999, undefined, '1000.0 KB'],
  [1_000_000, undefined, '1.0 MB'],
  [1_000_000_000, undefined, '1.0 GB'],
  [5e15, undefined, '5000.0 TB'],
  [1536, 2, '1.54 KB'],
])('writes %s bytes with %s decimals as %s', (count, decimals, text) => {
  expect(formatByteSize(count, decimals)).toBe(text)
})

it('writes sizes as the language does', () => {
  i18n.global.locale.value = 'de-DE' as typeof BASE_LOCALE
  expect(formatByteSize(3.3e9)).toBe('3,3 GB')
})

it('puts notes behind each other and leaves out what is none', () => {
  expect([formatNotes([]), formatNotes([undefined, 'one', false, '', 'two', 0, 'three'])]).toEqual(['', 'one, two, three'])
})
