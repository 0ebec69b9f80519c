/*
 * Sorts a tool into a category and gives each category its icon and label. Categories are plain
 * strings, so a tag can bring one that has no entry in the tables; it then gets the general icon
 * and its own text as label.
 */
import { t } from '#ui/core/i18n/i18n.ts'

/**
 * The order counts, as the first row with a match wins: "search in mysql" is Data, not Search &
 * Web.
 */
const categoryWords: [string, string[]][] = [
  ['Data', ['database', 'sqlite', 'mysql', 'postgres', 'sql']],
  ['Development', ['git', 'filesystem', 'macos']],
  ['Search & Web', ['search', 'fetch', 'maps', 'drive', 'youtube']],
]

/**
 * The keys must equal what guessToolCategory returns, capitals included.
 */
const categoryLooks: Record<string, { icon: string, label: string }> = {
  'Data': { icon: 'tabler:database', label: 'toolbox.categories.data' },
  'Development': { icon: 'tabler:code', label: 'toolbox.categories.development' },
  'Finance': { icon: 'tabler:coins', label: 'toolbox.categories.finance' },
  'News': { icon: 'tabler:news', label: 'toolbox.categories.news' },
  'Planning': { icon: 'tabler:calendar-event', label: 'toolbox.categories.planning' },
  'Research': { icon: 'tabler:flask', label: 'toolbox.categories.research' },
  'Search & Web': { icon: 'tabler:world-search', label: 'toolbox.categories.searchAndWeb' },
  'Travel': { icon: 'tabler:plane', label: 'toolbox.categories.travel' },
}

/** Goes by the tool's first tag, else by words in its name and notes. */
export function guessToolCategory({ name, notes, tags }: { name: string, notes?: string | null, tags?: readonly string[] | null }): string {
  // Later tags play no part. 'dev' becomes Development and 'finance' becomes Finance, which has a
  // look of its own.
  const tag = tags?.[0]
  if (tag)
    return tag === 'dev' ? 'Development' : tag.charAt(0).toUpperCase() + tag.slice(1)
  const text = `${name} ${notes ?? ''}`.toLocaleLowerCase()
  // A word also counts inside a longer one, as postgres does in "postgresql". 'Tools' is missing
  // from the looks on purpose of the fallback: it gets the general icon.
  return categoryWords.find(([, words]) => words.some(word => text.includes(word)))?.[0] ?? 'Tools'
}

export const toolCategoryIcon = (category: string): string => categoryLooks[category]?.icon ?? 'tabler:tool'
/** A category that comes from a user's tag is shown as it is. */
export const toolCategoryLabel = (category: string): string => categoryLooks[category] ? t(categoryLooks[category].label) : category
