import type { Component } from 'vue'
import type { Lazy } from '#ui/core/room.ts'
import { computed, defineAsyncComponent } from 'vue'
import { kindOfFlags } from '#ui/core/conversationKinds.ts'
import { useActiveTextConversationSession } from './activeTextConversationSession.ts'

const screens = new WeakMap<Lazy<Component>, Component>()

/** One component for each loader: a new one would begin anew on the screen. */
function screenOf(load: Lazy<Component> | undefined): Component | undefined {
  if (load && !screens.has(load))
    screens.set(load, defineAsyncComponent(load as () => Promise<Component>))
  return load && screens.get(load)
}

/** What the kind of the open conversation shows in a split instead of the chat's own screens. */
export function useKindScreens() {
  const session = useActiveTextConversationSession()
  const kind = computed(() => kindOfFlags(session.activeConversation))
  return {
    body: computed(() => screenOf(kind.value?.body)),
    emptyState: computed(() => screenOf(kind.value?.emptyState)),
  }
}
