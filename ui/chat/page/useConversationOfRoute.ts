import { computed, watch } from 'vue'
import { onBeforeRouteLeave, useRoute, useRouter } from 'vue-router'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { conversationIdOfPath, conversationRoute } from '#ui/core/conversationRoute.ts'

const textOf = (value: unknown) => typeof value === 'string' && value ? value : undefined

/** Opens the conversation that the address names, and gives a new one its address once it is saved. */
export function useConversationOfRoute() {
  const route = useRoute()
  const router = useRouter()
  const session = useActiveTextConversationSession()

  watch(() => route.fullPath, async () => {
    if (!route.path.startsWith('/c/t/'))
      return
    const id = conversationIdOfPath(route.path)
    // A new conversation has just been saved and gets its address: it is open already.
    if (id && id === session.activeConversation.id && !session.activeConversation.isTransient)
      return
    if (session.activeConversation.isVapor)
      await session.reset()
    await session.loadConversation({
      conversationTextId: id,
      projectId: textOf(route.query.project),
      presetId: textOf(route.query.preset),
      conversationTypeMnemonic: textOf(route.query.t),
    })
  }, { immediate: true })

  const savedId = computed(() => session.activeConversation.isTransient ? undefined : session.activeConversation.id)
  watch(savedId, (id) => {
    if (id && !conversationIdOfPath(route.path))
      void router.replace(conversationRoute({ cid: id }))
  })

  onBeforeRouteLeave(() => void session.reset())
  return session
}
