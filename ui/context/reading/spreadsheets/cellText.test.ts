/*
 * Checks `showWhole` on single cells, without reading a workbook. Each table makes a cell by hand,
 * has `showWhole` change it in place, and compares the text in `w`, or what the package gives out
 * for the cell. Where a row names no `w`, the package's own `SSF.format` writes it first. One test
 * loads the module again, as if for a German reader.
 */
import type { CellObject } from '@e965/xlsx'
import { SSF, utils } from '@e965/xlsx'
import { expect, it, vi } from 'vitest'
import { showWhole } from './cellText.ts'

// `showWhole` changes `w` only if its digits are those that the package writes by the same format.
// Day 46085 would come out as "04/3/26", and 04326 is not 4326, so "4/3/26" stays.
it.each([
  ['a month in another language', '15. Juni 2026', 46188, '@'],
  ['a day before 1900', '04/03/1895', -1762, 'dd"/"mm"/"yyyy'],
  ['a day without its zero', '4/3/26', 46085, 'dd"/"m"/"yy'],
  ['a format that is broken', undefined, 1, '"open'],
  ['a word that ends like a day', '7 Std 30 Min', 0.3125, '[h]" Std "mm" Min"'],
])('leaves a text as it is where its format is clear, or not wholly known: %s', (_, w, v, z) => {
  const cell: CellObject = { t: 'n', v, z, w }
  showWhole(cell)
  expect(cell.w).toBe(w)
})

it.each([
  ['a point that is stored as "/"', '[$-407]d/\\ mmmm\\ yyyy', '4. March 2026'],
  ['the year of a Japanese era', '[$-411]ggge"年"m"月"d"日"', '2026年3月4日'],
  ['a Japanese weekday', 'yyyy/m/d(aaa)', '2026/3/4(Wed)'],
  ['the year of an era that is only named', '"民國"e"年"m"月"d"日"', '2026年3月4日'],
  ['a Chinese weekday alone', '[$-804]aaaa;@', 'Wednesday'],
  ['a Hijri day', '[$-1170000]B2dd/mm/yyyy;@', '15.09.1447'],
  ['a Persian day with its time', '[$-fa-IR,16]d mmmm yyyy h:mm AM/PM;@', '13 اسفند 1404 12:00 AM'],
  ['a Thai day with a point in its time', '[$-107041E]d mmmm yyyy hh"."mm" น."', '4 มีนาคม 2569 00.00 น.'],
])('writes a date without the letters of its format: %s', (_, z, date) => {
  // 46085 is March 4, 2026. With `w` from the same value and format the digits agree in each row,
  // so only the rewriting is tested.
  const cell: CellObject = { t: 'n', v: 46085, z, w: SSF.format(z, 46085) }
  showWhole(cell)
  expect(cell.w).toBe(date)
})

// For `0"."0,` the number 1234567 is written without the point, as 1235, and the point then set
// before the last digit: 123.5. The typed number follows in brackets, since the text no longer
// holds all its digits.
it.each([
  ['a half that this machine takes for less', 1.005, '0.00', '1.01 [1.005]'],
  ['the number of a phone, whose last digit must stay', 862345678901235, '0', '862345678901235'],
  ['a loss in a format with conditions', -5, '[>=1000]0,"K";0', '-5'],
  ['a loss that has words of its own', -5, '[<0]"loss "0;0', 'loss 5'],
  ['a number that a condition names', 5, '[=5]"all";0', 'all'],
  ['tens of thousands with a point of their own', 1234567, '0"."0,"万元"', '123.5万元 [1234567]'],
  ['losses in the same format, and larger ones', -1234567, '[<=-100000000]0"."00,,"亿";0"."0,"万元"', '-123.5万元 [-1234567]'],
  ['tens of thousands with a point and no zero before it', 1234567, '#"."0,"万元"', '123.5万元 [1234567]'],
  ['a point behind "!"', 1234567, '0!.0000"万"', '123.4567万'],
  ['a unit behind any number', 12.5, 'General" kg"', '12.5 kg'],
  ['a unit behind a loss', -12.5, 'General" kg";[Red]-General" kg"', '-12.5 kg'],
  ['a tax number with points', 1234567, '000\\.000\\.000\\-00', '000.012.345-67'],
  ['a tax number with slashes', 2181508150, '000\\/000"/"00000', '021/815/08150'],
])('writes a number as Excel shows it: %s', (_, v, z, shown) => {
  const cell: CellObject = { t: 'n', v, z, w: SSF.format(z, v) }
  showWhole(cell)
  expect(cell.w).toBe(shown)
})

it.each([
  ['a whole number', 1250, '#,##0 "m²"', '1,250 m²', '1\u202F250 m²'],
  ['millions in a currency', -1234567.891, '#,##0.000 [$€-407]', '-1,234,567.891 €', '-1\u202F234\u202F567.891 €'],
  ['kilograms whose format shows grams', 1250, '0","000', '1,250', '1,250'],
  ['a German text in OpenDocument', 0.125, '#,##0.000', '0,125', '0,125'],
])('shows no comma to a German where it parts thousands: %s', async (_, v, z, w, shown) => {
  // The module asks for the language once, while it loads. So it must load anew with the stub in
  // place; the `showWhole` imported above keeps its own answer.
  vi.resetModules()
  vi.stubGlobal('Intl', { NumberFormat: Intl.NumberFormat.bind(undefined, 'de') })
  const german = await import('./cellText.ts')
  vi.unstubAllGlobals()
  const cell: CellObject = { t: 'n', v, z, w }
  german.showWhole(cell)
  expect(cell.w).toBe(shown)
})

it.each([
  ['a date that nobody has calculated', undefined, '=A1+30'],
  ['an empty text, as OpenDocument has it', '', ''],
])('shows the formula only where its result is missing: %s', (_, w, text) => {
  const cell: CellObject = { t: 'z', f: 'A1+30', z: 'yyyy-mm-dd', w }
  showWhole(cell)
  // The package gives nothing for a cell of type `z`, so the formula shows only because
  // `showWhole` has made the cell a text.
  expect(utils.format_cell(cell)).toBe(text)
})
