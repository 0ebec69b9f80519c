import { afterEach, expect, it } from 'vitest'
import { i18n } from './i18n.ts'
import { formatDate, formatList, formatNotes, formatNumber } from './languageFormats.ts'
import { BASE_LOCALE, DEVELOPER_LOCALE } from './localeCodes.ts'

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

it('puts notes behind each other and leaves out what is none', () => {
  expect([formatNotes([]), formatNotes([undefined, 'one', false, '', 'two', 0, 'three'])]).toEqual(['', 'one, two, three'])
})
