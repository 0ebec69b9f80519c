import type { MaybeRefOrGetter } from 'vue'
import type { PromptsLibraryPromptRow } from '#ui/data/schema/schema.ts'
import { computed, toValue } from 'vue'

interface SearchablePrompt { prompt: PromptsLibraryPromptRow, title: string, text: string }

/** The last used first, then quick prompts, then by title as the library gives them. */
function byUse(a: PromptsLibraryPromptRow, b: PromptsLibraryPromptRow): number {
  const [used, other] = [a.lastUsedAt ?? '', b.lastUsedAt ?? '']
  return used === other ? Number(b.isBookmarked) - Number(a.isBookmarked) : used < other ? 1 : -1
}

/** Prompts that hold every word of the query, those that hold them in their titles first. */
export function usePromptSearch(prompts: MaybeRefOrGetter<Iterable<PromptsLibraryPromptRow>>, query: MaybeRefOrGetter<string>) {
  // Folded once, so that a letter typed costs no more than reading the texts.
  const searchable = computed<SearchablePrompt[]>(() => [...toValue(prompts)].sort(byUse).map(prompt => ({ prompt, title: prompt.title.toLowerCase(), text: prompt.text.toLowerCase() })))

  return computed<PromptsLibraryPromptRow[]>(() => {
    const words = toValue(query).toLowerCase().replace(/\*+$/, '').split(/\s+/).filter(Boolean)
    const inTitle: PromptsLibraryPromptRow[] = []
    const inText: PromptsLibraryPromptRow[] = []
    for (const { prompt, title, text } of searchable.value) {
      if (words.every(word => title.includes(word)))
        inTitle.push(prompt)
      else if (words.every(word => title.includes(word) || text.includes(word)))
        inText.push(prompt)
    }
    return [...inTitle, ...inText]
  })
}
