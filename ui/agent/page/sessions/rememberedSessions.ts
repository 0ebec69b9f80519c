import type { Ref } from 'vue'
import type { AgentModeRememberedSession } from '../../session/agentModeMembers.ts'
import { useRouter } from 'vue-router'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'
import { conversationRoute } from '#ui/core/conversations/conversationRoute.ts'
import { setFeatureChatHandoff } from '#ui/core/conversations/featureChatHandoff.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useKeyedState } from '#ui/core/keyedState.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { useAgentModeStore } from '../../session/useAgentModeStore.ts'

/** Whether the sessions that a split's agent remembers show beside it. */
export const useSessionPicker = (splitId: string): Ref<boolean> => useKeyedState(`agentMode-sessions-${splitId}`, () => false)

/** A session for a split that is about to open. `targetId` is the split's id or, for a new conversation, the conversation's. */
let pendingExternalSessionLoad: { session: AgentModeRememberedSession, targetId: string } | undefined

/** When the session cannot be loaded, the user chooses another one. */
async function loadHere(splitId: string, session: AgentModeRememberedSession): Promise<void> {
  if (!await useAgentModeStore(splitId).loadSession(session))
    useSessionPicker(splitId).value = true
}

/** Loads the session for which a split was opened. */
export async function takePendingSession(splitId: string): Promise<void> {
  const { id } = useActiveTextConversationSession().activeConversation
  const pending = pendingExternalSessionLoad
  if (!pending || ![splitId, id].includes(pending.targetId))
    return
  pendingExternalSessionLoad = undefined
  await loadHere(splitId, pending.session)
}

/** Goes on with a remembered session: in this split while nothing was said there, else in another one. */
export function useOpenRememberedSession(splitId: string) {
  const conversation = useActiveTextConversationSession()
  const router = useRouter()
  const agent = useAgentModeStore(splitId)
  const { messageTree } = useMessageTree(splitId)

  async function openInNewConversation(session: AgentModeRememberedSession): Promise<void> {
    const cid = generateId()
    pendingExternalSessionLoad = { session, targetId: cid }
    setFeatureChatHandoff({ conversationKind: 'agentMode' }, cid)
    await router.push(conversationRoute({ cid, query: { t: 'cd', project: conversation.activeConversation.projectId } }))
  }

  async function openInSplit(session: AgentModeRememberedSession): Promise<void> {
    if (!messageTree.value?.children.length && !agent.isStreaming && agent.startStage === null)
      return loadHere(splitId, session)
    if (conversation.mayAddSplit) {
      const id = generateId()
      pendingExternalSessionLoad = { session, targetId: id }
      await conversation.addNewSplit({ id })
      return
    }
    useAppToast().add({ severity: 'warn', summary: t('agentMode.sessions.noSplit'), detail: t('agentMode.sessions.noSplitDetail'), life: 3500 })
    await openInNewConversation(session)
  }

  return { openInSplit, openInNewConversation }
}
