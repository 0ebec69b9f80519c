/*
 * Splits a query into lower-case words and keeps the texts in which each word is found, either by
 * holdsWords or as letters in the right order. Both returned matchers share matchesTerms, so a
 * single text and a list are judged alike.
 */
import { holdsWords } from '#shared/searchWords.ts'

/** Tolerant text search: every word of the query must occur, as it is or with letters left out. */
export function useFuzzySearch() {
  const normalizeSearchString = (text: string | null | undefined): string => text?.trim().toLowerCase() ?? ''

  // Walks the haystack once and moves on in the needle at each hit: "bt" in "beta" takes b at 0
  // and t at 2. Case counts here, so callers lower both sides first.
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
    return terms.every(term => holdsWords(text, term) || isSubsequence(term, normalized))
  }

  function fuzzyFilter<Item>(items: Item[], query: string, getText: (item: Item) => string | string[]): Item[] {
    // Split once for the whole list, not anew for each item.
    const terms = termsOf(query)
    return terms.length ? items.filter(item => [getText(item)].flat().some(text => matchesTerms(text, terms))) : items
  }

  return {
    isSubsequence,
    fuzzySearchMatch: (text: string | null | undefined, query: string): boolean => matchesTerms(text, termsOf(query)),
    fuzzyFilter,
  }
}
