import { expect, it } from 'vitest'
import { joinOpeningPrompt } from './openingPrompt.ts'

it('opens a split with its text and loses nothing that was typed', () => {
  expect(joinOpeningPrompt(undefined, 'Mine')).toBe('Mine')
  expect(joinOpeningPrompt('Review this.', '')).toBe('Review this.')
  // Another opening prompt replaces the earlier one, but not what the user has added to it.
  expect(joinOpeningPrompt('Translate this.', 'Review this.')).toBe('Translate this.')
  expect(joinOpeningPrompt('Shorten this.', 'Translate this. And mine')).toBe('Shorten this.\n\nAnd mine')
  expect(joinOpeningPrompt('Shorten this.', 'Shorten this. Please')).toBe('Shorten this. Please')
  expect(joinOpeningPrompt('Sum up ferry.txt.', '', true)).toBe('Sum up ferry.txt.')
  expect(joinOpeningPrompt('Translate this.', 'Sum up ferry.txt.')).toBe('Translate this.\n\nSum up ferry.txt.')
})
