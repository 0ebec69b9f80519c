/*
 * Holds the toolset choice of one scope. Loading replaces it silently, while an update stores the
 * new ids and then emits them on the bus with the scope's id as origin.
 */
import type { ToolsetsInfo } from '#ui/data/schema/selections.ts'
import { useEventBus } from '@vueuse/core'
import { ref } from 'vue'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { areIdsEqual, normalizeIds } from './idLists.ts'
import { defineScopedStore } from './scopedStore.ts'

/** The toolsets that a split offers to its model. */
export const useToolsetsStore = defineScopedStore((scopeId) => {
  const toolsetsInfo = ref<ToolsetsInfo | null>(null)
  const bus = useEventBus(BUS_MESSAGES.SYNC_TOOLSETS)

  return {
    toolsetsInfo,
    loadToolsetsInfo(info?: ToolsetsInfo | null): void {
      toolsetsInfo.value = info ?? null
    },
    /** Also tells the splits in sync. */
    updateToolsetsInfo(toolsets: { id: string }[] | null): void {
      const ids = normalizeIds(toolsets?.map(({ id }) => id))
      if ((!toolsetsInfo.value && !ids) || areIdsEqual(toolsetsInfo.value?.toolsetIds, ids ?? []))
        return
      // Other fields of the info are kept. Clearing a stored choice leaves an empty list, not
      // null.
      toolsetsInfo.value = { ...toolsetsInfo.value, toolsetIds: ids ?? [] }
      bus.emit({ toolsetsInfo: toolsetsInfo.value, originId: scopeId })
    },
  }
})
