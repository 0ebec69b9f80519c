/*
 * Checks the wording on both sides of the five-second limit and where minutes and hours begin to
 * show.
 */
import { expect, it } from 'vitest'
import { reasoningLabel } from './reasoningLabel.ts'

// 59,600 ms has no whole minute, and its 59.6 seconds round up to 60.
it.each([
  [undefined, 'Pondered briefly'],
  [4999, 'Pondered briefly'],
  [5000, 'Pondered for 5 seconds'],
  [59_600, 'Pondered for 60 seconds'],
  [65_000, 'Pondered for 1m 5s'],
  [3_600_000, 'Pondered for 1h 0m'],
  [62 * 60_000, 'Pondered for 1h 2m'],
])('names %s ms of thought "%s"', (milliseconds, label) => {
  expect(reasoningLabel(milliseconds)).toBe(label)
})
