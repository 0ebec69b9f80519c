/*
 * Checks the word-by-word tolerant search and the helpers for tag lists on plain strings. Where
 * nothing is to change, the tests use toBe, since callers get the same array back and not an equal
 * copy.
 */
import { describe, expect, it } from 'vitest'
import { addNormalizedTag, normalizeTagList } from './tagList.ts'
import { useFuzzySearch } from './useFuzzySearch.ts'

describe('fuzzy search', () => {
  const { fuzzyFilter, fuzzySearchMatch, isSubsequence } = useFuzzySearch()

  // "lms" matches by its letters in order (Language, Model, Settings). "lang xyz" fails on its
  // second word, and an empty query has no words that could fail.
  it.each([
    ['lms', true],
    ['lang set', true],
    ['lang xyz', false],
    ['', true],
  ])('of "Language Model Settings" with %j is %s', (query, expected) => {
    expect(fuzzySearchMatch('Language Model Settings', query)).toBe(expected)
  })

  it('leaves the list itself alone for a blank query and keeps its order otherwise', () => {
    const items = ['beta', 'alphabet', 'gamma']
    expect(fuzzyFilter(items, '   ', item => item)).toBe(items)
    // "bt" is found in "beta" and in "alphabet" (b, then t), while "gamma" has no b. One matching
    // text per item is enough, so the empty one does no harm.
    expect(fuzzyFilter(items, 'bt', item => ['', item])).toEqual(['beta', 'alphabet'])
  })

  it('finds the empty text anywhere and nothing in an empty text', () => {
    expect([isSubsequence('', ''), isSubsequence('a', '')]).toEqual([true, false])
  })
})

describe('tag lists', () => {
  it('hold every tag once, in one form', () => {
    const tags = ['blue']
    expect(normalizeTagList(['A', 'a', ' ', 'b'])).toEqual(['a', 'b'])
    expect(addNormalizedTag(tags, ' Blue ')).toBe(tags)
    expect(addNormalizedTag(['red'], ' Blue ')).toEqual(['red', 'blue'])
  })
})
