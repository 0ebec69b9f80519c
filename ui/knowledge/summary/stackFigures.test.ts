/*
 * Checks the figures and words of the summary with small numbers that can be worked out by hand,
 * including the values on both sides of a limit.
 */
import { expect, it } from 'vitest'
import { formatDuration, kindFigures, privacyWords, timingSegments, totalFigures } from './stackFigures.ts'

// 1000 still reads as milliseconds, since seconds begin strictly above it.
it.each([[undefined, '0ms'], [0.4, '0ms'], [1000, '1000ms'], [1001, '1.00s'], [243_580, '243.58s']])('%s milliseconds read %s', (ms, text) => {
  expect(formatDuration(ms)).toBe(text)
})

it('adds up what the kinds of sources gave, the largest first', () => {
  const kinds = kindFigures({ breakdown: { notes: { count: 2, totalChunks: 3, availableChunks: 2, skippedChunks: 1 }, files: { count: 1, totalChunks: 9, availableChunks: 9, skippedChunks: 0 } } })
  expect(kinds.map(({ kind }) => kind)).toEqual(['files', 'notes'])
  expect(totalFigures(kinds)).toEqual({ count: 3, totalChunks: 12, availableChunks: 11, skippedChunks: 1 })
})

// In the second case the stages add up to 40 ms within a total of 20, so each is halved: 30 to 15
// and 10 to 5.
it.each([
  ['leaves out stages that took no time', { loadingItemsMs: 5, databaseWriteMs: 0, composingStackMs: 7 }, [5, 7]],
  ['shares out the time in which sources were read side by side', { loadingItemsMs: 30, embeddingChunksMs: 10, totalMs: 20 }, [15, 5]],
])('%s', (_, timings, values) => {
  expect(timingSegments(timings).map(({ value }) => value)).toEqual(values)
})

// 69.5 is rounded to 70 before its level is chosen. The slice takes the coverage and impact rows,
// so their places matter.
it.each([
  [69.5, 100, 85, '70%, partially protected', '15% shorter'],
  [100, 100, 60, '100%, well protected', '40% shorter: much was taken out'],
  [0, 0, 0, '0%, not scrubbed', 'As long as before'],
])('a coverage of %d with %d of %d characters left reads %s', (scrubCoveragePercentage, totalOriginalSize, totalScrubbedSize, coverage, impact) => {
  const words = privacyWords({ totalChunks: 1, scrubbedChunks: 1, unscrubbedChunks: 0, scrubCoveragePercentage, totalOriginalSize, totalScrubbedSize })
  expect(words.map(([, value]) => value).slice(1, 3)).toEqual([coverage, impact])
})
