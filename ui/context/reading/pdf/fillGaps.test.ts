/*
 * Sends one table row at a time through fillGaps and compares the order of its texts, joined with
 * bars.
 */
import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'
import { expect, it } from 'vitest'
import { fillGaps } from './fillGaps.ts'

/** Texts of a line, each with its left and right end, as LibreOffice writes them. */
type Line = [str: string, left: number, right: number][]

// In the second row, 7 starts 8 points after 3 ends, above the limit of 0.75 × 10, so it is a
// separate cell.
it.each<[string, Line]>([
  ['قسط|15|/|3|SABB|7', [['قسط', 160, 180], ['15', 100, 112], ['3', 116, 122], ['/', 112, 116], ['SABB', 50, 80], ['7', 20, 26]]],
  ['7|15|/|3', [['7', 130, 136], ['15', 100, 112], ['3', 116, 122], ['/', 112, 116]]],
  ['Cat|6|كابل', [['كابل', 50, 70], ['6', 40, 47], ['Cat', 20, 40]]],
])('reads the cells of a table that goes to the left from the right: %s', (texts, line) => {
  // The heading puts Arabic on the page even when the row has only digits; its hasEOL keeps it out
  // of the row.
  const items = [['جدول', 0, 20] as const, ...line].map(([str, left, right], index): TextItem =>
    ({ str, dir: /\p{sc=Arabic}/u.test(str) ? 'rtl' : 'ltr', transform: [10, 0, 0, 10, left, 700], width: right - left, height: 10, fontName: '', hasEOL: index === 0 || index === line.length }))
  // Drops the heading, which comes out first as a line of its own.
  expect(fillGaps(items, 'LibreOffice').slice(1).map(({ str }) => str).join('|')).toBe(texts)
})
