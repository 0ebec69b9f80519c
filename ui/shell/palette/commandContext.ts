import type { CommandContext } from '#ui/core/commands.ts'
import { computed } from 'vue'
import { useRoute } from 'vue-router'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { useOverlayStack } from '#ui/core/overlayStack.ts'
import { useUiFlags } from '#ui/core/uiFlags.ts'

/** What the commands look at, as it is now. */
export function useCommandContext() {
  const route = useRoute()
  const session = useActiveTextConversationSession()
  const flags = useUiFlags()
  const { stackSize } = useOverlayStack()

  return computed<CommandContext>(() => {
    const { id, isTransient, isVapor } = session.activeConversation
    // Surfaces that give way to another page block nothing.
    const givingWay = flags.commandPaletteNavigableSurfaces.filter(({ isVisible }) => isVisible.value).length
    return {
      isConversationRoute: route.path.startsWith('/c/t'),
      hasBlockingOverlay: stackSize.value > givingWay,
      isVaporMode: isVapor,
      mayAddSplit: session.mayAddSplit,
      isTransientConversation: isTransient,
      activeConversationId: id || undefined,
    }
  })
}
