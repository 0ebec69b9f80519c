/*
 * Sums up the simulated chips by type, in chips and in tokens, and rates how full the window is.
 */
import type { ChipType, TokenChip } from './tokenChips.ts'
import { EXPLORER_TOKENS_PER_CHIP, toChips } from './tokenChips.ts'

export type BudgetStatus = 'ok' | 'tight' | 'over'

/**
 * Both bounds are exclusive. Of 16 chips, 13 are ok, 14 to 16 tight and 17 over.
 */
export const budgetStatus = (used: number, limit: number): BudgetStatus => used > limit ? 'over' : used > 0.85 * limit ? 'tight' : 'ok'

/** What the simulated window holds, by kind. */
export interface TokenBudget {
  limit: number
  used: number
  chips: Record<ChipType, number>
  tokens: Record<ChipType, number>
  /**
   * Judged in whole chips: at a limit of 4000, 16 chips use 4096 tokens but are still tight, not
   * over.
   */
  status: BudgetStatus
}

export function toTokenBudget(allChips: TokenChip[], limit: number): TokenBudget {
  const live = allChips.filter(({ exiting }) => !exiting)
  const countOf = (type: ChipType) => live.filter(chip => chip.type === type).length
  const chips = { system: countOf('system'), input: countOf('input'), output: countOf('output') }
  const tokensOf = (type: ChipType) => chips[type] * EXPLORER_TOKENS_PER_CHIP
  return {
    limit,
    used: live.length * EXPLORER_TOKENS_PER_CHIP,
    chips,
    tokens: { system: tokensOf('system'), input: tokensOf('input'), output: tokensOf('output') },
    status: budgetStatus(live.length, toChips(limit)),
  }
}
