/*
 * Checks for each overflow behaviour how many chips go in and how many must leave, in a window of
 * 10.
 */
import type { OverflowBehavior } from '../tables/engines.ts'
import { expect, it } from 'vitest'
import { decideContextOverflow } from './decideContextOverflow.ts'

// With 8 in use, 5 more make 13, so 3 leave. Of 15 only 10 fit, and all 8 leave.
it.each<[OverflowBehavior, active: number, incoming: number, status: string, inserted: number, truncated: number]>([
  ['silent-truncation', 8, 5, 'added', 5, 3],
  ['configurable', 8, 5, 'added', 5, 3],
  ['prompt-truncation', 8, 15, 'added', 10, 8],
  ['error-rejection', 8, 2, 'added', 2, 0],
  ['error-rejection', 8, 3, 'rejected', 0, 0],
  ['unbounded-growth', 8, 15, 'added', 15, 0],
  ['unbounded-growth', 8, 0, 'noop', 0, 0],
])('%s with %d of 10 chips in use and %d to come', (overflowBehavior, activeChips, incomingChips, status, chipsToInsert, chipsToTruncate) => {
  expect(decideContextOverflow({ activeChips, incomingChips, chipLimit: 10, overflowBehavior })).toEqual({ status, chipsToInsert, chipsToTruncate })
  // Without a window, no behaviour does anything.
  expect(decideContextOverflow({ activeChips: 0, incomingChips, chipLimit: 0, overflowBehavior }).status).toBe('noop')
})
