import { computed } from 'vue'
import { areIdsEqual, normalizeIds } from './idLists.ts'
import { defineScopedStore } from './scopedStore.ts'
import { useSplitChoices } from './splitChoices.ts'

/** The toolsets that a split offers to its model. */
export const useSplitToolsetsStore = defineScopedStore((scopeId) => {
  const choices = useSplitChoices(scopeId)
  const toolsetsInfo = computed(() => choices.chosen.toolsetsInfo)

  return {
    toolsetsInfo,
    /** Also tells the splits in sync. */
    updateToolsetsInfo(toolsets: { id: string }[] | null): void {
      const ids = normalizeIds(toolsets?.map(({ id }) => id))
      const info = toolsetsInfo.value
      if ((info || ids) && !areIdsEqual(info?.toolsetIds, ids ?? []))
        void choices.choose('toolsetsInfo', { ...info, toolsetIds: ids ?? [] })
    },
  }
})
