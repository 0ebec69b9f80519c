import type { ChatSplit } from './chatSplit.ts'
import type { NewConversation, SessionState } from './sessionState.ts'
import type { createSplits } from './splits.ts'
import { flagsOfKind, isPlainKind, kindOfHandoff, kindOfMnemonic, kindOfStoredType } from '#ui/core/conversations/conversationKinds.ts'
import { getFeatureChatHandoff, ONBOARDING_PERSONA_HANDOFF_STORAGE_KEY, takeFeatureChatHandoff } from '#ui/core/conversations/featureChatHandoff.ts'
import { copyRecord } from '#ui/core/json.ts'
import { logDebug, logError, logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { answerOf } from '#ui/core/room.ts'
import { flushAgentSessionCleanup } from '#ui/data/conversations/agentSessionCleanup.ts'
import { fetchConversationTextWithChatSplits } from '#ui/data/conversations/chatSplits.ts'
import { clearConversationStreamingFlags } from '#ui/data/conversations/streamingFlags.ts'
import { DEFAULT_ORPHANAGE_PROJECT_ID } from '#ui/data/folders.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { openAddOn } from '../composer/openedAddOn.ts'
import { joinDrafts, ownDraft } from './chatSplit.ts'
import { forgetLeftVaporConversations } from './forgetLeftVaporConversations.ts'
import { projectChoices } from './projectChoices.ts'
import { unsavedConversation } from './sessionState.ts'
import { stopReplies } from './splits.ts'
import { useSplitPrompt, useSplitSubmittingFlag } from './splitState.ts'

export interface LoadRequest { conversationTextId?: string, projectId?: string, presetId?: string, conversationTypeMnemonic?: string }

function takeOnboardingPersona(): { id: string } | null {
  const id = sessionStorage.getItem(ONBOARDING_PERSONA_HANDOFF_STORAGE_KEY)?.trim()
  sessionStorage.removeItem(ONBOARDING_PERSONA_HANDOFF_STORAGE_KEY)
  return id ? { id } : null
}

/** How a conversation comes on screen, as a new one, from a preset or from the database, and how it leaves. */
export function createOpening(state: SessionState, { makeSplit, addNewSplit }: ReturnType<typeof createSplits>) {
  const { activeConversation, availableSplits, promptHolds, findSplit, replaceSplits } = state
  const projects = useConversationTextProjectsStore()
  /** The last load wins: every load compares its number after each wait. */
  let loadCounter = 0
  let areLeftoversGone = false
  let inheritance: Promise<unknown> = Promise.resolve()

  /** A new conversation takes over what its project has chosen, unless it brings a choice of its own. */
  async function inheritChoices(splits: ChatSplit[]): Promise<void> {
    const { projectId } = activeConversation.value
    const choices = await Result.from(async () => projectChoices(await projects.collectInheritedOptions(projectId)))
    if (choices.isErr)
      return logWarn('Failed to collect the options of the project', choices.error)
    for (const split of splits) {
      for (const [key, value] of Object.entries(choices.value))
        split[key as 'rtdInfo'] ??= copyRecord(value as ChatSplit['rtdInfo'])
    }
  }

  /** What somebody was writing while a new conversation was on its way: it belongs into that, with its files. */
  function unsentDraft(): ReturnType<typeof joinDrafts> | undefined {
    if (!activeConversation.value.isTransient || activeConversation.value.isVapor)
      return undefined
    const drafts = availableSplits.value.filter(({ id }) => !useSplitSubmittingFlag(id).value).map(split => ownDraft(useSplitPrompt(split.id).value, split))
    const draft = joinDrafts(drafts)
    return draft.text ? draft : undefined
  }

  function beginTransientConversation({ featureChatHandoff: handoff, ...conversation }: NewConversation): void {
    const draft = handoff ? undefined : unsentDraft()
    void replaceSplits([])
    activeConversation.value = unsavedConversation(conversation)
    const { isForgeCanvas, isVapor, isCrewSession, isAgentMode, isImageStudioSession } = activeConversation.value
    const onboardingPersona = isForgeCanvas || isVapor || isCrewSession || isAgentMode || isImageStudioSession ? null : takeOnboardingPersona()
    const split = makeSplit({
      attachments: draft?.attachments ?? null,
      personaInfo: handoff?.personaId ? { id: handoff.personaId } : onboardingPersona,
      crewInfo: handoff?.crewId ? { id: handoff.crewId } : null,
      knowledgeStacksInfo: handoff?.knowledgeStackId ? { knowledgeStackIds: [handoff.knowledgeStackId] } : null,
      toolsetsInfo: handoff?.toolsetId ? { toolsetIds: [handoff.toolsetId] } : null,
      liveContextsInfo: handoff?.liveContextId ? { liveContextIds: [handoff.liveContextId] } : null,
    }, { initialPrompt: handoff?.promptText, isLibraryPrompt: true, initialSlashCommand: handoff?.slashCommandName })
    if (draft)
      useSplitPrompt(split.id).value = draft.text
    if (handoff?.turnstile)
      answerOf('startTurnstile')?.(split.id, handoff.turnstile)
    if (handoff?.addOnId)
      openAddOn(split.id, handoff.addOnId)
    inheritance = inheritChoices([split])
  }

  async function loadFromPreset(presetId: string, projectId: string | undefined, loadNumber: number): Promise<void> {
    logDebug('Loading transient conversation from preset', presetId)
    const presetSplits = await answerOf('findPresetSplits')?.(presetId)
    if (loadNumber !== loadCounter)
      return
    if (!presetSplits?.length) {
      logError('Failed to find preset', presetId)
      return beginTransientConversation({ projectId })
    }
    void replaceSplits([])
    activeConversation.value = unsavedConversation({ projectId, isCrewSession: presetSplits.some(({ attributes }) => attributes.crewInfo) })
    for (const { attributes, renderingProps, turnstile, onMade } of presetSplits) {
      const split = makeSplit(attributes, { size: 100 / presetSplits.length, ...renderingProps })
      onMade?.(split.id)
      if (turnstile)
        answerOf('startTurnstile')?.(split.id, turnstile)
    }
    inheritance = inheritChoices([...availableSplits.value])
    await answerOf('afterPreset')?.(presetId, availableSplits.value)
  }

  async function loadConversation({ conversationTextId, projectId, presetId, conversationTypeMnemonic }: LoadRequest): Promise<void> {
    const loadNumber = ++loadCounter
    const isOutdated = () => loadNumber !== loadCounter
    const handoff = conversationTextId ? getFeatureChatHandoff(conversationTextId) : null
    const kind = flagsOfKind(kindOfHandoff(handoff?.conversationKind) ?? kindOfMnemonic(conversationTypeMnemonic))
    // The load of any other conversation has been given up by now.
    if (!presetId && conversationTextId && activeConversation.value.id === conversationTextId)
      return
    if (!areLeftoversGone) {
      areLeftoversGone = true
      void forgetLeftVaporConversations(conversationTextId)
    }
    await flushAgentSessionCleanup()
    if (isOutdated())
      return
    promptHolds.clear()
    if (presetId)
      return isPlainKind(kind) ? loadFromPreset(presetId, projectId, loadNumber) : logError('Cannot load this conversation type with a preset')
    if (!conversationTextId)
      return beginTransientConversation({ projectId, ...kind, featureChatHandoff: handoff })

    // Replies that were cut off by a crash or a quit stop spinning.
    if (!projects.streamingSplitIds[conversationTextId]?.length)
      await clearConversationStreamingFlags(conversationTextId)
    const loaded = await fetchConversationTextWithChatSplits(conversationTextId)
    if (isOutdated())
      return
    if (loaded.isErr) {
      // Only a handoff knows the id of a new conversation beforehand. Any other id may belong to a conversation in another workspace.
      beginTransientConversation({ conversationId: handoff ? conversationTextId : undefined, projectId, ...kind, featureChatHandoff: handoff })
      takeFeatureChatHandoff(conversationTextId)
      return
    }
    const { chatSplits, type, chatSplitsOrder, createdAt, ...row } = loaded.value
    // A split that has moved here from the conversation on screen begins anew: its state belongs to that conversation.
    if (chatSplits.some(({ id, conversationId }) => (findSplit(id)?.conversationId ?? conversationId) !== conversationId)) {
      await replaceSplits([])
      if (isOutdated())
        return
    }
    const loadedKind = kindOfStoredType(type)
    activeConversation.value = { ...flagsOfKind(loadedKind), ...row, projectId: row.projectId ?? DEFAULT_ORPHANAGE_PROJECT_ID, isTransient: false }
    const splits = chatSplits.map((split): ChatSplit => ({
      ...split,
      renderingProps: { isTransient: false, size: 100 / chatSplits.length, isSyncOn: split.extras?.syncState ?? !loadedKind?.isSyncOff },
    }))
    void replaceSplits(splits)
    // The program ended before the splits were stored. The draft is kept under the first one's id.
    if (splits.length === 0)
      await addNewSplit({ id: chatSplitsOrder?.[0] })
  }

  async function reset(): Promise<void> {
    const { id, isVapor } = activeConversation.value
    logDebug('Resetting conversation text session', id)
    // A load that is still under way must not open its conversation behind another page.
    loadCounter++
    if (isVapor) {
      stopReplies(availableSplits.value.map(split => split.id))
      availableSplits.value.forEach(split => useSplitPrompt(split.id).value = '')
    }
    promptHolds.clear()
    const torndown = replaceSplits([])
    activeConversation.value = { ...unsavedConversation(), id: '' }
    await torndown
    if (isVapor)
      await projects.deleteConversationNode(id)
  }

  return {
    loadConversation,
    startTransientConversation(conversation: NewConversation): void {
      loadCounter++
      beginTransientConversation(conversation)
    },
    reset,
    /** Resolves when the splits of a new conversation have what their project hands to them. */
    untilInherited: () => inheritance,
  }
}
