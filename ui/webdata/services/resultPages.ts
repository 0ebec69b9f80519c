/*
 * Searches by reading the result pages of a search engine through searchWithScraper. Google is
 * read in several pages at the same time, any other engine in one call for the full number.
 */
import type { SearchService } from './searchService.ts'
import { searchWithScraper } from '../resultPages/searchWithScraper.ts'
import { resultCount } from '../searchInfo.ts'
import { collectPagedResults, normaliseRTDResults } from './searchService.ts'

const PAGE_SIZE = 10

/** The result pages of search engines, as a browser shows them: no key is needed. */
export const searchResultPages: SearchService = async (query, info, signal) => {
  const engine = info.searchProviderId ?? 'google'
  const count = resultCount(info.maxResults)
  if (engine !== 'google')
    return normaliseRTDResults(await searchWithScraper(engine, { query, info, num: count }, signal), count)
  // For 25 results, three pages of 10 start at 0, 10 and 20, and the surplus is cut. For 5, one
  // page of 5 is enough.
  const num = Math.min(PAGE_SIZE, count)
  return normaliseRTDResults(
    await collectPagedResults(Math.ceil(count / num), page => searchWithScraper(engine, { query, info, num, start: page * num }, signal)),
    count,
  )
}
