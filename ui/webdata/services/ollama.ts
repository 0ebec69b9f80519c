/*
 * Searches with Ollama's cloud service in a single request, with the key from findCredentials.
 * There are no further pages, so the service's own limit is also the most that a search can bring.
 */
import type { SearchService } from './searchService.ts'
import { addressOf } from '#shared/addresses.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { OLLAMA_RESULTS_MAX, resultCount } from '../searchInfo.ts'
import { findCredentials } from './credentials.ts'
import { requestJson } from './requestJson.ts'
import { listOf, normaliseRTDResults } from './searchService.ts'

export const searchOllama: SearchService = async (query, { maxResults }, signal) => {
  const { apiKey } = await findCredentials('ollama')
  if (!apiKey)
    throw new Error(t('rtd.errors.keyMissing', { service: 'Ollama' }))
  // A wish for 30 results becomes 10 here, as the service would refuse more.
  const count = resultCount(maxResults, { max: OLLAMA_RESULTS_MAX })
  const { results } = await requestJson<{ results?: unknown }>({
    service: 'Ollama',
    address: `${addressOf('ollamaCloud')}/api/web_search`,
    headers: { Authorization: `Bearer ${apiKey}` },
    body: { query, max_results: count },
    signal,
  })
  // The description steps in only where content is missing altogether; an empty content leaves the
  // result without a snippet.
  return normaliseRTDResults(listOf(results).map(({ title, url, content, description }) => ({ title, url, snippet: content ?? description })), count)
}
