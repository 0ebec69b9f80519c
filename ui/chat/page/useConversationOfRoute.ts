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

  watch(() => route.fullPath, async (fullPath) => {
    if (!route.path.startsWith('/c/t/'))
      return
    const id = conversationIdOfPath(route.path)
    if (session.activeConversation.isVapor && id !== session.activeConversation.id)
      await session.reset()
    // The user may have gone on meanwhile.
    if (route.fullPath !== fullPath)
      return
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
