/*
 * Joins the ids that a split has chosen with the lists of the two library stores, and gives the
 * rows that match. Toggling goes the other way: it works out a new list of rows and hands it to
 * the split's store, from which the computed lists follow.
 */
import { computedAsync } from '@vueuse/core'
import { computed } from 'vue'
import { useSplitLiveContextsStore } from '#ui/chat/split/splitLiveContextsStore.ts'
import { useSplitToolsetsStore } from '#ui/chat/split/splitToolsetsStore.ts'
import { companion } from '#ui/data/tools/companion.ts'
import { useLiveContextsStore } from '../library/liveContextsStore.ts'
import { useToolsStore } from '../library/toolsStore.ts'
import { isHttpTool } from '../servers/serverConfig.ts'

/** What a split has chosen, as far as it still exists: ids of other workspaces and of deleted things name nothing. */
export function useToolChoices(splitId: string) {
  const tools = useToolsStore()
  const library = useLiveContextsStore()
  const ofSplit = { toolsets: useSplitToolsetsStore(splitId), liveContexts: useSplitLiveContextsStore(splitId) }
  // Nobody waits for these readings: the lists start empty and the computed values catch up.
  void tools.loadToolsets()
  void library.loadLiveContexts()

  const toolsets = computed(() => tools.toolsets.filter(({ id }) => ofSplit.toolsets.toolsetsInfo?.toolsetIds.includes(id)))
  const liveContexts = computed(() => library.liveContexts.filter(({ id }) => ofSplit.liveContexts.liveContextsInfo?.liveContextIds.includes(id)))
  /** Among the chosen tools are programs, which nothing can start now. */
  const isCutOff = computedAsync(async () => {
    // Both values are read before the first await, because computedAsync does not track what is
    // read after it.
    if (companion.isConnected || toolsets.value.length === 0)
      return false
    // If the reading fails, nothing counts as cut off.
    const chosen = (await tools.fetchToolsetByIdsWithToolsToToolSets(toolsets.value.map(({ id }) => id))).unwrap(found => found, () => [])
    return chosen.some(({ toolsToToolsets }) => toolsToToolsets.some(({ tool }) => tool && !isHttpTool(tool.config)))
  }, false)

  function toggle<T extends { id: string }>(chosen: readonly T[], item: T): T[] {
    // With a and b chosen, toggling b gives a alone, and toggling c gives a, b and c.
    return chosen.some(({ id }) => id === item.id) ? chosen.filter(({ id }) => id !== item.id) : [...chosen, item]
  }

  return {
    toolsets,
    liveContexts,
    isCutOff,
    mode: computed(() => ofSplit.liveContexts.liveContextsInfo?.mode),
    setMode: ofSplit.liveContexts.setMode,
    // Until the toolsets are loaded no id is found and nothing is written. Otherwise the choice
    // would be replaced by one built from an empty list.
    toggleToolset(id: string): void {
      const toolset = tools.toolsets.find(toolset => toolset.id === id)
      if (toolset)
        ofSplit.toolsets.updateToolsetsInfo(toggle(toolsets.value, toolset))
    },
    toggleLiveContext(id: string): void {
      const liveContext = library.liveContexts.find(liveContext => liveContext.id === id)
      if (liveContext)
        ofSplit.liveContexts.updateLiveContexts(toggle(liveContexts.value, liveContext))
    },
  }
}
