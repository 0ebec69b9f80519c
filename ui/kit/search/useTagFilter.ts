import type { Tag, TaggedEntity, TagMapping } from './tagSource.ts'
import { computed, ref, shallowRef, watch } from 'vue'
import { fetchSortedTags, fetchTagMapping, tagChanges } from './tagSource.ts'

export type TagFilterMode = 'and' | 'or'

/** Decides which prompts or personas carry the chosen tags. */
export function useTagFilter({ initialMode = 'and', entityType = 'prompt' }: { initialMode?: TagFilterMode, entityType?: TaggedEntity } = {}) {
  const selectedTags = ref<Tag[]>([])
  const filterMode = ref<TagFilterMode>(initialMode)
  const allTags = shallowRef<Tag[]>([])
  const tagMappings = shallowRef<TagMapping>(new Map())
  const isLoadingTags = ref(false)
  let isMappingLoaded = false

  async function loadAllTags(): Promise<void> {
    if (allTags.value.length)
      return
    isLoadingTags.value = true
    try {
      allTags.value = await fetchSortedTags() ?? []
    }
    finally {
      isLoadingTags.value = false
    }
  }

  async function loadTagMappings(): Promise<void> {
    if (isMappingLoaded)
      return
    const mapping = await fetchTagMapping(entityType)
    if (!mapping)
      return // The next call tries again.
    tagMappings.value = mapping
    isMappingLoaded = true
  }

  async function refreshCache(): Promise<void> {
    allTags.value = []
    isMappingLoaded = false
    await Promise.all([loadAllTags(), loadTagMappings()])
    selectedTags.value = selectedTags.value.filter(tag => allTags.value.some(({ id }) => id === tag.id))
  }
  watch(tagChanges, refreshCache)

  function entityMatchesTags(id: string): boolean {
    const names = tagMappings.value.get(id) ?? []
    const isCarried = (tag: Tag): boolean => names.includes(tag.name)
    if (!selectedTags.value.length)
      return true
    return filterMode.value === 'and' ? selectedTags.value.every(isCarried) : selectedTags.value.some(isCarried)
  }

  return {
    selectedTags,
    filterMode,
    allTags,
    isLoadingTags,
    hasActiveFilters: computed(() => selectedTags.value.length > 0),
    tagMappings,
    entityMatchesTags,
    loadAllTags,
    loadTagMappings,
    refreshCache,
  }
}
