/*
 * Checks how lines with Hebrew and Arabic are put back into reading order, using texts built by
 * hand from their left and right ends. Most tests give these texts straight to readLeftwardLines
 * and join the results. The LibreOffice ones first run fillGaps, orderTexts and separateTexts, in
 * that order, and the table is then laid out by keepColumns.
 */
import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'
import { expect, it } from 'vitest'
import { fillGaps } from './fillGaps.ts'
import { orderTexts } from './orderTexts.ts'
import { readLeftwardLines } from './rightToLeft.ts'
import { separateTexts } from './separateTexts.ts'
import { keepColumns } from './tableColumns.ts'

/** Texts of a line, each with its left and right end, and how far it stands above the line. */
type Line = [str: string, left: number, right: number, above?: number][]

/**
 * Letters have size 10, so a gap needs a blank from about 1.4 units on, and one of 20 or more
 * parts phrases. Persian digits (۰ to ۹) are left out of the pattern and count as "ltr", while
 * Arabic ones (٠ to ٩) count as "rtl". Only the last text of a line has hasEOL.
 */
function itemsOf(line: Line) {
  return line.map(([str, left, right, above = 0], index): TextItem =>
    ({ str, dir: /[\u0590-\u06EF\u06FA-\u08FF\uFE70-\uFEFC]/.test(str) ? 'rtl' : 'ltr', transform: [10, 0, 0, 10, left, 700 + above], width: right - left, height: 10, fontName: '', hasEOL: index === line.length - 1 }))
}

// Both ways of writing occur. In the first row the file goes from the right: "12" ends at 77 and
// the word before it starts at 80, so the gap of 3 becomes a blank. In rows that start at the
// left, a whole phrase is turned: "7-5 " behind the Arabic word becomes "5-7", but "2020-2024",
// which begins the line, stays. The texts 6 units above the line in the Urdu row are too high to
// be level with their neighbours, and join them only as steps.
it.each<[string, Line]>([
  ['פרק 12 מתחיל', [['פרק', 80, 100], ['12', 67, 77], ['מתחיל', 40, 64]]],
  ['כתב Thomas Mann, וב1924', [['כתב', 180, 200], ['Thomas', 110, 140], [' ', 140, 143], ['Mann', 143, 177], [', וב', 90, 110], ['1924', 70, 90]]],
  ['חיפה 1250 2024', [['חיפה', 180, 200], ['1250', 100, 120], ['2024', 20, 40]]],
  ['חוק המכר (ב-1992).', [['.', 20, 24], ['(', 24, 29], ['1992', 29, 49], ['ב-', 49, 60], [')', 60, 65], [' ', 65, 70], ['חוק המכר', 70, 120]]],
  ['בית, Harry Potter (חלק 2)', [['(2 ', 20, 35], ['חלק', 35, 55], [') Harry Potter ,', 55, 200], ['בית', 200, 220]]],
  ['هاتف +971 4 123', [['+971 4 123 ', 20, 80], ['هاتف', 80, 100]]],
  ['2020-2024 مدير 5-7', [['7-5 ', 20, 40], ['مدير', 40, 60], [' 2020-2024', 60, 110]]],
  ['المجموع 17 496 دينار', [['دينار', 20, 40], [' 17 496 ', 40, 80], ['المجموع', 80, 110]]],
  ['الرصيد = -17 496 دينار', [['دينار', 20, 40], [' 17 496- = ', 40, 90], ['الرصيد', 90, 120]]],
  ['رقم م/51 – 5–7 أيام', [['أيام', 20, 40], [' 7–5 – 51/', 40, 90], ['رقم م', 90, 120]]],
  ['מה זה PDF?', [['?PDF ', 20, 50], ['מה זה', 50, 80]]],
  ['٣ ١٢', [['١٢', 20, 30], [' ', 30, 35], ['٣', 35, 40]]],
  ['لا بيع', [['ﻊ', 20, 26], ['ﻴ', 26, 30], ['ﺑ', 30, 33], [' ', 33, 38], ['ﻻ', 38, 45]]],
  ['The word سلام means peace', [['The word ', 20, 70], ['م', 70, 77], ['ا', 77, 80], ['ل', 80, 85], ['س', 85, 95], [' means peace', 95, 160]]],
  ['ملخص', [['م', 95, 100], ['ل', 87, 90], ['خ', 76, 80], ['ص', 66, 70]]],
  ['ہر شخص', [['خص', 20, 32], ['ش', 32, 40, 6], [' ', 40, 43, 6], ['ر', 43, 48], ['ہ', 48, 55, 6]]],
  ['Cat6 (۳۰۵ متر)', [['(', 20, 25], ['متر', 25, 45], [' ۳۰۵) Cat6', 45, 110]]],
])('reads a line that goes to the left, with a blank for each gap: %s', (text, line) => {
  // Joined with nothing between, so each blank expected must come from the texts themselves.
  expect(readLeftwardLines(itemsOf(line)).map(({ str }) => str).join('')).toBe(text)
})

it('keeps a word whole whose letters are texts with gaps between', () => {
  // The gaps are 5, 7 and 6 units, all narrower than a letter, so none becomes a blank between
  // single letters.
  expect(keepColumns(readLeftwardLines(itemsOf([['م', 95, 100], ['ل', 87, 90], ['خ', 76, 80], ['ص', 66, 70]]))).join('')).toBe('ملخص')
})

it('has a blank in a row of a Hebrew table that has only Latin names and numbers', () => {
  const texts = [...itemsOf([['עיר', 180, 200], ['שנה', 20, 40]]), ...itemsOf([['Berlin', 170, 200], ['2025', 20, 40]])]
  // Both rows go in together, because a list without any leftward text is returned as it came. The
  // rows touch in the result, as a line end is a flag and not a character.
  expect(readLeftwardLines(texts).map(({ str }) => str).join('')).toBe('עיר שנהBerlin 2025')
})

it('keeps blanks between the letters above the days of a calendar', () => {
  // The gaps of 18 and 21 units are wider than a letter, which tells these single letters from
  // those of one word.
  const texts = itemsOf([['א', 194, 200], ['ב', 170, 176], ['ג', 145, 149]])
  expect(readLeftwardLines(texts).map(({ str }) => str).join('')).toBe('א ב ג')
})

it('reads a justified line from LibreOffice as one, however wide its blanks are', () => {
  // The brackets are of another font, and come first.
  const texts = itemsOf([[')', 126, 130], ['(', 196, 200], ['חלקית', 130, 160], ['מלאה', 170, 196], ['משרה', 210, 235]])
  // The closing bracket is first in the list but last in the result, so the place of a text
  // decides, not its turn in the file.
  expect(readLeftwardLines(separateTexts(orderTexts(fillGaps(texts, 'LibreOffice 24.2')))).map(({ str }) => str).join('')).toBe('משרה (מלאה חלקית)')
})

it('keeps the cells of a table from LibreOffice that goes to the left in their order, below their heads', () => {
  const rows: Line[] = [
    [['תאריך', 475, 500], ['פירוט', 375, 400], ['חובה', 240, 260], ['זכות', 180, 200]],
    [['01/03/2024', 450, 500], ['Cafe', 350, 370], ['Bar', 375, 390], ['46.55', 175, 200]],
    [['02/03/2024', 450, 500], ['כרטיס', 375, 400], ['Visa', 350, 370], ['(', 340, 345], ['4321', 320, 340], [')', 315, 320], ['22.37', 235, 260]],
    // The amount nearly touches the words beside it.
    [['03/03/2024', 450, 500], ['החזר הלוואה (תשלום ראשון)', 265, 400], ['97.11', 235, 260]],
  ]
  // The reader finds no end of such a row.
  const texts = rows.flatMap((line, row) => itemsOf(line).map(text => ({ ...text, transform: text.transform.with(5, 700 - 20 * row), hasEOL: false })))
  // No text comes in with hasEOL and readLeftwardLines only passes it on, so the line ends used
  // below are set by the three steps before it.
  const read = readLeftwardLines(separateTexts(orderTexts(fillGaps(texts, 'LibreOffice 24.2'))))
  // The blanks show the column: 46.55 ends at 200 like the fourth head, and 22.37 at 260 like the
  // third. keepColumns has to return one string per text, since the index is used to look up its
  // line end.
  expect(keepColumns(read).map((text, index) => read[index]!.hasEOL ? `${text}\n` : text).join('').split('\n')).toEqual([
    'תאריך               פירוט                       חובה        זכות',
    '01/03/2024                Cafe Bar                          46.55',
    '02/03/2024          כרטיס Visa (4321)           22.37',
    '03/03/2024          החזר הלוואה (תשלום ראשון) 97.11',
  ])
})
