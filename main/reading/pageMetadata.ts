/*
 * Reads what a parsed page says of itself in its meta elements, and the links in its content. The
 * picture, the card and the links all pass their addresses through `resolve`, so results are
 * absolute, relative to the given base. What is missing, empty or no valid address becomes
 * undefined or is left out; nothing fails because of it.
 */
import type { SocialMetadata } from '#shared/web/webContent.ts'
import { isSamePage } from '#shared/web/isSamePage.ts'

const imageSelectors = {
  openGraph: ['meta[property="og:image:secure_url"]', 'meta[property="og:image"]', 'meta[name="og:image:secure_url"]', 'meta[name="og:image"]'],
  twitter: ['meta[name="twitter:image"]', 'meta[property="twitter:image"]', 'meta[name="twitter:image:src"]'],
}

const contentOf = (document: Document, selector: string) => document.querySelector(selector)?.getAttribute('content')?.trim()
/**
 * An empty `content` counts as missing, so the next selector gets its chance. Of several elements
 * that match one selector, only the first is looked at.
 */
const readMetaContent = (document: Document, selectors: string[]) => selectors.map(selector => contentOf(document, selector)).find(Boolean)
const resolve = (address: string | undefined, base: string) => address ? URL.parse(address, base)?.href : undefined

/** The page's preview picture. */
export function resolveDocumentThumbnailUrl(document: Document, base: string): string | undefined {
  // Each address is resolved before one is chosen, so a malformed one, or one that leads back to
  // the page, gives way to the next. The social card chooses first and resolves afterwards.
  return [...imageSelectors.openGraph.slice(0, 2), ...imageSelectors.twitter]
    .map(selector => resolve(contentOf(document, selector), base))
    .find(address => address !== undefined && !isSamePage(address, base))
}

/** What the page says of itself to those who link to it. */
export function resolveSocialMetadata(document: Document, base: string, network: 'openGraph' | 'twitter'): SocialMetadata | undefined {
  const prefix = network === 'openGraph' ? 'og:' : 'twitter:'
  const read = (name: string) => readMetaContent(document, [`meta[property="${prefix}${name}"]`, `meta[name="${prefix}${name}"]`])
  const card: SocialMetadata = {
    title: read('title'),
    description: read('description'),
    image: resolve(readMetaContent(document, imageSelectors[network]), base),
    url: resolve(read('url'), base),
  }
  return Object.values(card).some(value => value !== undefined) ? card : undefined
}

/** Label to address, in the order of the text. */
export function collectContentLinks(content: Element, base: string): Record<string, string> {
  const links = new Map<string, string>()
  for (const anchor of content.querySelectorAll('a[href]')) {
    const href = anchor.getAttribute('href')!.trim()
    const address = href && resolve(href, base)
    if (!address)
      continue
    const label = anchor.textContent!.replace(/\s+/g, ' ').trim() || `Link ${links.size + 1}`
    let free = label
    // Two links "More" to /a and /b become "More" and "More (2)". A further "More" to /b stops at
    // "More (2)", as the address is the same, and adds nothing.
    for (let count = 2; links.has(free) && links.get(free) !== address; count++)
      free = `${label} (${count})`
    links.set(free, address)
  }
  return Object.fromEntries(links)
}
