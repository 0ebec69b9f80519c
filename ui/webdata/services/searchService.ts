import type { RTDSource } from '#ui/data/schema/selections.ts'
import type { SearchInfo } from '../searchInfo.ts'
import { generateId } from '#ui/core/generateId.ts'
import { domainFromURL, toSafeLinkHref } from '#ui/core/texts/webAddresses.ts'

/** Asks one service. Throws what went wrong in words for the user. */
export type SearchService = (query: string, info: SearchInfo, signal?: AbortSignal) => Promise<RTDSource[]>

/** A result as a service or a result page names it; nothing of it is certain. */
export type FoundPage = Partial<Record<'url' | 'title' | 'snippet' | 'domain' | 'favicon' | 'displayedLink' | 'siteName', unknown>>

const textOf = (value: unknown): string | undefined => typeof value === 'string' && value.trim() ? value.trim() : undefined

/** The pages of the web among the results, each once and in their order. */
export function normaliseRTDResults(found: readonly FoundPage[], limit?: number): RTDSource[] {
  const sources = new Map<string, RTDSource>()
  for (const page of found) {
    const url = toSafeLinkHref(textOf(page.url))
    if (!url || sources.has(url))
      continue
    sources.set(url, {
      id: generateId(),
      title: textOf(page.title) ?? url,
      url,
      domain: textOf(page.domain) ?? domainFromURL(url) ?? url,
      snippet: textOf(page.snippet),
      isSelected: true,
      favicon: textOf(page.favicon),
      displayedLink: textOf(page.displayedLink),
      siteName: textOf(page.siteName),
    })
  }
  return [...sources.values()].slice(0, limit)
}

/** The list at a place of an answer; services leave it out when they find nothing. */
export const listOf = (list: unknown): Record<string, unknown>[] => Array.isArray(list) ? list.filter(item => typeof item === 'object' && item !== null) : []

/** All pages of a search at once, in their order. One that fails fails the search. */
export async function collectPagedResults(pageCount: number, fetchPage: (page: number) => Promise<readonly FoundPage[]>): Promise<FoundPage[]> {
  return (await Promise.all(Array.from({ length: pageCount }, (_, page) => fetchPage(page)))).flat()
}
