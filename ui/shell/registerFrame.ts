import { CONVERSATION_TEXT_TYPE_VAPOR } from '#ui/core/constants/conversationTypes.ts'
import { conversationRoute } from '#ui/core/conversationRoute.ts'
import { showDeferredToasts } from '#ui/core/deferredToast.ts'
import { registerRoutes } from '#ui/core/routes.ts'
import { onStartUp } from '#ui/core/startUp.ts'
import { registerPinnedConversations, runAutoArchive } from '#ui/data/conversations/autoArchive.ts'
import { fetchConversationTextById } from '#ui/data/conversations/conversationTexts.ts'
import { useSidebarConversationsStore } from './sidebar/sidebarConversationsStore.ts'

/** The conversation that was open last, or a new one. */
async function startingRoute() {
  const sidebar = useSidebarConversationsStore()
  await sidebar.ensureLoaded()
  const { lastOpenedId } = sidebar.lists
  const last = lastOpenedId ? (await fetchConversationTextById(lastOpenedId)).unwrap(row => row, () => undefined) : undefined
  // A vapor conversation is gone with the window that showed it.
  return conversationRoute({ cid: last && !last.archivedAt && last.type !== CONVERSATION_TEXT_TYPE_VAPOR ? last.id : undefined })
}

/** What the frame adds to the program: its first page, the pinned conversations and the daily archiving. */
export function registerFrame(): void {
  registerRoutes([
    // Also for addresses of pages that this build lacks. The page itself never shows.
    { path: '/:rest(.*)*', layout: 'shell', meta: { isFallback: true }, page: async () => ({ render: () => null }), beforeEnter: startingRoute },
  ])
  registerPinnedConversations(async () => {
    const sidebar = useSidebarConversationsStore()
    await sidebar.ensureLoaded()
    return sidebar.lists.pinnedIds
  })
  onStartUp('auto-archive', runAutoArchive)
  onStartUp('deferred toasts', showDeferredToasts)
}
