/*
 * Builds text items by hand and compares what `levelVertical` makes of them, with `hasEOL` written
 * as a line break.
 */
import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'
import { expect, it } from 'vitest'
import { levelVertical } from './verticalText.ts'

function item(str: string, left: number, height: number, more: Partial<TextItem> = {}): TextItem {
  return { str, dir: 'ltr', transform: [10, 0, 0, 10, left, height], width: 10 * str.length, height: 10, fontName: '', hasEOL: true, ...more }
}
/**
 * Steps of 10 stay below 17.5, 1.75 times the letter size, where a vertical line would break off.
 */
const lettersOf = (line: string, left: number) => Array.from(line, (letter, index) => item(letter, left, 700 - 10 * index))
const read = (texts: TextItem[]) => levelVertical(texts).map(({ str, hasEOL }) => hasEOL ? `${str}\n` : str).join('')

// Joining needs more than half of the words to be letters below letters: here 8 of 14. The dash
// runs down from 649 to 629, so "は" at 620 still follows.
it('joins the letters of vertical lines, also with a dash or a number between', () => {
  const dash = item('――', 100, 649, { transform: [0, -10, 10, 0, 100, 649], hasEOL: false })
  const number = [item('', 80, 660), item('12', 80, 660, { width: 10, hasEOL: false }), item('', 80, 650)]
  const texts = [...lettersOf('雨だった︒', 100), item('彼 ', 100, 650, { hasEOL: false }), dash, item('は', 100, 620), ...lettersOf('これ平成', 80), ...number, item('年', 80, 650)]
  expect(read(texts)).toBe('雨だった。彼――は\nこれ平成12年\n')
})

// Only "否" follows a letter, 1 of 4 words, so nothing is joined.
it('keeps single letters of a table apart', () => {
  expect(read([...lettersOf('是否', 100), item('合計 12', 50, 600), item('A', 50, 580)])).toBe('是\n否\n合計 12\nA\n')
})

// With nothing to join, `dir` alone decides which item is rewritten.
it('writes the signs of vertical fonts as usual, but no brace below a formula', () => {
  expect(read([item('﹁どこへ﹂と︑︵言った︶︒', 100, 700, { dir: 'ttb' }), item('︸︷︷︸', 50, 700)])).toBe('「どこへ」と、（言った）。\n︸︷︷︸\n')
})
