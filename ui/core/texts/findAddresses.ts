const BARE = /^[\w-]+(?:\.[\w-]+)+(?:[/:?#]|$)/

/**
 * The addresses of pages in a text, each once. A comma within one belongs to it, as newspapers have them.
 * Whoever types into a field for addresses may leave "https://" out.
 */
export function findAddresses(text: string, { isField = false } = {}): string[] {
  const parts = text.split(/\s+/).flatMap(word => word.split(/,+(?=https?:|www\.|$)/i)).filter(Boolean)
  const urls = parts.flatMap(part => URL.parse(isField && BARE.test(part) ? `https://${part}` : part) ?? [])
  return [...new Set(urls.filter(({ protocol }) => protocol === 'https:' || protocol === 'http:').map(({ href }) => href))]
}
