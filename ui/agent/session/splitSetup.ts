import type { ACPAgentId } from '#shared/agents/agentIds.ts'
import type { ACPSessionInfo, CreateSessionRequest } from '#shared/channels/agents.ts'
import type { ChatSplitExtras } from '#ui/data/schema/chatSplitExtras.ts'
import type { AgentModeSetup } from './agentModeMembers.ts'
import type { SplitSession } from './splitSession.ts'
import { ref, watch } from 'vue'
import { canChangeFolder, isLocalAgentId } from '#shared/agents/agentIds.ts'
import { deriveACPCurrentModelId, deriveACPModelOptions } from '#shared/agents/configOptions.ts'
import { mapToAgentMode } from '#shared/agents/sessionModes.ts'
import { createOrder } from '#shared/createOrder.ts'
import { withoutOwnWorktree } from '#shared/git/ownWorktree.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { useSplitPrompt, useSplitSubmittingFlag } from '#ui/chat/session/splitState.ts'
import { useStreamingFlag } from '#ui/core/conversations/streamingFlag.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { offeredMode, prefetchOffer } from '../agents/agentOffers.ts'
import { folderIdOf } from '../agents/conversationFiles.ts'
import { isFolderMissing } from '../agents/isFolderMissing.ts'
import { chooseAgent, lastChoicesFor, lastFolder, rememberChoices, rememberFolder } from '../agents/lastChoices.ts'
import { findLocalProvider } from '../agents/localAgentProviders.ts'
import { AgentRequestError, requestAgents } from '../agents/requestAgents.ts'
import { askToTrustFolder, isTrustedFolder } from '../agents/trustedFolders.ts'
import { useAgentsStore } from '../agents/useAgentsStore.ts'
import { keepOnSplit } from './keepOnSplit.ts'

type SetupKey = keyof AgentModeSetup

/** Gemini and agents on local models learn their model when their process starts. */
const takesModelAtStartOnly = (agentId: string) => agentId === 'gemini' || isLocalAgentId(agentId)

function extrasOfSetup({ workspacePath, modelId, reasoning, modeId }: AgentModeSetup): Partial<ChatSplitExtras> {
  return {
    agentModeStartWithoutFolder: workspacePath === '',
    agentModeSessionRuntimeModelId: modelId,
    agentModeSessionRuntimeReasoningValue: reasoning,
    agentModeSessionRuntimeModeId: modeId,
  }
}

/** Who works for a split, where and how. */
export function createSplitSetup(splitId: string, session: SplitSession) {
  const agents = useAgentsStore()
  const isStreaming = useStreamingFlag(splitId)
  const isHeld = useSplitSubmittingFlag(splitId)
  const conversation = useActiveTextConversationSession()
  const split = conversation.availableSplits.find(({ id }) => id === splitId)
  const { extras } = split ?? {}

  /** A folder that came with the split or its project. Until the user trusts it, the split has none. */
  const untrustedFolder = ref<string | null>(null)
  function receiveFolder(path: string | null | undefined): string | null {
    if (!path || isTrustedFolder(path))
      return path || null
    untrustedFolder.value = path
    return null
  }

  const setup = ref<AgentModeSetup>({
    agentId: split?.agentId ?? null,
    workspacePath: receiveFolder(split?.workspacePath) ?? (extras?.agentModeStartWithoutFolder ? '' : null),
    modelId: extras?.agentModeSessionRuntimeModelId ?? null,
    reasoning: extras?.agentModeSessionRuntimeReasoningValue ?? null,
    modeId: extras?.agentModeSessionRuntimeModeId ?? null,
  })
  /** What the screen shows may still be on its way to the agent. */
  const inForce: AgentModeSetup = { ...setup.value }

  // The user may also trust the folder in another split.
  watch(() => untrustedFolder.value !== null && isTrustedFolder(untrustedFolder.value), (isTrusted) => {
    if (!isTrusted)
      return
    setup.value.workspacePath = inForce.workspacePath = untrustedFolder.value
    untrustedFolder.value = null
  }, { flush: 'sync' })

  /** Changes and prompts reach the agent in the order in which the user made them. */
  const inOrder = createOrder()

  /** A new session takes over the last one's mode, if the agent offers it. A session that goes on keeps its own, which may be offered in its folder alone. */
  const startMode = ({ agentId, modeId }: AgentModeSetup) => session.sessionId.value ? modeId : offeredMode(agentId ?? '', modeId)

  function startRequest(start: AgentModeSetup = inForce): CreateSessionRequest {
    const { agentId, workspacePath, modelId, reasoning } = start
    const modeId = startMode(start)
    return {
      agentId: agentId as ACPAgentId,
      conversationId: folderIdOf(split?.conversationId ?? conversation.activeConversation.id, useWorkspacesStore().activeWorkspace),
      ...workspacePath && { workspacePath },
      ...modelId && { model: modelId },
      ...reasoning !== null && { reasoning: String(reasoning) },
      ...modeId && { modeId },
      ...findLocalProvider(agentId ?? ''),
    }
  }

  /** Takes over what the agent has decided by itself. A newer choice of the user's is still on its way to the agent, and stays. */
  function take(key: 'modelId' | 'modeId', id: string): void {
    if (inForce[key] === id)
      return
    if (setup.value[key] === inForce[key])
      setup.value[key] = id
    inForce[key] = id
    void keepOnSplit(splitId, { extras: extrasOfSetup(inForce) })
  }

  /** Shows the model that the agent has taken in place of the chosen one. One that is no longer offered is not shown in any case. */
  function takeModel({ agentId, configOptions }: ACPSessionInfo): void {
    const taken = deriveACPCurrentModelId(configOptions)
    if (taken && !takesModelAtStartOnly(agentId) && deriveACPModelOptions(configOptions).some(({ id }) => id === inForce.modelId))
      take('modelId', taken)
  }

  async function setModel(choice: { sessionId: string, modelId?: string, reasoning?: string }): Promise<void> {
    try {
      session.renew(await requestAgents('agents:setSessionModel', choice))
    }
    catch (error) {
      if (error instanceof AgentRequestError && error.data) {
        const info = error.data as ACPSessionInfo
        session.renew(info)
        takeModel(info)
      }
      throw error
    }
  }

  async function apply(changes: Partial<AgentModeSetup>): Promise<void> {
    const next = { ...inForce, ...changes }
    const isChanged = (key: SetupKey) => next[key] !== inForce[key]
    const sessionId = session.sessionId.value
    if (isChanged('agentId')) {
      await session.forget()
    }
    else if (isChanged('workspacePath') && sessionId) {
      if (canChangeFolder(inForce.agentId ?? ''))
        await session.load(sessionId, startRequest(next))
      // When its folder is gone, the session cannot go on: a new one is told what was said.
      else if (await isFolderMissing(inForce.workspacePath))
        await session.forget()
      else
        throw new Error(t('agentMode.session.folderIsFixed'))
    }
    else if (session.currentSession.value && sessionId) {
      // Also sends the same mode again, which takes back what the user has allowed for good since.
      if (changes.modeId)
        session.renew(await requestAgents('agents:setSessionMode', { sessionId, modeId: changes.modeId }))
      // The mode is set, even when the model that was chosen with it is refused.
      inForce.modeId = next.modeId
      const isOtherModel = isChanged('modelId')
      if (isOtherModel && (takesModelAtStartOnly(inForce.agentId ?? '') || !next.modelId))
        session.outdate()
      else if (isOtherModel || (isChanged('reasoning') && next.reasoning !== null))
        await setModel({ sessionId, ...isOtherModel && { modelId: next.modelId! }, ...next.reasoning !== null && { reasoning: String(next.reasoning) } })
    }
    Object.assign(inForce, changes)
    if (inForce.workspacePath !== null)
      untrustedFolder.value = null
    await keepOnSplit(splitId, { agentId: inForce.agentId, workspacePath: inForce.workspacePath || untrustedFolder.value, extras: extrasOfSetup(inForce) })
  }

  async function change(changes: Partial<AgentModeSetup>): Promise<boolean> {
    const isMove = (['agentId', 'workspacePath'] as const).some(key => key in changes && changes[key] !== setup.value[key])
    if (isMove && isStreaming.value)
      return false
    Object.assign(setup.value, changes)
    try {
      await inOrder(() => apply(changes))
    }
    catch (error) {
      void session.fail(error)
      // What the user has chosen anew since stays.
      for (const key of Object.keys(changes) as SetupKey[]) {
        if (setup.value[key] === changes[key])
          Object.assign(setup.value, { [key]: inForce[key] })
      }
      return false
    }
    return true
  }

  // The first prompt finds a session that is ready.
  watch(() => [setup.value.agentId, setup.value.workspacePath] as const, ([agentId, workspacePath]) => {
    if (agentId && !session.sessionId.value && !isHeld.value)
      void prefetchOffer(agentId, workspacePath || undefined)
  })

  /** Models and modes of one agent mean nothing to the next. */
  async function choose(wanted: Partial<AgentModeSetup>): Promise<boolean> {
    if (wanted.workspacePath && !isTrustedFolder(wanted.workspacePath) && !await askToTrustFolder(wanted.workspacePath))
      return false
    const isOtherAgent = wanted.agentId && wanted.agentId !== setup.value.agentId
    const isDone = await change(isOtherAgent ? { ...lastChoicesFor(wanted.agentId!), ...wanted } : wanted)
    if (isDone)
      rememberChoices(inForce, wanted.modeId)
    if (isDone && wanted.workspacePath)
      rememberFolder(wanted.workspacePath)
    return isDone
  }

  async function firstFolder(): Promise<string | null> {
    // Read before the first `await`: another conversation may open meanwhile.
    const beside = conversation.availableSplits.findLast(({ id, workspacePath }) => id !== splitId && workspacePath)?.workspacePath
    const { currentProject } = await useConversationTextProjectsStore().collectInheritedOptions(conversation.activeConversation.projectId)
    const ofProject = currentProject?.extras?.workspacePath
    if (typeof ofProject === 'string' && ofProject.trim())
      return receiveFolder(ofProject)
    return beside ? receiveFolder(withoutOwnWorktree(beside)) : lastFolder()
  }

  /** A new split begins as the last one was set up. What the user chooses meanwhile stays, and so does a mode that came with the split. */
  async function begin(): Promise<void> {
    if (setup.value.agentId)
      return agents.detectAgents()
    const folder = setup.value.workspacePath ?? (untrustedFolder.value ? null : await firstFolder())
    const givenMode = extras?.agentModeSessionRuntimeModeId
    const takeOver = async (given: string | null) => {
      const agentId = chooseAgent(agents.availableAgents)
      if (agentId && agentId !== given && setup.value.agentId === given && !session.sessionId.value)
        await change({ ...lastChoicesFor(agentId), ...givenMode && { modeId: givenMode }, agentId, workspacePath: setup.value.workspacePath ?? folder })
      return agentId
    }
    const given = await takeOver(null)
    await agents.detectAgents()
    // A prompt that is being written for one agent must reach no other.
    const isWritten = given && useSplitPrompt(splitId).value.trim()
    if (!isWritten && !agents.installedAgents.some(({ id }) => id === given))
      await takeOver(given)
  }

  // The user may install the first agent while this split is open.
  watch(() => agents.installedAgents.length, () => !setup.value.agentId && void begin())

  return {
    setup,
    untrustedFolder,
    /** Asks whether the user trusts the split's folder, before anything is done there. */
    settleFolder: async (): Promise<boolean> => untrustedFolder.value === null || askToTrustFolder(untrustedFolder.value),
    choose,
    inOrder,
    begin,
    startRequest,
    startMode,
    /** Whether the agent stands as the screen showed it when the user pressed Enter. */
    isInForce: (shown: AgentModeSetup) => (Object.keys(shown) as SetupKey[]).every(key => shown[key] === inForce[key]),
    /** Takes over the folder that a prompt has made for the agent, unless the user has gone on to another one meanwhile. */
    async takeFolder(workspacePath: string, former: string): Promise<void> {
      if (workspacePath === former || former !== (inForce.workspacePath ?? ''))
        return
      if (setup.value.workspacePath === inForce.workspacePath)
        setup.value.workspacePath = workspacePath
      inForce.workspacePath = workspacePath
      await keepOnSplit(splitId, { workspacePath })
    },
    takeModel,
    takeMode: (modeId: string): void => take('modeId', modeId),
    /** A session may begin with less than was chosen for it. */
    takeStart(info: ACPSessionInfo): void {
      takeModel(info)
      const { availableModes, currentModeId } = info.modeState
      if (currentModeId && inForce.modeId && mapToAgentMode(availableModes, inForce.modeId) === null)
        take('modeId', currentModeId)
    },
  }
}

export type SplitSetup = ReturnType<typeof createSplitSetup>
