import type { Ref } from 'vue'
import type { ModelUsageInput } from './insightsLanguageModelUsage.ts'
import { defineStore } from 'pinia'
import { ref } from 'vue'
import { logInfo } from '#ui/core/log/log.ts'
import { fetchSpeedByDay, fetchTokensByDayAndModel, fetchUsageByDay, saveNewInsightsLanguageModelUsage } from './insightsLanguageModelUsage.ts'

/** What model calls used and cost, one record a call. */
export const useInsightsLanguageModelUsageStore = defineStore('insightsLanguageModelUsageStore', () => {
  const isFetchingSummaryData = ref(false)
  const isFetchingProviderData = ref(false)

  /** Charts show an empty period rather than an error. */
  const reader = <Q, T>(fetchRows: (query: Q) => Promise<T[]>, isFetching: Ref<boolean>, message: string) => async (query: Q): Promise<T[]> => {
    logInfo(message)
    isFetching.value = true
    const rows = await fetchRows(query).catch(() => [])
    isFetching.value = false
    return rows
  }

  return {
    isFetchingSummaryData,
    isFetchingProviderData,
    saveInsightsLanguageModelUsage(record: ModelUsageInput) {
      logInfo('Saving insights language model usage...')
      return saveNewInsightsLanguageModelUsage(record)
    },
    getInsightsLanguageModelUsageSummaryData: reader(fetchUsageByDay, isFetchingSummaryData, 'Getting insights language model summary data...'),
    getInsightsLanguageModelUsageProviderTokensProcessedData: reader(fetchTokensByDayAndModel, isFetchingProviderData, 'Getting insights provider tokens processed...'),
    getInsightsLanguageModelUsageProviderModelLatencyAndThroughputData: reader(fetchSpeedByDay, isFetchingProviderData, 'Getting insights provider model latency and throughput...'),
  }
})
