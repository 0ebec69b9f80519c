import type { ChatCommandAction } from '#ui/chat/quickCommands/quickCommand.ts'
import { useRouter } from 'vue-router'
import { useConversationActions } from '#ui/chat/conversationActions/useConversationActions.ts'
import { answerQuickCommands } from '#ui/chat/quickCommands/quickCommandBus.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { conversationRoute } from '#ui/core/conversationRoute.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'

/** Carries out the quick commands for a split and its conversation. */
export function useChatCommandHandlers(splitId: string, openSearch: () => void): void {
  const router = useRouter()
  const session = useActiveTextConversationSession()
  const { exportAsJson } = useConversationActions()

  answerQuickCommands(splitId, {
    NEW_SPLIT: () => session.addNewSplit(),
    HIDE_SPLIT: () => session.hideSplit(splitId),
    SEARCH_IN_CHAT: openSearch,
    async NEW_CONVERSATION() {
      const projectId = await useConversationTextProjectsStore().resolveProjectIdForNewConversation({ activeProjectId: session.activeConversation.projectId })
      await router.push(conversationRoute({ projectId }))
    },
    EXPORT_CONVERSATION: exportAsJson,
  } satisfies Record<ChatCommandAction, () => unknown>)
}
