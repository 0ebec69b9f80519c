import type { Ref } from 'vue'
import { createSharedComposable } from '@vueuse/core'
import { shallowRef, watch } from 'vue'
import { countToolsOfToolsets } from '#ui/data/tools/toolsets.ts'
import { useToolsStore } from '../../library/toolsStore.ts'

/** How many tools each toolset has, read once for all cards and again whenever the library has changed. */
export const useToolCounts = createSharedComposable((): Ref<Map<string, number>> => {
  const store = useToolsStore()
  const counts = shallowRef(new Map<string, number>())
  watch(() => [store.toolsets, store.tools], async () => (counts.value = (await countToolsOfToolsets()).unwrap(found => found, () => counts.value)), {
    immediate: true,
  })
  return counts
})
