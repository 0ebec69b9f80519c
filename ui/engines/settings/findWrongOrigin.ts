const ORIGIN = /^https?:\/\/[^\s/?#@]+$/i

/** The first entry of a list, separated by commas, that no browser would ever name as a page's origin. */
export function findWrongOrigin(list: string): string | undefined {
  return list.split(',').map(entry => entry.trim()).find(entry => entry !== '' && entry !== '*' && !ORIGIN.test(entry))
}
