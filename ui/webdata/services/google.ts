/*
 * Searches with Google's Custom Search API, which needs both a key and an engine id. The pages are
 * fetched at the same time and put together in their order, so one failing page fails the search.
 */
import type { SearchService } from './searchService.ts'
import { addressOf } from '#shared/addresses.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { resultCount } from '../searchInfo.ts'
import { findCredentials } from './credentials.ts'
import { requestJson } from './requestJson.ts'
import { collectPagedResults, listOf, normaliseRTDResults } from './searchService.ts'

const PAGE_SIZE = 10

export const searchGoogle: SearchService = async (query, { maxResults }, signal) => {
  const { apiKey, cseId } = await findCredentials('google-api')
  if (!apiKey || !cseId)
    throw new Error(t('rtd.errors.googleMissing'))
  const count = resultCount(maxResults)
  const found = await collectPagedResults(Math.ceil(count / PAGE_SIZE), async (page) => {
    // The service counts results from 1. For 25 results the third page has start 20, so it asks
    // for the 5 from number 21 on.
    const start = page * PAGE_SIZE
    const params = new URLSearchParams({ q: query, key: apiKey, cx: cseId, num: String(Math.min(PAGE_SIZE, count - start)), start: String(start + 1) })
    const { items } = await requestJson<{ items?: unknown }>({
      service: 'Google CSE',
      address: `${addressOf('googleSearchApi')}/customsearch/v1?${params}`,
      signal,
    })
    // A link that cannot be parsed gives no domain here, and normaliseRTDResults then decides
    // about it.
    return listOf(items).map(({ title, link, snippet }) => ({ title, url: link, snippet, domain: URL.parse(String(link))?.hostname }))
  })
  return normaliseRTDResults(found, count)
}
