import type { TokenUsage } from '#ui/data/schema/messageRecords.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { TokenCost } from '../../usage/useTokenCost.ts'
import type { PreparedModelCall } from '../prepareModelCall.ts'
import type { ReplyParts } from './replyParts.ts'
import type { ResponseTiming, StreamingMessageUpdate, StreamStatus } from './streamingMessageUpdate.ts'
import { useInsightsLanguageModelUsageStore } from '../../usage/insightsLanguageModelUsageStore.ts'
import { useTokenCost } from '../../usage/useTokenCost.ts'

type UpdateDetails = Partial<Omit<StreamingMessageUpdate, 'refId' | 'status' | 'parts' | 'extras' | 'stop'>>
export type Report = (status: StreamStatus, details?: UpdateDetails) => void

/** One call on its way, as its readers see it. */
export interface ModelRun {
  call: PreparedModelCall
  signal: AbortSignal
  replyParts: ReplyParts
  report: Report
  modelInfo: ModelInfo
  /** The message that is being filled. */
  streamingNodeId?: string
  usageSource?: { conversationId?: string, chatSplitId?: string }
}

/** Anthropic's texts begin anew at each citation, in the middle of sentences. */
export const tearsTexts = ({ call }: ModelRun): boolean => call.provider.metadata.providerId === 'anthropic'

/** Measures a run from now on, without the pauses for which the provider has asked. */
export function startResponseClock({ pauses }: Pick<PreparedModelCall, 'pauses'>) {
  const now = () => performance.now() - pauses.ms
  const startedAt = now()
  let firstTokenAt: number | undefined
  return {
    noteToken() {
      firstTokenAt ??= now()
    },
    read(completionTokens = 0): ResponseTiming {
      const total = (now() - startedAt) / 1000
      return {
        timeToFirstResponseInSec: firstTokenAt === undefined ? total : (firstTokenAt - startedAt) / 1000,
        totalTimeInSec: total,
        tokensPerSec: total > 0 ? completionTokens / total : 0,
      }
    },
  }
}

interface RunOutcome {
  usage?: TokenUsage
  /** What each request has used, where there were several: a vendor's price may depend on the length of each. */
  steps?: readonly TokenUsage[]
  timing: ResponseTiming
  modelIdInResponse?: string
}

/** Books what the run has cost; nobody waits for it. */
export function saveRunUsage({ call, modelInfo, usageSource }: ModelRun, { usage, steps = [], timing, modelIdInResponse }: RunOutcome): void {
  if (!usage)
    return
  const { promptTokens, completionTokens, totalTokens } = usage
  const providerType = call.provider.metadata.providerId
  const costs = (steps.length > 0 ? steps : [usage])
    .map(step => useTokenCost().calculateCostFromTokens({ providerType, modelId: modelInfo.id, modelIdInResponse, ...step }))
  const sumOf = (part: keyof TokenCost) => costs.reduce((sum, cost) => sum + cost[part], 0)
  void useInsightsLanguageModelUsageStore().saveInsightsLanguageModelUsage({
    providerId: modelInfo.providerId,
    modelId: modelInfo.id,
    providerType,
    promptTokens,
    completionTokens,
    totalTokens,
    inputCostInUSD: sumOf('inputCostInUSD'),
    outputCostInUSD: sumOf('outputCostInUSD'),
    totalCostInUSD: sumOf('totalCostInUSD'),
    ...timing,
    ...usageSource,
  })
}
