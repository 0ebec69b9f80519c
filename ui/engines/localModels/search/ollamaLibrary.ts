/*
 * Searches the web page of Ollama's library and turns each link to a model into a `PublicModel`.
 * Name, description, count and sizes are read from within the link, and a part that is absent
 * becomes an empty text or 0.
 */
import type { PublicModel } from './publicModels.ts'
import { addressOf } from '#shared/addresses.ts'
import { getDesktopFetch } from '#ui/core/network/desktopFetch.ts'
import { DEFAULT_TIMEOUT_MS } from '#ui/core/network/timeouts.ts'

const MULTIPLES: Record<string, number> = { K: 1e3, M: 1e6, B: 1e9 }

/** "4.1M" as a number. */
function readCount(text: string): number {
  // "12.5K" gives 12.5 and K, so 12500; a text without digits gives 0.
  const [, amount = '0', unit = ''] = /([\d.]+)\s*([KMB]?)/.exec(text) ?? []
  return Math.round(Number(amount) * (MULTIPLES[unit] ?? 1))
}

export const libraryAddress = (name: string): string => `${addressOf('ollamaLibrary')}/library/${name}`

/** Models of Ollama's library, the most used first. It gives programs no list, so its page for readers is taken apart by the links to the models. */
export async function searchOllamaLibrary(query: string): Promise<PublicModel[]> {
  const response = await (getDesktopFetch() ?? fetch)(`${addressOf('ollamaLibrary')}/search?q=${encodeURIComponent(query)}`, {
    signal: AbortSignal.timeout(DEFAULT_TIMEOUT_MS),
  })
  // `fetch` does not reject on an error status, and an error page would otherwise pass for a
  // search without results.
  if (!response.ok)
    throw new Error(`Ollama's library answered with status ${response.status}`)
  const page = new DOMParser().parseFromString(await response.text(), 'text/html')
  const textOf = (element: Element | null) => element?.textContent?.trim() ?? ''
  // The attribute holds the path as written, while the property `href` would give a whole address.
  return [...page.querySelectorAll('a[href^="/library/"]')].map(link => ({
    id: link.getAttribute('href')!.slice('/library/'.length),
    format: 'ollama' as const,
    description: textOf(link.querySelector('p')),
    downloads: readCount(textOf(link.querySelector('[x-test-pull-count]'))),
    likes: 0,
    tags: ['latest', ...[...link.querySelectorAll('[x-test-size]')].map(textOf)],
  })).sort((a, b) => b.downloads - a.downloads)
}
