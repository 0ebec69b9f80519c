/*
 * Turns the HTML of a search engine's result page into a list of found pages. Each reader parses
 * the text, picks entries by the engine's own markup, drops those that lack a needed part, and
 * then judges an empty outcome. An empty array means that the engine lists nothing, while
 * undefined means that the page could not be understood; `searchWithScraper` throws on the latter,
 * so the two must stay apart.
 */
import type { FoundPage } from '../services/searchService.ts'
import { addressOf } from '#shared/addresses.ts'

/**
 * A missing element gives an empty string, which lets callers fall back with `||`. Runs of white
 * space shrink to one space, so text laid out over several lines still reads as one.
 */
const textOf = (element: Element | null | undefined): string => element?.textContent.replace(/\s+/g, ' ').trim() ?? ''
const parse = (html: string): Document => new DOMParser().parseFromString(html, 'text/html')

/** Google's own links lead through a page of its own, or stay on its site. */
function googleTarget(href: string): string | undefined {
  // Relative links resolve against Google's address. `URL.parse` gives null instead of throwing,
  // so an unreadable link ends as undefined.
  const url = URL.parse(href, addressOf('googleSearch'))
  if (url?.origin !== URL.parse(addressOf('googleSearch'))?.origin)
    return url?.href
  return url?.pathname === '/url' ? url.searchParams.get('q') ?? url.searchParams.get('url') ?? undefined : undefined
}

/** Nothing when the page does not look like one that lists results, or lists some that cannot be read. */
export function readGoogleResults(html: string): FoundPage[] | undefined {
  const page = parse(html)
  const found = [...page.querySelectorAll('a[href]')].flatMap((link): FoundPage[] => {
    const url = googleTarget(link.getAttribute('href')!)
    // A link counts as a result only if it holds a heading; menus and other plain links drop out
    // here.
    const title = textOf(link.querySelector('h3'))
    if (!url || !title)
      return []
    const block = link.closest('.MjjYud, .tF2Cxc, .Gx5Zad, .g') ?? link.parentElement!
    return [{
      url,
      title,
      siteName: textOf(block.querySelector('.VuuXrf')),
      // Google changes the names of its classes: then the text beside the link is taken.
      snippet: textOf(block.querySelector('.VwiC3b, [data-sncf]')) || textOf(block).replace(textOf(link), ''),
      displayedLink: textOf(block.querySelector('cite')),
      favicon: block.querySelector('img.XNo5Ab')?.getAttribute('src'),
    }]
  })
  // `#search` without `#rso`, or an `#rso` without children, is an empty list. An `#rso` that has
  // children but yielded no result is one that cannot be read, so undefined is returned.
  const isEmptyList = page.querySelector('#search, #rso') !== null && !page.querySelector('#rso')?.childElementCount
  return found.length > 0 || isEmptyList ? found : undefined
}

/** A page without results must at least have their list: else it asks something. */
const listedIn = (page: Document, list: string, found: FoundPage[]): FoundPage[] | undefined => found.length > 0 || page.querySelector(list) ? found : undefined

export function readBraveResults(html: string): FoundPage[] | undefined {
  const page = parse(html)
  const found = [...page.querySelectorAll('.snippet')]
    .filter(block => !block.matches('.standalone, #llm-snippet') && !block.querySelector('.video-snippet'))
    .map((block) => {
      const title = block.querySelector('.title, .search-snippet-title')
      // Site name and favicon may be missing; an entry without address, title, snippet or
      // displayed link is dropped by the filter below.
      return {
        url: (block.querySelector('a.heading-serpresult[href]') ?? block.querySelector('a[href]'))?.getAttribute('href'),
        title: textOf(title) || title?.getAttribute('title')?.trim(),
        siteName: textOf(block.querySelector('.sitename, .site-name-content')),
        snippet: textOf(block.querySelector('.snippet-description, .generic-snippet .content')) || textOf(block.querySelector('.inline-qa-question')),
        displayedLink: textOf(block.querySelector('.snippet-url')),
        favicon: block.querySelector('img.favicon')?.getAttribute('src'),
      }
    })
    .filter(({ url, title, snippet, displayedLink }) => url && title && snippet && displayedLink)
  return listedIn(page, '#results', found)
}

/**
 * Finds the fields by `data-test-id` rather than by class, and requires the same four fields as
 * the Brave reader.
 */
export function readEcosiaResults(html: string): FoundPage[] | undefined {
  const page = parse(html)
  const found = [...page.querySelectorAll('[data-test-id="organic-result"]')]
    .map(block => ({
      url: block.querySelector('[data-test-id="result-link"]')?.getAttribute('href'),
      title: textOf(block.querySelector('[data-test-id="result-title"]')),
      siteName: textOf(block.querySelector('[data-test-id="result-source-name"] .result-source-name__label')),
      snippet: textOf(block.querySelector('[data-test-id="result-description"]')),
      displayedLink: textOf(block.querySelector('[data-test-id="result-source"]')),
      favicon: block.querySelector('[data-test-id="web-result-favicon"] img')?.getAttribute('src'),
    }))
    .filter(({ url, title, snippet, displayedLink }) => url && title && snippet && displayedLink)
  return listedIn(page, '[data-test-id="mainline"]', found)
}
