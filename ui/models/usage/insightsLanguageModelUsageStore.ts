/*
 * Gives components one place to save and read usage. It holds no state: each read queries the
 * database again, and nothing is cached between calls.
 */
import type { ModelUsageInput } from './insightsLanguageModelUsage.ts'
import { defineStore } from 'pinia'
import { logInfo } from '#ui/core/log/log.ts'
import { fetchSpeedByDay, fetchTokensByDayAndModel, fetchUsageByDay, saveNewInsightsLanguageModelUsage } from './insightsLanguageModelUsage.ts'

/** What model calls used and cost, one record a call. */
export const useInsightsLanguageModelUsageStore = defineStore('insightsLanguageModelUsageStore', () => {
  /** Charts show an empty period rather than an error. */
  const reader = <Q, T>(fetchRows: (query: Q) => Promise<T[]>, message: string) => (query: Q): Promise<T[]> => {
    logInfo(message)
    // The fetchers are async, so whatever goes wrong in them arrives as a rejection and ends here.
    // To the caller, a failed query looks like a period without calls.
    return fetchRows(query).catch(() => [])
  }

  return {
    // Failures are not swallowed here as they are for the readers: the Result goes back, and the
    // caller has to look at it.
    saveInsightsLanguageModelUsage(record: ModelUsageInput) {
      logInfo('Saving insights language model usage...')
      return saveNewInsightsLanguageModelUsage(record)
    },
    getInsightsLanguageModelUsageSummaryData: reader(fetchUsageByDay, 'Getting insights language model summary data...'),
    getInsightsLanguageModelUsageProviderTokensProcessedData: reader(fetchTokensByDayAndModel, 'Getting insights provider tokens processed...'),
    getInsightsLanguageModelUsageProviderModelLatencyAndThroughputData: reader(fetchSpeedByDay, 'Getting insights provider model latency and throughput...'),
  }
})
