/*
 * Searches the web with Brave by way of the desktop process, one page after the other, until
 * enough different results are there. Each page goes through ask, which sends at once until the
 * service first refuses with status 429. From then on the shared takesTurns puts the requests of
 * all searches into one queue, each after a pause. What comes back is normalised and cut to the
 * number wanted.
 */
import type { BraveSearchRequest } from '#shared/channels/webdata.ts'
import type { FoundPage, SearchService } from './searchService.ts'
import { promiseTimeout } from '@vueuse/core'
import { createOrder } from '#shared/createOrder.ts'
import { untilAborted } from '#shared/untilAborted.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { askDesktop } from '../askDesktop.ts'
import { resultCount } from '../searchInfo.ts'
import { findCredentials } from './credentials.ts'
import { listOf, normaliseRTDResults } from './searchService.ts'

const PAGE_SIZE = 20
const MAX_PAGES = 10
/** Some plans take one request a second. */
const PAUSE_MS = 1100

const inTurn = createOrder()
/** Whether the service has refused a request as too soon. Most plans take many at once. */
let takesTurns = false

async function ask(request: BraveSearchRequest, signal: AbortSignal): Promise<unknown> {
  const send = () => askDesktop('rtd:braveSearch', request, signal)
  if (!takesTurns) {
    try {
      return await send()
    }
    catch (error) {
      if (!(error as Error).message.includes('API error: 429'))
        throw error
      // Stays set for later searches too. The refused request does not fail: it goes on into the
      // queue below.
      takesTurns = true
    }
  }
  return untilAborted(inTurn(async () => {
    // A search stopped while it waited ends here, without the pause and without a request.
    signal.throwIfAborted()
    await promiseTimeout(PAUSE_MS)
    return send()
  }), signal)
}

export const searchBrave: SearchService = async (query, { maxResults, braveApiParams }, signal = new AbortController().signal) => {
  const { apiKey, options } = await findCredentials('brave-api')
  if (!apiKey)
    throw new Error(t('rtd.errors.keyMissing', { service: 'Brave' }))
  const count = resultCount(maxResults)
  // For 30 results: two pages of 20, cut to 30 at the end. The size stays the same for each page
  // because offset counts pages, not results.
  const pageSize = Math.min(PAGE_SIZE, count)
  const pageCount = Math.min(MAX_PAGES, Math.ceil(count / pageSize))
  const resultFilter = options.resultFilter ?? braveApiParams?.resultFilter
  const found: FoundPage[] = []
  for (let page = 0; page < pageCount; page++) {
    if (page > 0)
      await untilAborted(promiseTimeout(PAUSE_MS), signal)
    const answer = await ask({ fullQuery: query, apiKey, count: pageSize, offset: page, resultFilter }, signal).catch((error: Error) => {
      // A stopped search fails with its own reason, not as an unreachable service.
      signal.throwIfAborted()
      // The desktop process speaks English only. Behind the status stands what the service says.
      const status = /Brave API error: (.+)/s.exec(error.message)?.[1]
      throw new Error(status ? t('rtd.errors.braveRefused', { status }) : t('rtd.errors.unreachable', { service: 'Brave' }), { cause: error })
    })
    // Each kind of results has a list of its own.
    const lists = answer as Record<string, { results?: unknown } | undefined>
    // Without a filter, or with one that names no list in the answer, the web results are taken.
    const results = listOf((lists[resultFilter] ?? lists.web)?.results)
    found.push(...results.map(({ title, url, description }) => ({ title, url, snippet: description })))
    // Counted after normalising, as repeated addresses would otherwise end the search too early.
    if (results.length === 0 || normaliseRTDResults(found).length >= count)
      break
  }
  return normaliseRTDResults(found, count)
}
