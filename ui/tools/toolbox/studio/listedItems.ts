/*
 * Filters toolbox items by search words, then sorts them; the default order keeps the sequence in
 * which they came in.
 */
import type { ToolRow } from '#ui/data/schema/schema.ts'
import type { SortOrder } from '#ui/kit/search/FilterSortSearch.vue'
import type { ToolboxItem } from '../toolboxSections.ts'
import { holdsWords } from '#shared/searchWords.ts'
import { compareTexts } from '#ui/core/texts/compareNames.ts'
import { modeOf } from '../../liveContexts/placeholders.ts'

export interface ListSettings { view: 'cards' | 'list', sortBy: string, sortOrder: SortOrder }

/**
 * Undefined for an item with neither payload nor toolId; join turns that, like null notes, into
 * empty text.
 */
const addressOf = (item: ToolboxItem) => 'payload' in item ? item.payload.url : (item as Partial<ToolRow>).toolId

/** Found by name, notes, ID or address. */
export function listItems<Item extends ToolboxItem>(items: readonly Item[], search: string, { sortBy, sortOrder }: ListSettings): Item[] {
  const found = items.filter(item => holdsWords([item.name, item.notes, addressOf(item)].join(' '), search))
  if (sortOrder === 'default')
    return found
  // Sorting by mode falls back to the name for items without a payload.
  const keyOf = (item: Item) => sortBy === 'createdAt' ? item.createdAt : sortBy === 'mode' && 'payload' in item ? modeOf(item) : item.name
  const sign = sortOrder === 'asc' ? 1 : -1
  return found.toSorted((a, b) => sign * compareTexts(keyOf(a), keyOf(b)))
}
