import type { RouteLocationRaw } from 'vue-router'
import { holdsWords } from '#shared/searchWords.ts'
import { useFuzzySearch } from '../search/useFuzzySearch.ts'

/** A place that the search of a studio leads to. */
export interface ShellSearchItem {
  label: string
  description?: string
  /** Found by the search as well, but not shown. */
  words?: string
  to?: RouteLocationRaw
}

const { fuzzyFilter } = useFuzzySearch()

/** Items with all the words, those first that have them in their names. Only if there are none, a name may have further letters between those typed. */
export function searchItems<Item extends ShellSearchItem>(items: Item[], text: string): Item[] {
  const holds = (...texts: (string | undefined)[]) => holdsWords(texts.join(' '), text)
  const byName = items.filter(({ label }) => holds(label))
  const byText = items.filter(({ label, description, words }) => !holds(label) && holds(label, description, words))
  const literal = [...byName, ...byText]
  return literal.length ? literal : fuzzyFilter(items, text, ({ label }) => label)
}
