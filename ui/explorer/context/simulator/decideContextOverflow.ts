/*
 * Decides from plain counts whether incoming chips are refused, added, or added at the cost of the
 * oldest. It changes nothing itself; the caller carries out the decision.
 */
import type { OverflowBehavior } from '../tables/engines.ts'

export interface OverflowDecision { status: 'noop' | 'rejected' | 'added', chipsToInsert: number, chipsToTruncate: number }

/** What an engine does with the next part of a request, counted in chips. */
export function decideContextOverflow(
  { activeChips, incomingChips, chipLimit, overflowBehavior }: {
    activeChips: number
    incomingChips: number
    chipLimit: number
    overflowBehavior: OverflowBehavior
  },
): OverflowDecision {
  if (chipLimit <= 0 || incomingChips <= 0)
    return { status: 'noop', chipsToInsert: 0, chipsToTruncate: 0 }
  // Filling the window exactly is allowed: at 8 of 10, 2 chips pass and 3 are refused as a whole.
  if (overflowBehavior === 'error-rejection' && activeChips + incomingChips > chipLimit)
    return { status: 'rejected', chipsToInsert: 0, chipsToTruncate: 0 }
  if (overflowBehavior === 'error-rejection' || overflowBehavior === 'unbounded-growth')
    return { status: 'added', chipsToInsert: incomingChips, chipsToTruncate: 0 }
  // A part larger than the window is cut to its size.
  const chipsToInsert = Math.min(incomingChips, chipLimit)
  return { status: 'added', chipsToInsert, chipsToTruncate: Math.max(0, activeChips + chipsToInsert - chipLimit) }
}
