/**
 * Names a category for a tool and finds the icon for it; categoryWords is searched from the top,
 * so its order decides between several matches.
 */
const categoryWords: [string, string[]][] = [
  ['Data', ['database', 'sqlite', 'mysql', 'postgres', 'sql']],
  ['Development', ['git', 'filesystem', 'macos']],
  ['Search & Web', ['search', 'fetch', 'maps', 'drive', 'youtube']],
]

const categoryIcons: Record<string, string> = {
  'Data': 'tabler:database',
  'Development': 'tabler:code',
  'Finance': 'tabler:coins',
  'News': 'tabler:news',
  'Planning': 'tabler:calendar-event',
  'Research': 'tabler:flask',
  'Search & Web': 'tabler:world-search',
  'Travel': 'tabler:plane',
}

/** By its first tag, else by what its name and notes speak of. */
export function guessToolCategory({ name, notes, tags }: { name: string, notes?: string | null, tags?: readonly string[] | null }): string {
  // Only the first letter is raised: 'travel' becomes 'Travel', which must match a key of
  // categoryIcons exactly to get its icon.
  const tag = tags?.[0]
  if (tag)
    return tag === 'dev' ? 'Development' : tag.charAt(0).toUpperCase() + tag.slice(1)
  const text = `${name} ${notes ?? ''}`.toLocaleLowerCase()
  // 'Postgres search' gives Data, as that entry comes before Search & Web.
  return categoryWords.find(([, words]) => words.some(word => text.includes(word)))?.[0] ?? 'Tools'
}

export const toolCategoryIcon = (category: string): string => categoryIcons[category] ?? 'tabler:tool'
