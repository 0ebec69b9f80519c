/*
 * Holds the flag for vapor mode and changes the route along with it: entering adds the query
 * `t=v`, leaving goes to a conversation route without it.
 */
import { defineStore } from 'pinia'
import { nextTick, ref } from 'vue'
import { useRouter } from 'vue-router'
import { conversationRoute } from '#ui/core/conversations/conversationRoute.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'

/** Chats that are gone once they are left. */
export const useVaporModeStore = defineStore('vaporModeStore', () => {
  const router = useRouter()
  const projects = useConversationTextProjectsStore()
  const isVaporMode = ref(false)
  const projectId = () => projects.defaultProjectId ?? undefined

  return {
    isVaporMode,
    async enterVaporMode(): Promise<void> {
      isVaporMode.value = true
      // Lets watchers and the view react to the flag before the route changes.
      await nextTick()
      await router.push(conversationRoute({ projectId: projectId(), query: { t: 'v' } }))
    },
    async exitVaporMode(): Promise<void> {
      isVaporMode.value = false
      await router.push(conversationRoute({ projectId: projectId() }))
    },
  }
})
