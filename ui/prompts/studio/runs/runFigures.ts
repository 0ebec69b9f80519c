/*
 * Turns the figures of one run into a single line of text. The cost is worked out first, from the
 * model registry and the token prices; then each figure becomes a segment, and the ones that are
 * unknown become empty strings that drop out before the rest is joined.
 */
import type { ShownRun } from './liveRunsStore.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { parseDatabaseTimestamp } from '#ui/data/timestamps.ts'
import { formatDurationSeconds } from '#ui/kit/format/dateTime.ts'
import { formatCost } from '#ui/kit/format/numbers.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useTokenCost } from '#ui/models/usage/useTokenCost.ts'

/** Nothing when the price or the tokens are not known. */
function costOf({ providerId, modelId, inputTokens, outputTokens, createdAt }: ShownRun): number {
  const provider = useLanguageModelsRegistryStore().findLanguageModelProvider({ providerId })
  // `== null` lets a count of 0 through to the calculation; a missing count gives a cost of 0,
  // which describeFigures leaves out.
  if (!provider || inputTokens == null || outputTokens == null)
    return 0
  const at = createdAt ? parseDatabaseTimestamp(createdAt) : undefined
  return useTokenCost()
    .calculateCostFromTokens({ providerType: provider.metadata.providerId, modelId, promptTokens: inputTokens, completionTokens: outputTokens, at })
    .totalCostInUSD
}

/** "6.2s · 412 in · 168 out · $0.0021", as far as it is known. */
export function describeFigures(run: ShownRun): string {
  const cost = costOf(run)
  // 6200 ms is handed on as 6.2 seconds. A cost of 0 is falsy, so no "$0" segment appears.
  return [
    run.latencyMs == null ? '' : formatDurationSeconds(run.latencyMs / 1000),
    run.inputTokens == null ? '' : t('promptStudio.runs.tokensIn', { count: run.inputTokens }),
    run.outputTokens == null ? '' : t('promptStudio.runs.tokensOut', { count: run.outputTokens }),
    cost ? formatCost(cost) : '',
  ].filter(Boolean).join(' · ')
}
