/*
 * Checks how matches are marked in a found text and how found prompts are ordered. Marked pieces
 * are joined into one string with brackets around the matches, so a case can be read at a glance.
 */
import type { PromptsLibraryPromptRow } from '#ui/data/schema/schema.ts'
import { describe, expect, it } from 'vitest'
import { markMatches, toSearchPattern } from './searchExcerpt.ts'
import { usePromptSearch } from './usePromptSearch.ts'

const show = (text: string, query: string) => markMatches(text, toSearchPattern(query)).map(piece => piece.isMatch ? `[${piece.text}]` : piece.text).join('')

describe('a found text', () => {
  // "report read" does not occur as a phrase, so its words are marked singly. A lone asterisk
  // leaves no words and marks nothing. "İ" grows when lowercased, so positions taken from a
  // lowercased copy would be off.
  it.each([
    ['Weekly report', 'REPORT', 'Weekly [report]'],
    ['a.b axb', 'a.b', '[a.b] axb'],
    ['read the report', 'report read', '[read] the [report]'],
    ['plain', '*', 'plain'],
    ['plain', 'other', 'plain'],
    ['İ İ word', 'word', 'İ İ [word]'],
  ])('"%s" searched for "%s"', (text, query, expected) => {
    expect(show(text, query)).toBe(expected)
  })

  it('is cut around its first match when it is long', () => {
    // 400 characters with the match at 200: the cut runs from 140 to 264, which leaves 60 on
    // either side.
    const text = `${'a'.repeat(200)}word${'b'.repeat(196)}`
    expect(show(text, 'word*')).toBe(`...${'a'.repeat(60)}[word]${'b'.repeat(60)}...`)
    expect(show(`word${'b'.repeat(196)}`, 'word')).toBe(`[word]${'b'.repeat(60)}...`)
  })
})

it('finds every word anywhere, titles first, and begins with what was used last', () => {
  const prompt = (id: string, title: string, text: string, more: Partial<PromptsLibraryPromptRow> = {}) => ({ id, title, text, lastUsedAt: null, isBookmarked: false, ...more }) as PromptsLibraryPromptRow
  const prompts = [
    prompt('1', 'Commit', 'Write it for the git change'),
    prompt('2', 'Quick', 'Change', { isBookmarked: true }),
    prompt('3', 'Old commit', 'change', { lastUsedAt: '2026-01-01 00:00:00' }),
    prompt('4', 'Git change', '', { lastUsedAt: '2026-02-01 00:00:00' }),
  ]
  // A blank query keeps all four, ordered by last use and then bookmark. For "commit " the prompt
  // with exactly that title comes before the one used more recently.
  const found = (query: string) => usePromptSearch(prompts, query).value.map(({ id }) => id)
  expect(found(' ')).toEqual(['4', '3', '2', '1'])
  expect(found('CHANGE git')).toEqual(['4', '1'])
  expect(found('commit ')).toEqual(['1', '3'])
  expect(found('chang*')).toEqual(['4', '3', '2', '1'])
  expect(found('nothing')).toEqual([])
})
