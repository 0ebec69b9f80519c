/*
 * Puts a query to Tavily and brings its results into the form that `normaliseRTDResults` gives.
 * Options that come with the credentials win over the split's own `tavilyParams`, and without a
 * key it throws before any request.
 */
import type { SearchService } from './searchService.ts'
import { addressOf } from '#shared/addresses.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { resultCount, TAVILY_RESULTS_MAX } from '../searchInfo.ts'
import { findCredentials } from './credentials.ts'
import { requestJson } from './requestJson.ts'
import { listOf, normaliseRTDResults } from './searchService.ts'

/** "a.com, site:b.com" as a list of domains. */
const domainsIn = (text = ''): string[] => text.split(/[\s,]+/).map(word => word.replace(/^site:/, '')).filter(word => word.includes('.'))

export const searchTavily: SearchService = async (query, { tavilyParams = {}, limitByDomain }, signal) => {
  const { apiKey, options } = await findCredentials('tavily')
  if (!apiKey)
    throw new Error(t('rtd.errors.keyMissing', { service: 'Tavily' }))
  // `??` lets a 0 from the options through to `resultCount`, while the `||` of the other options
  // also passes over an empty string.
  const count = resultCount(options.maxResults ?? tavilyParams.maxResults, { max: TAVILY_RESULTS_MAX })
  // Words without a dot are dropped: "a.com, site:b.com shop" gives a.com and b.com. An empty list
  // leaves `include_domains` undefined.
  const domains = domainsIn(limitByDomain)
  // 'any' counts as a choice: in the options it beats a 'week' of the split, and then no range is
  // sent.
  const timeRange = options.timeRange || tavilyParams.timeRange
  const { results } = await requestJson<{ results?: unknown }>({
    service: 'Tavily',
    address: `${addressOf('tavilyApi')}/search`,
    headers: { Authorization: `Bearer ${apiKey}` },
    body: {
      query,
      max_results: count,
      topic: options.topic || tavilyParams.topic || undefined,
      search_depth: options.searchDepth || tavilyParams.searchDepth || undefined,
      time_range: timeRange && timeRange !== 'any' ? timeRange : undefined,
      include_domains: domains.length > 0 ? domains : undefined,
    },
    signal,
  })
  return normaliseRTDResults(listOf(results).map(({ title, url, content }) => ({ title, url, snippet: content })), count)
}
