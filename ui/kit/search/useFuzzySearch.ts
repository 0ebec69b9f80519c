export interface HighlightSegment { text: string, match: boolean }

/** Tolerant text search: every word of the query must occur, as it is or with letters left out. */
export function useFuzzySearch({ caseSensitive = false, trim = true } = {}) {
  const fold = (text: string): string => caseSensitive ? text : text.toLowerCase()

  function normalizeSearchString(text: string | null | undefined): string {
    return fold(trim ? text?.trim() ?? '' : text ?? '')
  }

  function isSubsequence(needle: string, haystack: string): boolean {
    let found = 0
    for (let index = 0; index < haystack.length && found < needle.length; index++) {
      if (haystack[index] === needle[found])
        found++
    }
    return found === needle.length
  }

  const termsOf = (query: string): string[] => normalizeSearchString(query).split(/\s+/).filter(Boolean)

  const matchesTerms = (text: string | null | undefined, terms: string[]): boolean => {
    const normalized = normalizeSearchString(text)
    return terms.every(term => normalized.includes(term) || isSubsequence(term, normalized))
  }

  function fuzzyFilter<Item>(items: Item[], query: string, getText: (item: Item) => string | string[]): Item[] {
    const terms = termsOf(query)
    return terms.length ? items.filter(item => [getText(item)].flat().some(text => matchesTerms(text, terms))) : items
  }

  /** The text in pieces, the first occurrence of the first word marked. */
  function highlightMatches(text: string, query: string): HighlightSegment[] {
    const [term] = termsOf(query)
    const folded = fold(text)
    // Some letters grow when folded; their positions would not fit the text.
    const start = term && folded.length === text.length ? folded.indexOf(term) : -1
    if (!term || start < 0)
      return [{ text, match: false }]
    const end = start + term.length
    return [
      { text: text.slice(0, start), match: false },
      { text: text.slice(start, end), match: true },
      { text: text.slice(end), match: false },
    ]
  }

  return {
    normalizeSearchString,
    isSubsequence,
    fuzzySearchMatch: (text: string | null | undefined, query: string): boolean => matchesTerms(text, termsOf(query)),
    fuzzyFilter,
    highlightMatches,
  }
}
