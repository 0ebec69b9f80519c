import type { Result } from '#ui/core/result.ts'
import { ref } from 'vue'

export interface Tag { id: string, name: string }
export type TaggedEntity = 'prompt' | 'persona'
/** Names of an entity's tags, by the entity's id. */
export type TagMapping = Map<string, string[]>

/** Where tags come from: filled by the subsystems that keep them. */
export interface TagSource {
  fetchTags: () => Promise<Result<Tag[]>>
  fetchMapping: Record<TaggedEntity, () => Promise<Result<TagMapping>>>
}

let source: Partial<Omit<TagSource, 'fetchMapping'>> & { fetchMapping: Partial<TagSource['fetchMapping']> } = { fetchMapping: {} }

export function registerTagSource({ fetchMapping, ...tags }: { fetchTags?: TagSource['fetchTags'], fetchMapping?: Partial<TagSource['fetchMapping']> }): void {
  source = { ...source, ...tags, fetchMapping: { ...source.fetchMapping, ...fetchMapping } }
}

/** All tags by name; nothing when they could not be read. */
export async function fetchSortedTags(): Promise<Tag[] | undefined> {
  const result = await source.fetchTags?.()
  return result?.isOk ? result.value.toSorted((a, b) => a.name.localeCompare(b.name)) : undefined
}

export async function fetchTagMapping(entity: TaggedEntity): Promise<TagMapping | undefined> {
  const result = await source.fetchMapping[entity]?.()
  return result?.isOk ? result.value : undefined
}

/** Counts the changes of tags anywhere; every filter loads anew when it grows. */
export const tagChanges = ref(0)

export function invalidateTagFilters(): void {
  tagChanges.value++
}
