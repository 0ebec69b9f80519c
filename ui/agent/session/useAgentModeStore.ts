/*
 * Ties the parts of one split's agent together and hands them out as a single object. The session
 * reports through callbacks: updates go to the turns, changes of mode or settings to the setup,
 * and permission requests into a list kept here. That list is shared state: its first entry is the
 * pending request, and while it has entries the split's id stands in askingSplitIds. The parts are
 * built in order of dependence, and the setup begins only once all of them exist.
 */
import type { ACPPermissionRequest } from '#shared/agents/sessionEvents.ts'
import type { AgentModeMembers, AgentModeRememberedSession } from './agentModeMembers.ts'
import { computed, shallowRef, watchEffect } from 'vue'
import { ASK_MODE_ID, mapToAgentMode } from '#shared/agents/sessionModes.ts'
import { restoreIfArchived } from '#ui/chat/conversationActions/restoreIfArchived.ts'
import { placeOfSplit } from '#ui/chat/split/placeOfSplit.ts'
import { defineScopedStore } from '#ui/chat/split/scopedStore.ts'
import { askingSplitIds } from '#ui/core/conversations/askingSplitIds.ts'
import { commandsOf, firstModeOf, modesOf } from '../agents/agentOffers.ts'
import { AgentRequestError, requestAgents } from '../agents/requestAgents.ts'
import { createAgentTurns } from './agentTurns.ts'
import { createSessionImport } from './sessionImport.ts'
import { createSplitMessages } from './splitMessages.ts'
import { createSplitPlans } from './splitPlans.ts'
import { createSplitSession } from './splitSession.ts'
import { createSplitSetup } from './splitSetup.ts'

/** The coding agent of one split. It lives until the split is torn down, also while another conversation shows. */
export const useAgentModeStore: (splitId: string) => AgentModeMembers = defineScopedStore((splitId) => {
  /** Agents may ask for several calls at once. */
  const permissions = shallowRef<ACPPermissionRequest[]>([])
  // The assignment is also the return value, so a caller gets the shortened list. A new array is
  // needed because a shallowRef does not notice changes inside the old one.
  const dropPermission = (id: string) => permissions.value = permissions.value.filter(({ requestId }) => requestId !== id)
  // The cleanup runs before each new run and when the effect stops, so the id leaves the set once
  // the last request is gone. With requests still waiting, it is taken out and added again.
  watchEffect((onCleanup) => {
    if (permissions.value.length === 0)
      return
    askingSplitIds.add(splitId)
    onCleanup(() => askingSplitIds.delete(splitId))
  })

  const place = placeOfSplit(splitId)
  // The callbacks name turns and setup, which are declared further down. They may only run after
  // those lines: a call while the session is being created would throw a ReferenceError.
  const session = createSplitSession(splitId, {
    onUpdate: update => turns.record(update),
    onModeChange: modeId => setup.takeMode(modeId),
    onSettingsChange: session => setup.takeModel(session),
    onPermission(request) {
      // A request that comes again under the same id replaces the earlier one and moves to the
      // end: with a and b waiting, a new a leaves b, a.
      permissions.value = [...dropPermission(request.requestId), request]
      // In the archive nothing would tell that the agent waits.
      void restoreIfArchived(place.conversationId)
    },
    onPermissionEnd: dropPermission,
    // Emptying the list also takes the split out of askingSplitIds, through the effect above.
    onEnd: () => permissions.value = [],
  })
  const setup = createSplitSetup(splitId, session)
  const plans = createSplitPlans(splitId)
  const messages = createSplitMessages(splitId, plans)
  const turns = createAgentTurns({ splitId, session, setup, messages, plans })
  const { loadSession, reloadFromAgent } = createSessionImport({ splitId, session, setup, messages })
  // Not awaited, so the store is returned while the setup may still be at work. It stands last so
  // that session callbacks find the turns in place.
  void setup.begin()

  async function respondToPermission(optionId: string): Promise<void> {
    // Answers the first request in the list, the same one that pendingPermission shows, so the
    // option must belong to that one.
    const [request] = permissions.value
    if (!request)
      return
    const { sessionId, requestId } = request
    // Dropped before the wait, so the next request shows at once and a second call does not answer
    // this one twice.
    dropPermission(requestId)
    try {
      await requestAgents('agents:respondToPermission', { sessionId, requestId, optionId })
    }
    catch (error) {
      void session.fail(error)
      // The answer did not get through, so the request shows again. A refusal means that the agent no longer waits for it.
      if (!(error instanceof AgentRequestError))
        permissions.value = [request, ...permissions.value]
    }
  }

  const agentId = computed(() => setup.setup.value.agentId ?? '')
  /** Until there is a session, the modes that the agent offered the last time. */
  const modeState = computed(() => {
    // A running session's own modes win over the setup's choice.
    if (session.currentSession.value)
      return session.currentSession.value.modeState
    const offered = modesOf(agentId.value)
    const chosen = setup.startMode(setup.setup.value)
    // A chosen mode that matches none of the offered ones is added to them, so that the current
    // mode can be found in the list. With two modes offered and a third chosen, three are
    // available. If nothing is offered, the list stays empty.
    const isListed = chosen === null || offered.length === 0 || mapToAgentMode(offered, chosen) !== null
    const availableModes = isListed ? offered : [...offered, { id: chosen, name: chosen }]
    // The choice comes first, then the agent's first mode, and only then whatever matches
    // ASK_MODE_ID in the list.
    return { availableModes, currentModeId: chosen ?? firstModeOf(agentId.value) ?? mapToAgentMode(availableModes, ASK_MODE_ID) }
  })

  return {
    setup: computed(() => setup.setup.value),
    untrustedFolder: computed(() => setup.untrustedFolder.value),
    choose: setup.choose,
    sessionId: computed(() => session.sessionId.value),
    currentSession: computed(() => session.currentSession.value),
    isCreatingSession: computed(() => session.isCreatingSession.value),
    isSessionLost: computed(() => session.isSessionLost.value),
    availableCommands: computed(() => session.currentSession.value?.availableCommands ?? commandsOf(agentId.value, setup.setup.value.workspacePath)),
    modeState,
    latestUsage: computed(() => session.latestUsage.value),
    lastError: computed(() => session.lastError.value),
    clearLastError: () => void (session.lastError.value = null),
    forgetSession: () => setup.inOrder(session.forget),
    loadSession: (remembered: AgentModeRememberedSession) => loadSession(remembered),
    reloadFromAgent,
    ...messages.members,
    ...turns.members,
    pendingPermission: computed(() => permissions.value[0] ?? null),
    respondToPermission,
    currentPlan: computed(() => plans.currentPlan.value),
    planHistory: computed(() => plans.planHistory.value),
    planMarkdown: computed(() => plans.planMarkdown.value),
    forceCompletePlan: plans.forceCompletePlan,
  }
})
