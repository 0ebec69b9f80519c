/*
 * Holds the chosen tags and the names of the tags that each entity carries, and tells by id
 * whether an entity passes. The owner calls loadTagMappings first; later changes come through
 * tagChanges, which reloads the names and drops chosen tags that no longer exist.
 */
import type { Tag, TaggedEntity, TagMapping } from './tagSource.ts'
import { computed, ref, shallowRef, watch } from 'vue'
import { fetchSortedTags, fetchTagMapping, tagChanges } from './tagSource.ts'

export type TagFilterMode = 'and' | 'or'

/** Decides which prompts or personas carry the chosen tags. */
export function useTagFilter({ initialMode = 'and', entityType = 'prompt' }: { initialMode?: TagFilterMode, entityType?: TaggedEntity } = {}) {
  const selectedTags = ref<Tag[]>([])
  const filterMode = ref<TagFilterMode>(initialMode)
  const tagMappings = shallowRef<TagMapping>(new Map())
  let isMappingLoaded = false

  async function loadTagMappings(): Promise<void> {
    if (isMappingLoaded)
      return
    const mapping = await fetchTagMapping(entityType)
    if (!mapping)
      return // The next call tries to read the tags again.
    tagMappings.value = mapping
    // Set only after a successful read, so a failed one leaves the old names in place and can be
    // repeated.
    isMappingLoaded = true
  }

  watch(tagChanges, async () => {
    // Must come before loadTagMappings, which would otherwise return at once with the old names.
    isMappingLoaded = false
    const [allTags = []] = await Promise.all([fetchSortedTags(), loadTagMappings()])
    selectedTags.value = selectedTags.value.filter(tag => allTags.some(({ id }) => id === tag.id))
  })

  function entityMatchesTags(id: string): boolean {
    const names = tagMappings.value.get(id) ?? []
    // Mappings hold names, so the comparison is by name, while deleted tags are recognized by id.
    const isCarried = (tag: Tag): boolean => names.includes(tag.name)
    if (!selectedTags.value.length)
      return true
    return filterMode.value === 'and' ? selectedTags.value.every(isCarried) : selectedTags.value.some(isCarried)
  }

  return {
    selectedTags,
    filterMode,
    hasActiveFilters: computed(() => selectedTags.value.length > 0),
    entityMatchesTags,
    loadTagMappings,
  }
}
