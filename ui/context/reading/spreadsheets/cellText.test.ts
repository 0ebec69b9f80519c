import type { CellObject } from '@e965/xlsx'
import { expect, it } from 'vitest'
import { showWhole } from './cellText.ts'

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
