/*
 * Follows the two flags that ask for an edit drawer and loads the row that each one names. A
 * drawer shows the row held in flight, so it has something to edit only once the reading is done.
 * Closing just resets the flag, and the watcher then empties the row.
 */
import type { LiveContextRow, ToolRow } from '#ui/data/schema/schema.ts'
import type { ToolsetWithTools } from '#ui/data/tools/toolsets.ts'
import type { ToolboxSection } from '../toolbox/toolboxSections.ts'
import type { ToolTab } from '../toolbox/tools/toolEditor.ts'
import { shallowRef, watch } from 'vue'
import { useUiFlags } from '#ui/core/page/uiFlags.ts'
import { findLiveContextsByIds } from '#ui/data/tools/liveContexts.ts'
import { fetchToolsetByIdWithShebang } from '#ui/data/tools/toolsets.ts'

/** What the Toolbox makes in a drawer, or the tool that it edits there. */
export const toolboxForm = shallowRef<{ section: ToolboxSection, folderId: string } | { section: 'tools', tool: ToolRow, tab?: ToolTab }>()

/** What any screen has asked to edit. If the id names nothing, the flag is reset: it would keep other dialogs shut. */
export function useEditDrawers() {
  const { toolsetEditDrawerDetails, liveContextEditDrawerDetails } = useUiFlags()
  const editToolsetInFlight = shallowRef<ToolsetWithTools>()
  const editLiveContextInFlight = shallowRef<LiveContextRow>()

  // The spread reads every property, so the watcher also runs if one of them is changed in place.
  // It runs at once as well, for a flag that was set before this was called.
  watch(() => ({ ...toolsetEditDrawerDetails.value }), async ({ visibility, toolsetId }) => {
    // Emptied first, so that the former toolset does not show while the next one loads.
    editToolsetInFlight.value = undefined
    if (!visibility)
      return
    const found = toolsetId ? (await fetchToolsetByIdWithShebang(toolsetId)).unwrap(toolset => toolset, () => undefined) : undefined
    // The flag may have changed during the reading. If A was asked for and then B, the late answer
    // for A is dropped and cannot reset the flag of B.
    if (toolsetEditDrawerDetails.value.toolsetId !== toolsetId)
      return
    editToolsetInFlight.value = found
    // This sets off the watcher once more, which stops at the missing visibility.
    if (!found)
      toolsetEditDrawerDetails.value = { visibility: false, toolsetId: undefined }
  }, { immediate: true })

  watch(() => ({ ...liveContextEditDrawerDetails.value }), async ({ visibility, liveContextId }) => {
    editLiveContextInFlight.value = undefined
    if (!visibility)
      return
    const [found] = liveContextId ? (await findLiveContextsByIds([liveContextId])).unwrap(rows => rows, () => []) : []
    // As with toolsets, an answer for an id that is no longer asked for is dropped.
    if (liveContextEditDrawerDetails.value.liveContextId !== liveContextId)
      return
    editLiveContextInFlight.value = found
    if (!found)
      liveContextEditDrawerDetails.value = { visibility: false, liveContextId: undefined }
  }, { immediate: true })

  return {
    editToolsetInFlight,
    editLiveContextInFlight,
    closeToolset: () => void (toolsetEditDrawerDetails.value = { visibility: false, toolsetId: undefined }),
    closeLiveContext: () => void (liveContextEditDrawerDetails.value = { visibility: false, liveContextId: undefined }),
  }
}
