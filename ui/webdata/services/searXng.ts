/*
 * Searches with a SearXNG server whose address the split or the stored settings name. Each page is
 * sent as a form, and the pages are fetched at the same time. While they arrive, the engines that
 * gave no answer are collected, to explain a search that found nothing.
 */
import type { SearchService } from './searchService.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList } from '#ui/core/i18n/languageFormats.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { resultCount } from '../searchInfo.ts'
import { findCredentials } from './credentials.ts'
import { requestJson } from './requestJson.ts'
import { collectPagedResults, listOf, normaliseRTDResults } from './searchService.ts'

const PAGE_SIZE = 10

export const searchSearXng: SearchService = async (query, { searXngParams = {}, maxResults }, signal) => {
  // The settings hold what the split does not set itself.
  const stored = await findCredentials('searXng')
  // Blank fields of the split fall back to the stored ones. Slashes at the end go, because the
  // path is appended with its own.
  const endpoint = (searXngParams.endpoint || stored.endpoint)?.replace(/\/+$/, '')
  const engines = searXngParams.engines || stored.engines
  if (!endpoint)
    throw new Error(t('rtd.errors.endpointMissing'))
  const extraParams = tryParseJson(searXngParams.extraParams || stored.extraParams) ?? {}
  // Only texts are passed on: of {"language":"de","safesearch":1}, the language alone reaches the
  // server.
  const texts = Object.entries(extraParams).filter((entry): entry is [string, string] => typeof entry[1] === 'string')
  const count = resultCount(maxResults)
  /** Engines that gave no answer, each with its reason. */
  const silentEngines = new Set<string>()
  const found = await collectPagedResults(Math.ceil(count / PAGE_SIZE), async (page) => {
    // The order of the members matters: extra parameters can replace the query, the format and the
    // engines, but not the page number or the number of results.
    const { results, unresponsive_engines: silent } = await requestJson<{ results?: unknown, unresponsive_engines?: unknown }>({
      service: 'SearXNG',
      address: `${endpoint}/search`,
      body: new URLSearchParams({
        q: query,
        format: 'json',
        ...engines && { engines },
        ...Object.fromEntries(texts),
        pageno: String(page + 1),
        results: String(PAGE_SIZE),
      }),
      signal,
    })
      .catch((error: Error & { status?: number }) => {
        // Without further settings, SearXNG answers only browsers.
        throw error.status === 403 ? new Error(t('rtd.errors.searXngRefused'), { cause: error }) : error
      })
    // An entry is a pair such as ["brave", "Suspended"], which becomes "brave: Suspended". The set
    // keeps an engine that several pages report from being named twice.
    listOf(silent).forEach(engine => silentEngines.add(Object.values(engine).join(': ')))
    return listOf(results).map(({ title, url, content }) => ({ title, url, snippet: content }))
  })
  // As soon as any page has results, silent engines are no reason to fail.
  if (found.length === 0 && silentEngines.size > 0)
    throw new Error(t('noted', { text: t('rtd.noSources'), note: formatList([...silentEngines]) }))
  return normaliseRTDResults(found, count)
}
