/*
 * Replaces the messages of a split with the conversation that an agent's session replays. Both
 * entry points end in `load`, which holds the turn, settles agent and folder, and then has `bring`
 * fetch the replay, save it and delete the old messages. `load` turns an error from these steps
 * into `false` and, where the setup was changed, steps back from that change. The old messages are
 * deleted after the new ones are saved, so a failure before that point leaves them stored.
 */
import type { AgentModeRememberedSession, AgentModeSetup } from './agentModeMembers.ts'
import type { SplitMessages } from './splitMessages.ts'
import type { SplitSession } from './splitSession.ts'
import type { SplitSetup } from './splitSetup.ts'
import { useSplitTurn } from '#ui/chat/send/splitTurn.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { walkTree } from '#ui/chat/tree/searchTree.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { deleteConversationTextMessages } from '#ui/data/conversations/messages.ts'
import { requestAgents } from '../agents/requestAgents.ts'
import { useAgentsStore } from '../agents/useAgentsStore.ts'
import { collectReplay } from './agentEvents.ts'
import { saveHistory, toHistory } from './agentHistory.ts'
import { keepOnSplit } from './keepOnSplit.ts'
import { modelOfSession } from './modelOfSession.ts'

interface ImportOptions { splitId: string, session: SplitSession, setup: SplitSetup, messages: SplitMessages }

/** Brings what an agent remembers by itself into a split. */
export function createSessionImport({ splitId, session, setup, messages }: ImportOptions) {
  const conversation = useActiveTextConversationSession()
  const agents = useAgentsStore()
  const turn = useSplitTurn(splitId)

  /** Saves the agent's history before it deletes the messages that this replaces. */
  async function bring(sessionId: string): Promise<void> {
    await messages.open()
    // Taken before anything is saved, so that no message brought over can land on the list of
    // those to delete. The first node of the walk is skipped: five nodes give four ids.
    const before = messages.tree.messageTree.value ? [...walkTree(messages.tree.messageTree.value)].slice(1).map(({ id }) => id) : []
    session.isCreatingSession.value = true
    const start = setup.startRequest()
    const { answer: info, history } = await collectReplay(replayRequestId => requestAgents('agents:loadSession', { ...start, sessionId, replayRequestId }))
    session.adopt(info, start.workspacePath)
    const brought = toHistory(history, splitId, { agentId: info.agentId, ...modelOfSession(info) })
    await session.remember(info.id)
    if (brought.messages.length === 0 && before.length === 0) {
      // Another program has the session open, so Codex goes on in a copy.
      if (info.sourceSessionId)
        useAppToast().add({ severity: 'warn', summary: t('agentMode.session.emptyCopy'), life: 5000 })
      return
    }
    // Nothing came back, but the split has messages. With 0 brought and 4 before, this error keeps
    // the 4 from being deleted.
    if (brought.messages.length === 0)
      throw new Error(t('agentMode.session.emptyHistory'))
    const { activeConversation } = conversation
    // A transient conversation is saved before its messages are, and a refusal stops here, before
    // any message is written or deleted.
    if (activeConversation.isTransient && !await conversation.saveActiveConversation({ titleHint: titleOf(info.agentId, sessionId) }))
      throw new Error(t('conversation.saveErrorMessage'))
    await saveHistory(brought)
    await session.keepLastReply(info.id, brought.messages.findLast(({ role }) => role === 'assistant')?.id ?? '')
    // The agent knows its own history, also where an earlier start of the session had failed.
    session.noteTold()
    await keepOnSplit(splitId, {
      agentSessionSource: 'imported',
      agentSessionImportedAt: new Date().toISOString(),
      extras: { agentModeImportedSourceSessionId: info.sourceSessionId ?? sessionId, activeLineagePath: null },
    })
    if (before.length > 0)
      await Result.orThrow(deleteConversationTextMessages(before))
    // `open` keeps its first reading unless it is forced, so without `true` the split would go on
    // showing the replaced messages.
    await messages.open(true)
  }

  const titleOf = (agentId: string, sessionId: string) => agents.sessionListByAgentId[agentId]?.find(listed => listed.sessionId === sessionId)?.title

  async function load(sessionId: string, changes: Partial<AgentModeSetup> = {}): Promise<boolean> {
    if (turn.isBusy.value)
      return false
    const release = turn.hold()
    session.lastError.value = null
    // A copy, since the catch branch may need the values from before `choose`.
    const before = { ...setup.setup.value }
    const isElsewhere = Object.keys(changes).length > 0
    try {
      if (isElsewhere && !await setup.choose(changes)) {
        await setup.choose({ agentId: changes.agentId })
        return false
      }
      if (!await setup.settleFolder())
        return false
      await setup.inOrder(() => bring(sessionId))
      return true
    }
    catch (error) {
      logError('[agentMode] A session could not be brought over', error)
      // Else the next prompt would go to that session's folder. The agent stays chosen, so that the user can pick another of its sessions.
      if (isElsewhere) {
        await setup.inOrder(session.forget)
        // Coming from agent A in /a, a failed session of agent B in /b leaves B chosen in /a. If
        // the failed session belongs to A as well, the whole earlier setup returns.
        await setup.choose(changes.agentId === before.agentId ? before : { agentId: changes.agentId, workspacePath: before.workspacePath })
        await setup.begin()
      }
      void session.fail(error)
      return false
    }
    finally {
      // Also reached from the early returns above, so the turn is let go however the attempt ends.
      session.isCreatingSession.value = false
      release()
    }
  }

  return {
    // Agent and folder are always among the changes, so a failure here steps back even if both
    // equal the current ones. A missing model adds no key.
    loadSession: ({ agentId, sessionId, workspacePath, modelId }: AgentModeRememberedSession) =>
      load(sessionId, { agentId, workspacePath, ...modelId && { modelId } }),
    // Passes no changes, so a failure skips both the forgetting and the return to an earlier
    // setup.
    reloadFromAgent: async () => session.sessionId.value ? load(session.sessionId.value) : false,
  }
}
