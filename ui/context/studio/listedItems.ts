/*
 * Decides which attachments the list shows and in what order. listItems first settles where the
 * rows come from: a search, one of the fixed views or the open folder. The same type and metadata
 * filters apply to each of these, and sorting comes last. Rows are never changed, and each call
 * returns a new array.
 */
import type { AttachmentRow, AttachmentType } from '#ui/data/schema/schema.ts'
import { holdsWords } from '#shared/searchWords.ts'
import { compareNames } from '#ui/core/texts/compareNames.ts'

/** What stands above the folders; a folder's own address is its id. */
export const VIEWS = [
  { key: 'all', label: 'studio3.context.views.allItems', icon: 'tabler:paperclip' },
  { key: 'recents', label: 'studio3.context.views.recents', icon: 'tabler:clock' },
  { key: 'favorites', label: 'studio3.context.views.favorites', icon: 'tabler:star' },
] as const

export interface ListSettings {
  type: AttachmentType | 'all'
  metadata: 'all' | 'generated' | 'missing'
  sortBy: 'name' | 'createdAt' | 'updatedAt'
  direction: 'asc' | 'desc'
}
export const DEFAULT_LIST_SETTINGS: ListSettings = { type: 'all', metadata: 'all', sortBy: 'createdAt', direction: 'desc' }

const MAX_RECENTS = 50

export const isStarred = ({ extras }: Pick<AttachmentRow, 'extras'>): boolean => extras?.isStarred === true
/**
 * A row that was never updated counts from its creation; one without either date gets '' and sorts
 * as the oldest.
 */
const lastChange = ({ updatedAt, createdAt }: AttachmentRow) => updatedAt ?? createdAt ?? ''

function compareBy(sortBy: ListSettings['sortBy']): (a: AttachmentRow, b: AttachmentRow) => number {
  if (sortBy === 'name')
    return compareNames
  const timeOf = sortBy === 'updatedAt' ? lastChange : ({ createdAt }: AttachmentRow) => createdAt ?? ''
  // Times are compared as plain strings, which is right only while they share one format that
  // sorts by time.
  return (a, b) => timeOf(a) < timeOf(b) ? -1 : timeOf(a) > timeOf(b) ? 1 : 0
}

function sortItems(rows: readonly AttachmentRow[], { sortBy, direction }: Pick<ListSettings, 'sortBy' | 'direction'>): AttachmentRow[] {
  const compare = compareBy(sortBy)
  // Swapping the arguments, unlike reversing the result, keeps rows that compare equal in their
  // given order.
  return rows.toSorted(direction === 'asc' ? compare : (a, b) => compare(b, a))
}

function matches({ name, shortDescription, longDescription, tags, metadata }: AttachmentRow, search: string): boolean {
  // The line breaks keep the end of one field from running into the start of the next; missing
  // fields add only an empty line.
  return holdsWords([name, shortDescription, longDescription, tags?.join(' '), metadata?.url].join('\n'), search)
}

interface ListQuery {
  items: readonly AttachmentRow[]
  /** The items of the open folder. */
  inFolder: readonly AttachmentRow[]
  section: string
  /** Looks through the whole library, whatever is open. */
  search: string
  settings: ListSettings
  /** The types to choose from for another screen. */
  offered?: readonly AttachmentType[]
}

/** What the list shows, in its order. */
export function listItems({ items, inFolder, section, search, settings, offered }: ListQuery): AttachmentRow[] {
  // With 'missing', a processed row gives true === false and drops out, while a row with any other
  // status stays.
  const isAsked = (row: AttachmentRow) => (settings.type === 'all' || row.type === settings.type)
    && (!offered || offered.includes(row.type))
    && (settings.metadata === 'all' || (row.processingStatus === 'processed') === (settings.metadata === 'generated'))
  if (search.trim())
    return sortItems(items.filter(row => isAsked(row) && matches(row, search)), settings)
  // Recents ignore the chosen order. The filters run before the cut, so up to 50 matching rows
  // remain rather than the matches among the latest 50.
  if (section === 'recents')
    return sortItems(items.filter(isAsked), { sortBy: 'updatedAt', direction: 'desc' }).slice(0, MAX_RECENTS)
  if (section === 'favorites')
    return sortItems(items.filter(row => isStarred(row) && isAsked(row)), settings)
  return sortItems((section === 'all' ? items : inFolder).filter(isAsked), settings)
}
