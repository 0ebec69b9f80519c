import type { RecipeTokens } from '../simulator/promptRecipe.ts'
import type { BudgetStatus } from '../simulator/tokenBudget.ts'
import { budgetStatus } from '../simulator/tokenBudget.ts'

/** What one request costs of the window. */
export interface TokenBreakdown extends Omit<RecipeTokens, 'truncatePrompt'> {
  promptTotal: number
  total: number
  limit: number
  remaining: number
  percent: number
  status: BudgetStatus
}

export function toTokenBreakdown({ system, history, user, output }: RecipeTokens, limit: number): TokenBreakdown {
  const promptTotal = system + history + user
  const total = promptTotal + output
  return {
    system,
    history,
    user,
    output,
    promptTotal,
    total,
    limit,
    remaining: limit - total,
    percent: limit > 0 ? 100 * total / limit : 0,
    status: budgetStatus(total, limit),
  }
}

/** The same after vLLM has cut the prompt. */
export interface VllmEffectiveBudget {
  keepPrompt: number
  droppedPrompt: number
  total: number
  remaining: number
  percent: number
  status: BudgetStatus
  roomForOutput: number
}

/** Without a cap, the whole prompt is sent. */
export function toVllmBudget({ promptTotal, output, limit }: TokenBreakdown, cap: number): VllmEffectiveBudget {
  const keepPrompt = cap > 0 ? Math.min(promptTotal, cap) : promptTotal
  const total = keepPrompt + output
  return {
    keepPrompt,
    droppedPrompt: promptTotal - keepPrompt,
    total,
    remaining: limit - total,
    percent: limit > 0 ? Math.min(140, 100 * total / limit) : 0,
    status: budgetStatus(total, limit),
    roomForOutput: limit - keepPrompt,
  }
}

/** Keeps what fits beside the answer, with something to spare. */
export const defaultPromptCap = ({ limit, output }: TokenBreakdown): number => limit > 0 ? Math.max(256, limit - output - 256) : 0
