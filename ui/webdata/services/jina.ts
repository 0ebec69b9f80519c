/*
 * Searches with Jina, whose user keys live in a store of their own instead of the settings that
 * findCredentials reads. The pages are fetched at the same time, and the token budget is shared
 * out among the results wanted. A page beyond the last result counts as empty.
 */
import type { ServiceError } from './requestJson.ts'
import type { SearchService } from './searchService.ts'
import { addressOf } from '#shared/addresses.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useJinaApiKeysStore } from '../keys/jinaApiKeysStore.ts'
import { resultCount } from '../searchInfo.ts'
import { findCredentials } from './credentials.ts'
import { requestJson } from './requestJson.ts'
import { collectPagedResults, listOf, normaliseRTDResults } from './searchService.ts'

const PAGE_SIZE = 10
const MAX_PAGES = 5
/** The status by which Jina says that there are no more results. */
const NOTHING_FOUND = 42206
/** For all pages together: whole ones would overflow most models. */
const DEFAULT_TOKEN_BUDGET = 25_000

export const searchJina: SearchService = async (query, { maxResults, tokenBudget }, signal) => {
  const keys = useJinaApiKeysStore()
  await keys.ensureLoaded()
  // For Jina, findCredentials can give only a team's key. The user's keys must be loaded before
  // getValidKey is asked.
  const apiKey = (await findCredentials('jina')).apiKey ?? keys.getValidKey()
  if (!apiKey)
    throw new Error(t('rtd.errors.keyMissing', { service: 'Jina' }))
  const count = resultCount(maxResults, { byDefault: 30 })
  const found = await collectPagedResults(Math.min(MAX_PAGES, Math.ceil(count / PAGE_SIZE)), async (page) => {
    // Pages count from 1. With the default budget and 30 results, the token header says 25000 /
    // 30, rounded up to 834. A budget of 0 means the default.
    const { data } = await requestJson<{ data?: unknown }>({
      service: 'Jina',
      address: `${addressOf('jinaSearch')}/${encodeURIComponent(query)}?page=${page + 1}`,
      headers: {
        'Accept': 'application/json',
        'Authorization': `Bearer ${apiKey}`,
        'X-Retain-Images': 'none',
        'X-Max-Tokens': String(Math.ceil((tokenBudget || DEFAULT_TOKEN_BUDGET) / count)),
      },
      signal,
    }).catch((error: ServiceError) => {
      // Without this, one page past the end would fail the whole search, with the results of the
      // other pages.
      if ((error.answer as { status?: unknown } | undefined)?.status === NOTHING_FOUND)
        return { data: [] }
      throw error
    })
    return listOf(data).map(({ title, url, content }) => ({ title, url, snippet: content }))
  })
  return normaliseRTDResults(found, count)
}
