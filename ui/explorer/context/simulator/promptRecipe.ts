import { t } from '#ui/core/i18n/i18n.ts'

/** The request that the simulation sends. */
export interface PromptRecipe {
  systemPrompt: string
  userMessage: string
  /** Tokens of the conversation before the first message. */
  historyTokens: number
  outputTokens: number
  /** vLLM keeps only so many tokens of the prompt, the last ones; 0 keeps all. */
  truncatePromptTokens: number
}

export function createPromptRecipe(): PromptRecipe {
  return {
    systemPrompt: t('contextExplorer.prompt.sampleSystemPrompt'),
    userMessage: t('contextExplorer.prompt.sampleMessage'),
    historyTokens: 0,
    outputTokens: 512,
    truncatePromptTokens: 0,
  }
}

export interface RecipeTokens { system: number, history: number, user: number, output: number, truncatePrompt: number }

const estimateTokens = (text: string): number => Math.ceil(text.length / 3)
/** A field that was cleared holds nothing. */
const countOf = (value: unknown): number => Math.max(0, Number(value) || 0)

export function countRecipeTokens({ systemPrompt, userMessage, historyTokens, outputTokens, truncatePromptTokens }: PromptRecipe): RecipeTokens {
  return {
    system: estimateTokens(systemPrompt),
    history: countOf(historyTokens),
    user: estimateTokens(userMessage),
    output: countOf(outputTokens),
    truncatePrompt: countOf(truncatePromptTokens),
  }
}
