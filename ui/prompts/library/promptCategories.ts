/*
 * Gives ready-made prompts a category, an icon and a colour, and gives categories a label to show.
 * Where an entry has no category, one is guessed from its title and tags by means of a table of
 * terms. Colours are looked up by the category's exact English name, and labels are translated
 * only for a fixed set of names. Normalizing answers a new object and leaves the registry's entry
 * as it was.
 */
import type { RegistryPrompt } from '#registries/prompts.ts'
import { t } from '#ui/core/i18n/i18n.ts'

/**
 * Keys must match a category letter for letter, including case. A category added to categoryTerms
 * needs a colour here too, or its guessed icon has none.
 */
const categoryColors: Record<string, string> = {
  'Analysis': '#64748b',
  'Career': '#6366f1',
  'Coaching': '#10b981',
  'Coding': '#22c55e',
  'Compliance': '#dc2626',
  'Creative': '#a855f7',
  'Customer Success': '#10b981',
  'Customer Support': '#06b6d4',
  'Data': '#3b82f6',
  'Design': '#ec4899',
  'Entertainment': '#f59e0b',
  'Finance': '#eab308',
  'Food': '#f97316',
  'Health': '#ef4444',
  'Learning': '#8b5cf6',
  'Legal': '#7c3aed',
  'Marketing': '#f97316',
  'Operations': '#78716c',
  'Planning': '#eab308',
  'Product Management': '#14b8a6',
  'Productivity': '#14b8a6',
  'Quality': '#6366f1',
  'Recruiting': '#6366f1',
  'Research': '#64748b',
  'Sales': '#f97316',
  'Security': '#dc2626',
  'Travel': '#0f766e',
  'Writing': '#0ea5e9',
}

/** The first row with a word that occurs in title or tags decides. */
const categoryTerms: { terms: string[], category: string, icon: string }[] = [
  { terms: ['code', 'coding', 'program', 'developer', 'regex', 'debug', 'git', 'refactor', 'api'], category: 'Coding', icon: 'tabler:code' },
  { terms: ['sql', 'data', 'spreadsheet', 'excel', 'chart', 'statistic'], category: 'Data', icon: 'tabler:database' },
  { terms: ['security', 'vulnerab', 'privacy'], category: 'Security', icon: 'tabler:shield' },
  { terms: ['contract', 'legal', 'lawyer', 'terms of'], category: 'Legal', icon: 'tabler:gavel' },
  { terms: ['recruit', 'hiring', 'job post'], category: 'Recruiting', icon: 'tabler:user-search' },
  { terms: ['career', 'resume', 'cv ', 'cover letter', 'job'], category: 'Career', icon: 'tabler:briefcase' },
  { terms: ['support', 'complaint'], category: 'Customer Support', icon: 'tabler:headset' },
  { terms: ['marketing', 'campaign', 'seo', 'advert', 'social media'], category: 'Marketing', icon: 'tabler:speakerphone' },
  { terms: ['sales', 'pitch', 'negotiat'], category: 'Sales', icon: 'tabler:businessplan' },
  { terms: ['finance', 'budget', 'invest', 'accounting', 'tax'], category: 'Finance', icon: 'tabler:coins' },
  { terms: ['design', 'logo', 'interface', 'colour', 'color'], category: 'Design', icon: 'tabler:palette' },
  { terms: ['story', 'poem', 'novel', 'lyrics', 'creative'], category: 'Creative', icon: 'tabler:feather' },
  { terms: ['learn', 'study', 'teach', 'tutor', 'explain', 'exam', 'language practice'], category: 'Learning', icon: 'tabler:school' },
  { terms: ['research', 'source', 'fact', 'literature', 'interview'], category: 'Research', icon: 'tabler:flask' },
  { terms: ['travel', 'trip', 'guide'], category: 'Travel', icon: 'tabler:plane' },
  { terms: ['recipe', 'cook', 'meal', 'food'], category: 'Food', icon: 'tabler:tools-kitchen-2' },
  { terms: ['health', 'fitness', 'sleep', 'doctor'], category: 'Health', icon: 'tabler:heartbeat' },
  { terms: ['game', 'movie', 'music'], category: 'Entertainment', icon: 'tabler:device-gamepad-2' },
  { terms: ['coach', 'motivat'], category: 'Coaching', icon: 'tabler:target-arrow' },
  { terms: ['plan', 'schedule', 'roadmap'], category: 'Planning', icon: 'tabler:calendar-event' },
  { terms: ['write', 'writing', 'edit', 'email', 'essay', 'translat', 'summar', 'proofread'], category: 'Writing', icon: 'tabler:pencil' },
  { terms: ['analy', 'decision', 'compare'], category: 'Analysis', icon: 'tabler:chart-dots' },
]

/** Also colours turnstiles. */
export function getPromptCategoryColor(category?: string | null): string | undefined {
  // hasOwn matters because categories can come from elsewhere: a plain lookup of "constructor"
  // would find the inherited function instead of a colour.
  return category && Object.hasOwn(categoryColors, category) ? categoryColors[category] : undefined
}

/** The categories of the ready-made prompts and turnstiles, and those that the AI tools offer. */
const translatedCategories = new Set(
  'Analysis Business Coding Creative Data Development Education Food Health Learning Legal Planning Productivity Quality Research Technical Travel Writing'
    .split(' '),
)

/** A category from elsewhere is shown as it is. */
export function promptCategoryLabel(category?: string): string | undefined {
  // "Coding" asks for the key promptStudio.categories.coding. "Cooking" is not in the set, so no
  // translation is looked up and it comes back unchanged, as does undefined.
  return category && translatedCategories.has(category) ? t(`promptStudio.categories.${category.toLowerCase()}`) : category
}

/** Every prompt gets a category and an icon in its colour. */
export function normalizeRegistryPrompt(entry: RegistryPrompt): RegistryPrompt & Required<Pick<RegistryPrompt, 'category' | 'colorIcon'>> {
  // The terms are in lower case, so the text must be too. The blank between title and tags also
  // ends a title without tags, which lets "My CV" match the term "cv ". The prompt's own text is
  // not searched.
  const probe = `${entry.act} ${entry.tags?.join(' ') ?? ''}`.toLowerCase()
  // Terms also match inside words: "negotiat" finds "negotiation". The order of the rows settles
  // overlaps: "Job post writer" meets "job post" under Recruiting before "job" under Career.
  const guess = categoryTerms.find(({ terms }) => terms.some(term => probe.includes(term)))
  const category = entry.category ?? guess?.category ?? 'Productivity'
  // The icon follows the guess, not the entry's category: one marked Legal whose title and tags
  // match no term gets the checkbox, not the gavel.
  const icon = entry.colorIcon ?? { name: guess?.icon ?? 'tabler:checkbox' }
  // The category's colour goes before the entry's own, which remains only for a category without
  // one, such as "Cooking".
  return { ...entry, category, colorIcon: { ...icon, color: getPromptCategoryColor(category) ?? icon.color } }
}
