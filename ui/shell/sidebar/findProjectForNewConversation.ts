import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'

/** The project one works in: that of the conversation that is open, or was before a page such as the settings. Else the default one. */
export function findProjectForNewConversation(): Promise<string> {
  const { activeConversation, availableSplits } = useActiveTextConversationSession()
  // Until the first conversation is loaded, the session names "Misc", which nobody has chosen.
  const activeProjectId = availableSplits.length > 0 ? activeConversation.projectId : undefined
  return useConversationTextProjectsStore().resolveProjectIdForNewConversation({ activeProjectId })
}
