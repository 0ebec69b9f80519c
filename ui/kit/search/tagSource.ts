import type { Result } from '#ui/core/result.ts'
import { ref } from 'vue'
import { answerOf } from '#ui/core/room.ts'
import { compareNames } from '#ui/core/texts/compareNames.ts'

export interface Tag { id: string, name: string }
export type TaggedEntity = 'prompt' | 'persona'
/** Names of an entity's tags, by the entity's id. */
export type TagMapping = Map<string, string[]>

declare module '#ui/core/room.ts' {
  interface Answers {
    fetchTags: () => Promise<Result<Tag[]>>
    fetchTagsOfPrompts: () => Promise<Result<TagMapping>>
    fetchTagsOfPersonas: () => Promise<Result<TagMapping>>
  }
}

/** All tags by name; nothing when they could not be read. */
export async function fetchSortedTags(): Promise<Tag[] | undefined> {
  const result = await answerOf('fetchTags')?.()
  return result?.isOk ? result.value.toSorted(compareNames) : undefined
}

export async function fetchTagMapping(entity: TaggedEntity): Promise<TagMapping | undefined> {
  const result = await answerOf(entity === 'prompt' ? 'fetchTagsOfPrompts' : 'fetchTagsOfPersonas')?.()
  return result?.isOk ? result.value : undefined
}

/** Counts the changes of tags anywhere; every filter loads anew when it grows. */
export const tagChanges = ref(0)

export function invalidateTagFilters(): void {
  tagChanges.value++
}
