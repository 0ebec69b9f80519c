/*
 * Checks the word diff against exact segments and counts, then the phrase diff on text without
 * blanks and on rewritten text. Each expected segment is one sign plus its words, so a whole
 * result reads as a short list.
 */
import { describe, expect, it } from 'vitest'
import { countDiffWords, diffPhrases, diffWords } from './diffWords.ts'

const MARKS = { equal: '=', delete: '-', insert: '+' }
const marked = (first: string, second: string) => diffWords(first, second)?.map(({ type, value }) => MARKS[type] + value)

describe('the word diff', () => {
  // The numbers are insertions, deletions and unchanged words. Segments of mere space count as 0
  // words.
  it.each([
    ['one word exchanged', 'a b c', 'a x c', ['=a ', '-b', '+x', '= c'], [1, 1, 2]],
    ['only the space differs', 'a b', 'a  b', ['=a', '- ', '+  ', '=b'], [0, 0, 2]],
    ['nothing before', '', 'two words', ['+two words'], [2, 0, 0]],
    ['the same', 'a b', 'a b', ['=a b'], [0, 0, 2]],
    ['nothing at all', '', '', [], [0, 0, 0]],
    ['one end is the start of the other', 'a b a b', 'a b', ['=a b', '- a b'], [0, 2, 2]],
  ])('%s', (_, first, second, segments, [insertions, deletions, unchanged]) => {
    expect(marked(first, second)).toEqual(segments)
    expect(countDiffWords(diffWords(first, second)!)).toEqual({ insertions, deletions, unchanged })
  })

  it('gives up on texts that would keep the page busy, not on long ones with few changes', () => {
    const words = (prefix: string) => Array.from({ length: 20_000 }, (_, index) => prefix + index).join(' ')
    // 20,000 words and the blanks between them are 39,999 tokens. The ends differ, so nothing is
    // cut off and the table would need 40,000 × 40,000 cells.
    expect(diffWords(words('a'), words('b'))).toBeUndefined()
    // Here the common start and end are cut off first, which leaves one word on each side and a
    // table of 4 cells.
    expect(marked(`${words('a')} old end`, `${words('a')} new end`)).toEqual([`=${words('a')} `, '-old', '+new', '= end'])
  })
})

it('finds a changed word where none are divided by blanks', () => {
  expect(diffPhrases('今日は天気がいいです。散歩に行きます。', '今日は天気がいいです。公園に行きます。').map(({ type, value }) => MARKS[type] + value)).toEqual(['=今日は天気がいいです。', '-散歩', '+公園', '=に行きます。'])
})

it.each([
  ['Keep every claim.\n\nPut the news first.', 'Keep every claim and name.\n\nPut the news first.'],
  ['', 'All new'],
  ['All gone', ''],
  ['one two three', 'three two one'],
  ['word '.repeat(3000), 'other '.repeat(3000)],
])('shows a change so that both texts can be read in it', (before, after) => {
  const pieces = diffPhrases(before, after)
  const without = (type: string) => pieces.filter(piece => piece.type !== type).map(({ value }) => value).join('')
  expect([without('insert'), without('delete')]).toEqual([before, after])
  // "one two three" reversed comes closest to the limit with 5 pieces: only " two" is common, with
  // a deletion and an insertion on either side.
  expect(pieces.length).toBeLessThan(6)
})
