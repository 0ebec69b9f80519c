import type { Component } from 'vue'
import type { Lazy } from '#ui/core/room.ts'
import { computed } from 'vue'
import { kindOfFlags } from '#ui/core/conversations/conversationKinds.ts'
import { lateComponent } from '#ui/core/page/lateComponent.ts'
import { useActiveTextConversationSession } from './activeTextConversationSession.ts'

const screenOf = (load: Lazy<Component> | undefined) => load && lateComponent(load)

/** What the kind of the open conversation shows in a split instead of the chat's own screens. */
export function useKindScreens() {
  const session = useActiveTextConversationSession()
  const kind = computed(() => kindOfFlags(session.activeConversation))
  return {
    body: computed(() => screenOf(kind.value?.body)),
    bar: computed(() => screenOf(kind.value?.bar)),
    messages: computed(() => screenOf(kind.value?.messages)),
    emptyState: computed(() => screenOf(kind.value?.emptyState)),
  }
}
