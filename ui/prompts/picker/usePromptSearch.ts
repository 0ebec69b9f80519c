import type { MaybeRefOrGetter } from 'vue'
import type { PromptsLibraryPromptRow } from '#ui/data/schema/schema.ts'
import { computed, toValue } from 'vue'
import { holdsWords } from '#shared/searchWords.ts'

/** The last used first, then quick prompts, then by title as the library gives them. */
function byUse(a: PromptsLibraryPromptRow, b: PromptsLibraryPromptRow): number {
  const [used, other] = [a.lastUsedAt ?? '', b.lastUsedAt ?? '']
  return used === other ? Number(b.isBookmarked) - Number(a.isBookmarked) : used < other ? 1 : -1
}

/** Prompts that hold every word of the query: first the one that is called so, then those that hold them in their titles. */
export function usePromptSearch(prompts: MaybeRefOrGetter<Iterable<PromptsLibraryPromptRow>>, query: MaybeRefOrGetter<string>) {
  const sorted = computed(() => [...toValue(prompts)].sort(byUse))

  return computed<PromptsLibraryPromptRow[]>(() => {
    const typed = toValue(query).replace(/\*+$/, '')
    const name = typed.trim().toLowerCase()
    const called: PromptsLibraryPromptRow[] = []
    const inTitle: PromptsLibraryPromptRow[] = []
    const inText: PromptsLibraryPromptRow[] = []
    for (const prompt of sorted.value) {
      if (name && prompt.title.trim().toLowerCase() === name)
        called.push(prompt)
      else if (holdsWords(prompt.title, typed))
        inTitle.push(prompt)
      else if (holdsWords(`${prompt.title} ${prompt.text}`, typed))
        inText.push(prompt)
    }
    return [...called, ...inTitle, ...inText]
  })
}
