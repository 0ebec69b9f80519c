/*
 * Ties each chat command to the session, the router or a function handed in, and registers them
 * all under the split's id. The `satisfies` clause makes the type check fail when a command has no
 * handler here.
 */
import type { ChatCommandAction } from '../quickCommands/quickCommand.ts'
import { useRouter } from 'vue-router'
import { conversationRoute } from '#ui/core/conversations/conversationRoute.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { useConversationActions } from '../conversationActions/useConversationActions.ts'
import { answerQuickCommands } from '../quickCommands/quickCommandBus.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'

/** Carries out the quick commands for a split and its conversation. */
export function useChatCommandHandlers(splitId: string, openSearch: () => void): void {
  const router = useRouter()
  const session = useActiveTextConversationSession()
  const { exportAsJson } = useConversationActions()

  answerQuickCommands(splitId, {
    NEW_SPLIT: () => session.addNewSplit(),
    HIDE_SPLIT: () => session.hideSplit(splitId),
    SEARCH_IN_CHAT: openSearch,
    // The project has to be settled first, because its id becomes part of the address. Going to
    // that address is what opens the new conversation; nothing is loaded here.
    async NEW_CONVERSATION() {
      const projectId = await useConversationTextProjectsStore().resolveProjectIdForNewConversation({ activeProjectId: session.activeConversation.projectId })
      await router.push(conversationRoute({ projectId }))
    },
    EXPORT_CONVERSATION: exportAsJson,
  } satisfies Record<ChatCommandAction, () => unknown>)
}
