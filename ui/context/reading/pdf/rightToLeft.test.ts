import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'
import { expect, it } from 'vitest'
import { keepColumns } from './pdfColumns.ts'
import { partLeftward } from './rightToLeft.ts'

/** Texts of a line, each with its left and right end. */
type Line = [str: string, left: number, right: number][]

function itemsOf(line: Line) {
  return line.map(([str, left, right], index): TextItem =>
    ({ str, dir: /[\u0590-\u08FF]/.test(str) ? 'rtl' : 'ltr', transform: [10, 0, 0, 10, left, 700], width: right - left, height: 10, fontName: '', hasEOL: index === line.length - 1 }))
}

it.each<[string, Line]>([
  ['פרק 12 מתחיל', [['פרק', 80, 100], ['12', 67, 77], ['מתחיל', 40, 64]]],
  ['כתב Thomas Mann, וב1924', [['כתב', 180, 200], ['Thomas', 110, 140], [' ', 140, 143], ['Mann', 143, 177], [', וב', 90, 110], ['1924', 70, 90]]],
  ['חיפה 1250 2024', [['חיפה', 180, 200], ['1250', 100, 120], ['2024', 20, 40]]],
  ['ملخص', [['م', 95, 100], ['ل', 87, 90], ['خ', 76, 80], ['ص', 66, 70]]],
])('has a blank for each gap of a line that goes to the left: %s', (text, line) => {
  expect(partLeftward(itemsOf(line)).map(({ str }) => str).join('')).toBe(text)
})

it('keeps a word whole whose letters are texts with gaps between', () => {
  expect(keepColumns(partLeftward(itemsOf([['م', 95, 100], ['ل', 87, 90], ['خ', 76, 80], ['ص', 66, 70]]))).join('')).toBe('ملخص')
})

it('has a blank in a row of a Hebrew table that has only Latin names and numbers', () => {
  const texts = [...itemsOf([['עיר', 180, 200], ['שנה', 20, 40]]), ...itemsOf([['Berlin', 170, 200], ['2025', 20, 40]])]
  expect(partLeftward(texts).map(({ str }) => str).join('')).toBe('עיר שנהBerlin 2025')
})
