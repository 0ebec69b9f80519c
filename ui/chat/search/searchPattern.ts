export interface SearchOptions { matchCase: boolean, wholeWords: boolean, regex: boolean }

/** What a query looks for; nothing for an empty query and for an expression that does not compile. */
export function createSearchPattern(query: string, { matchCase, wholeWords, regex }: SearchOptions): RegExp | undefined {
  if (!query)
    return undefined
  const source = regex ? query : query.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
  try {
    return new RegExp(wholeWords ? `(?<![\\p{L}\\p{N}_])(?:${source})(?![\\p{L}\\p{N}_])` : source, matchCase ? 'gu' : 'giu')
  }
  catch {
    return undefined
  }
}

/** Where the pattern matches, from the start. Matches of nothing do not count. */
export function findMatches(text: string, pattern: RegExp): { start: number, end: number }[] {
  return [...text.matchAll(pattern)].flatMap(({ index, 0: match }) => match ? [{ start: index, end: index + match.length }] : [])
}
