/*
 * Checks which texts count as holding the typed words, which piece is cut out around a hit, and
 * that very long input is coped with.
 */
import { expect, it } from 'vitest'
import { excerptAround, holdsWords, sourceOfTyped } from './searchWords.ts'

// What was typed comes first in each row, the searched text second. The rows that expect false
// show which differences still count, such as the voiced signs in "ガード".
it.each([
  ['uberweisung', 'Überweisung', true],
  ['Überweisung', 'UEBERWEISUNG', true],
  ['mueller quarterly', 'Quarterly report for Müller', true],
  ['strasse', 'Straße', true],
  ['Straße', 'STRASSE', true],
  ['oeuvre', 'Œuvre', true],
  ['lodz', 'Łódź', true],
  ['istanbul ısparta', 'İstanbul, ISPARTA', true],
  ['елка', 'Ёлка', true],
  ['ΣΟΦΟΣ', 'σοφός', true],
  ['don\'t café', 'The cafe\u0301 we don’t forget', true],
  ['"a-b" "c"', '„a–b“ «c»', true],
  ['abc', 'ＡＢＣ', true],
  ['がく 한국', `${'がく'.normalize('NFD')}、${'한국어'.normalize('NFD')}`, true],
  ['ガード', 'ｶﾞｰﾄﾞ', true],
  ['ﾀﾜｰ', '東京タワー', true],
  ['カート', 'ガード', false],
  ['दिन', 'दन', false],
  ['সম\u09DF', 'সময\u09BC', true],
  ['সময\u09BC', 'সম\u09DF', true],
  ['217', 'परिपत्र २१७/२०२६', true],
  ['हिंदी मुम्बई', 'मुंबई में हिन्दी', true],
  ['شركه کریمی', 'شركة كريمي', true],
  ['10 Ω', '10 \u2126', true],
  ['React', '使用React开发', true],
  ['c++ ^[a-c]$ \\d*', 'In C++ ^[A-C]$ and \\d*', true],
  ['c++', 'cc', false],
  ['co2 specific office wait...', 'CO₂: speciﬁc oﬃce, wait…', true],
  ['marche? 100%', 'Ça marche\u202F? À 100 %', true],
  ['überweisung', 'Über\u00ADweisung', true],
  ['❤️ 😀', '😀❤', true],
  ['one three', 'one two', false],
  [' ', '', true],
])('holds %j in %j: %s', (typed, text, expected) => {
  expect(holdsWords(text, typed)).toBe(expected)
})

it('cuts out the whole of what was typed, else its first word, whatever blanks are between', () => {
  const text = `The end. ${'x'.repeat(100)} and this is\n    the end 😀`
  // The hit is at 114, so the piece starts at 94. The 15 signs left of the long run are just few
  // enough to give way to "…".
  expect(excerptAround(text, 'this is the')).toBe('…\nand this is\n    the end 😀')
  // The whole is not found, but "end" is at 4, so the piece starts at 0 and gets no "…".
  expect(excerptAround(text, 'end of this')).toBe(text.slice(0, 80))
})

it('is not held up by a pasted page or a long run of blanks', () => {
  // Only the beginning of the page is used, and its repeated words are tested once. "a" lacks the
  // comma.
  expect(holdsWords('a', 'ä, '.repeat(50_000))).toBe(false)
  expect(' '.repeat(100_000).search(new RegExp(sourceOfTyped('  the end')))).toBe(-1)
})
