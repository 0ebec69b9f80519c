/*
 * Gathers route, layout, conversation and overlays into one record, which the isVisible tests of
 * commands receive. The palette store ranks with this record, so a change in what it reads also
 * renews an open palette's list.
 */
import type { CommandContext } from '#ui/core/page/commands.ts'
import { computed } from 'vue'
import { useRoute } from 'vue-router'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { useUiFlags } from '#ui/core/page/uiFlags.ts'
import { useAppearanceStore } from '#ui/kit/appearance/appearanceStore.ts'

/** No dialog would cover what opens. */
export const isPageFree = ({ hasBlockingOverlay }: CommandContext): boolean => !hasBlockingOverlay

/** What the commands look at, as it is now. */
export function useCommandContext() {
  const route = useRoute()
  const appearance = useAppearanceStore()
  const session = useActiveTextConversationSession()
  const flags = useUiFlags()

  return computed<CommandContext>(() => {
    // Read inside the computed, so that a switch to another conversation is noticed; read outside,
    // the values would stay those of the first one.
    const { id, isTransient, isVapor } = session.activeConversation
    return {
      isConversationRoute: route.path.startsWith('/c/t'),
      hasSidebar: !appearance.isZenMode && ['shell', 'panel'].includes(route.meta.layout ?? ''),
      hasBlockingOverlay: flags.isPageCovered.value,
      isVaporMode: isVapor,
      mayAddSplit: session.mayAddSplit,
      isTransientConversation: isTransient,
      activeConversationId: id || undefined,
    }
  })
}
