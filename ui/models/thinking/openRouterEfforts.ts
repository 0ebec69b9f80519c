import { resolveGeminiThinkingLevels } from './geminiThinkingLevels.ts'
import { REASONING_EFFORTS } from './supportedReasoningEfforts.ts'

/** The least that a model must think; nothing when it can do without. Models chosen long ago have no efforts beside them. */
export function leastOpenRouterEffort(modelId: string, supported: readonly string[] | null | undefined): string | undefined {
  const efforts = supported?.length ? supported : resolveGeminiThinkingLevels(modelId)?.supportedThinkingLevels ?? []
  return efforts.includes('none') ? undefined : REASONING_EFFORTS.find(effort => efforts.includes(effort))
}
