import type { AddressName } from '#shared/addresses.ts'
import type { SearchPageAnswer, SearchPageRequest } from '#shared/channels/webdata.ts'
import type { SearchInfo } from '../searchInfo.ts'
import type { FoundPage } from '../services/searchService.ts'
import { addressOf } from '#shared/addresses.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logNotice } from '#ui/core/log/log.ts'
import { askDesktop } from '../askDesktop.ts'
import { readBraveResults, readEcosiaResults, readGoogleResults } from './readResults.ts'
import { makeSearchQuery } from './searchQuery.ts'

interface PageSearch {
  query: string
  info: SearchInfo
  num: number
  /** How many results to skip; Google only. */
  start?: number
}

/** Loads a result page as a browser shows it. `q` names the page. */
type FetchPage = (request: { q: string }, signal?: AbortSignal) => Promise<SearchPageAnswer>

const fromDesktop: FetchPage = (request, signal) => askDesktop('tools:search', request, signal)

/** Base64 knows bytes only, and a query may hold any letter. */
const encode = (request: SearchPageRequest): string => btoa(String.fromCharCode(...new TextEncoder().encode(JSON.stringify(request))))

async function loadPage(site: AddressName, searchParams: SearchPageRequest['searchParams'], fetchPage: FetchPage, signal?: AbortSignal): Promise<string> {
  const { status, body } = await fetchPage({ q: encode({ url: `${addressOf(site)}/search`, searchParams }) }, signal)
  // No page has come, or not in time.
  if (status === 500 || status === 404)
    throw new Error(t('rtd.errors.notLoaded'))
  if (status !== 200)
    throw new Error(t('rtd.errors.challenge'))
  return body
}

type Scraper = (search: PageSearch, fetchPage: FetchPage, signal?: AbortSignal) => Promise<FoundPage[]>

function parsed(engine: string, found: FoundPage[] | undefined): FoundPage[] {
  if (!found)
    throw new Error(t('rtd.errors.unreadable', { service: engine }))
  return found
}

const google: Scraper = async ({ query, info, num, start = 0 }, ...how) =>
  parsed('Google', readGoogleResults(await loadPage('googleSearch', { q: makeSearchQuery(query, info, true), num, start }, ...how)))

const brave: Scraper = async ({ query, info, num }, ...how) =>
  parsed('Brave', readBraveResults(await loadPage('braveSearch', { q: makeSearchQuery(query, info, false), num }, ...how)))

const ecosia: Scraper = async ({ query, info, num }, ...how) =>
  parsed('Ecosia', readEcosiaResults(await loadPage('ecosiaSearch', { q: makeSearchQuery(query, info, true), num }, ...how)))

const auto: Scraper = (search, fetchPage, signal) => google(search, fetchPage, signal).catch((error: Error) => {
  signal?.throwIfAborted()
  logNotice('Google gave no results, trying Brave', error.message)
  return brave(search, fetchPage, signal)
})

const scrapers: Record<string, Scraper> = { google, brave, ecosia, auto }

/**
 * Reads the results off the page of a search engine; throws when there are none to read.
 * Has no time limit of its own: the user may be solving the engine's challenge.
 */
export function searchWithScraper(engine: string, search: PageSearch, signal?: AbortSignal, fetchPage = fromDesktop): Promise<FoundPage[]> {
  const scraper = Object.hasOwn(scrapers, engine) && scrapers[engine]
  return scraper ? scraper(search, fetchPage, signal) : Promise.reject(new Error('Unsupported search provider'))
}
