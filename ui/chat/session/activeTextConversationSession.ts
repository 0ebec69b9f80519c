import type { KindFlags } from '#ui/core/conversationKinds.ts'
import type { FeatureChatHandoff } from '#ui/core/featureChatHandoff.ts'
import type { ConversationTextRow } from '#ui/data/schema/schema.ts'
import type { ChatSplit, SplitAttributes, SplitRenderingProps } from './chatSplit.ts'
import { useEventBus } from '@vueuse/core'
import { defineStore } from 'pinia'
import { computed, nextTick, reactive, ref, watch } from 'vue'
import { navigationRequests, pendingChatNavigation } from '#ui/chat/split/chatNavigation.ts'
import { cleanupSplitState, useSplitPrompt, useSplitSubmittingFlag } from '#ui/chat/split/splitState.ts'
import { useAppearanceStore } from '#ui/core/appearance/appearanceStore.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { DEFAULT_ORPHANAGE_PROJECT_ID } from '#ui/core/constants/folders.ts'
import { flagsOfKind, isPlainKind, kindOfFlags, kindOfHandoff, kindOfMnemonic, kindOfStoredType } from '#ui/core/conversationKinds.ts'
import { getFeatureChatHandoff, ONBOARDING_PERSONA_HANDOFF_STORAGE_KEY, takeFeatureChatHandoff } from '#ui/core/featureChatHandoff.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { stopJobsWritingInto } from '#ui/core/jobs.ts'
import { copyRecord } from '#ui/core/json.ts'
import { logDebug, logError, logNotice, logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { answerOf } from '#ui/core/room.ts'
import { deleteConversationTextChatSplits, fetchConversationTextWithChatSplits, saveConversationTextChatSplit, updateConversationTextChatSplit } from '#ui/data/conversations/chatSplits.ts'
import { createNewConversationText } from '#ui/data/conversations/conversationTexts.ts'
import { clearConversationStreamingFlags } from '#ui/data/conversations/streamingFlags.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { ensureProject } from '#ui/data/projects/projectRows.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { flushAgentSessionCleanup, queueAgentSessionCleanup } from './agentSessionCleanup.ts'
import { newChatSplit, rowOfSplit } from './chatSplit.ts'
import { forgetLeftVaporConversations } from './forgetLeftVaporConversations.ts'
import { projectChoices } from './projectChoices.ts'
import './sessionAdditions.ts'

export interface ActiveConversation extends KindFlags, Pick<ConversationTextRow, 'id' | 'title'>, Partial<Pick<ConversationTextRow, 'archivedAt' | 'lastActivityAt' | 'extras' | 'shadowPersonaSettings'>> {
  projectId: string
  /** The conversation exists in memory only. */
  isTransient: boolean
}

export interface NewConversation extends Partial<KindFlags> {
  conversationId?: string
  projectId?: string | null
  featureChatHandoff?: FeatureChatHandoff | null
}

export interface LoadRequest { conversationTextId?: string, projectId?: string, presetId?: string, conversationTypeMnemonic?: string }

function unsavedConversation({ conversationId, projectId, ...kind }: NewConversation = {}): ActiveConversation {
  return {
    ...flagsOfKind(),
    ...kind,
    id: conversationId?.trim() || generateId(),
    projectId: projectId || DEFAULT_ORPHANAGE_PROJECT_ID,
    title: '',
    isTransient: true,
    archivedAt: null,
  }
}

function takeOnboardingPersona(): { id: string } | null {
  const id = sessionStorage.getItem(ONBOARDING_PERSONA_HANDOFF_STORAGE_KEY)?.trim()
  sessionStorage.removeItem(ONBOARDING_PERSONA_HANDOFF_STORAGE_KEY)
  return id ? { id } : null
}

/** Only these are written: of the others the row may know more than the split on screen, such as the branch that is followed. */
function changedEntries<T extends object>(before: Partial<T> | null, after: T): Partial<T> {
  const isChanged = ([key, value]: [string, unknown]) => JSON.stringify(value) !== JSON.stringify(before?.[key as keyof T])
  return Object.fromEntries(Object.entries(after).filter(isChanged)) as Partial<T>
}

/** The one conversation on screen, its splits side by side, and whether they are stored yet. */
export const useActiveTextConversationSession = defineStore('activeTextConversationSession', () => {
  const projects = useConversationTextProjectsStore()
  const activeConversation = ref<ActiveConversation>(unsavedConversation())
  const availableSplits = ref<ChatSplit[]>([])
  /** Texts that a split's composer takes over when it first shows. */
  const promptHolds = reactive(new Map<string, string>())
  /** The last load wins: every load compares its number after each wait. */
  let loadCounter = 0
  let areLeftoversGone = false
  let inheritance: Promise<unknown> = Promise.resolve()

  const visibleSplits = computed(() => availableSplits.value.filter(({ extras }) => !extras?.isHidden))
  const findSplit = (id: string) => availableSplits.value.find(split => split.id === id)

  /** The state of splits that left is torn down once no screen is bound to them any more. */
  async function replaceSplits(splits: ChatSplit[]): Promise<void> {
    const outgoing = availableSplits.value.filter(({ id }) => !splits.some(split => split.id === id))
    availableSplits.value = splits
    if (outgoing.length === 0)
      return
    await nextTick()
    for (const split of outgoing) {
      if (!findSplit(split.id))
        cleanupSplitState({ chatSplitId: split.id })
    }
  }

  function makeSplit(attributes: SplitAttributes, renderingProps: Partial<SplitRenderingProps>): ChatSplit {
    availableSplits.value.push(newChatSplit(activeConversation.value.id, attributes, renderingProps))
    const split = availableSplits.value.at(-1)!
    if (renderingProps.initialPrompt)
      promptHolds.set(split.id, renderingProps.initialPrompt)
    return split
  }

  /** A new conversation takes over what its project has chosen, unless it brings a choice of its own. */
  async function inheritChoices(splits: ChatSplit[]): Promise<void> {
    const { projectId } = activeConversation.value
    const inherited = await Result.from(() => projects.collectInheritedOptions(projectId))
    if (inherited.isErr)
      return logWarn('Failed to collect the options of the project', inherited.error)
    for (const split of splits) {
      for (const [key, value] of Object.entries(projectChoices(inherited.value)))
        split[key as 'rtdInfo'] ??= copyRecord(value as ChatSplit['rtdInfo'])
    }
  }

  /** What somebody was writing while a new conversation was on its way: it belongs into that. */
  function unsentDraft(): string | undefined {
    if (!activeConversation.value.isTransient || activeConversation.value.isVapor)
      return undefined
    return visibleSplits.value.filter(({ id }) => !useSplitSubmittingFlag(id).value).map(({ id }) => useSplitPrompt(id).value).find(Boolean)
  }

  function beginTransientConversation({ featureChatHandoff: handoff, ...conversation }: NewConversation): void {
    const draft = unsentDraft()
    void replaceSplits([])
    activeConversation.value = unsavedConversation(conversation)
    const { isForgeCanvas, isVapor, isCrewSession, isAgentMode, isImageStudioSession } = activeConversation.value
    const onboardingPersona = isForgeCanvas || isVapor || isCrewSession || isAgentMode || isImageStudioSession ? null : takeOnboardingPersona()
    const split = makeSplit({
      personaInfo: handoff?.personaId ? { id: handoff.personaId } : onboardingPersona,
      crewInfo: handoff?.crewId ? { id: handoff.crewId } : null,
      knowledgeStacksInfo: handoff?.knowledgeStackId ? { knowledgeStackIds: [handoff.knowledgeStackId] } : null,
      toolsetsInfo: handoff?.toolsetId ? { toolsetIds: [handoff.toolsetId] } : null,
      liveContextsInfo: handoff?.liveContextId ? { liveContextIds: [handoff.liveContextId] } : null,
    }, { isSyncOn: !isAgentMode, initialPrompt: handoff?.promptText, initialSlashCommand: handoff?.slashCommandName })
    if (draft && !handoff)
      useSplitPrompt(split.id).value = draft
    if (handoff?.turnstile)
      answerOf('startTurnstile')?.(split.id, handoff.turnstile)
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
    for (const { attributes, renderingProps, turnstile } of presetSplits) {
      const split = makeSplit(attributes, { size: 100 / presetSplits.length, isSyncOn: true, ...renderingProps })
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
    // What was on its way to another conversation has been given up by now.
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
      beginTransientConversation({ conversationId: conversationTextId, projectId, ...kind, featureChatHandoff: handoff })
      takeFeatureChatHandoff(conversationTextId)
      return
    }
    const { chatSplits, type, chatSplitsOrder, createdAt, ...row } = loaded.value
    // A split that has moved here from the conversation on screen begins anew: what is kept for it belongs there.
    if (chatSplits.some(({ id, conversationId }) => (findSplit(id)?.conversationId ?? conversationId) !== conversationId)) {
      await replaceSplits([])
      if (isOutdated())
        return
    }
    const loadedKind = flagsOfKind(kindOfStoredType(type))
    activeConversation.value = { ...loadedKind, ...row, projectId: row.projectId ?? DEFAULT_ORPHANAGE_PROJECT_ID, isTransient: false }
    const splits = chatSplits.map((split): ChatSplit => ({
      ...split,
      renderingProps: { isTransient: false, size: 100 / chatSplits.length, isSyncOn: split.extras?.syncState ?? !loadedKind.isAgentMode },
    }))
    void replaceSplits(splits)
    if (splits.length === 0)
      await addNewSplit()
  }

  function startTransientConversation(conversation: NewConversation): void {
    loadCounter++
    beginTransientConversation(conversation)
  }

  async function saveActiveConversation({ titleHint }: { titleHint?: string } = {}): Promise<boolean> {
    const conversation = activeConversation.value
    // Another conversation may open meanwhile, with splits of its own.
    const splits = [...availableSplits.value]
    await inheritance
    const id = conversation.id.trim() || generateId()
    if (!useWorkspacesStore().activeWorkspace?.slug) {
      logError('No active workspace')
      return false
    }
    const [project, saved] = await Promise.all([
      ensureProject(conversation.projectId),
      createNewConversationText({
        id,
        title: titleHint || t('conversation.newConversation'),
        projectId: conversation.projectId,
        chatSplitsOrder: splits.map(split => split.id),
        type: kindOfFlags(conversation)?.storedType ?? null,
        shadowPersonaSettings: conversation.shadowPersonaSettings ?? null,
        extras: copyRecord(conversation.extras) ?? null,
      }),
    ])
    if (project.isErr) {
      logError('Failed to save project', project.error)
      return false
    }
    if (saved.isErr) {
      logError('Failed to save conversation text', saved.error)
      return false
    }
    const { inheritedSystemPrompt } = await projects.collectInheritedOptions(conversation.projectId)
    const savedSplits = await saveConversationTextChatSplit(splits.map(split => ({
      ...copyRecord(rowOfSplit(split)),
      conversationId: id,
      systemPrompt: copyRecord(split.systemPrompt) ?? inheritedSystemPrompt,
    })))
    if (savedSplits.isErr) {
      logError('Failed to save chat splits', savedSplits.error)
      return false
    }
    await projects.insertConversationTextInProjectTree(saved.value)

    for (const split of splits) {
      split.conversationId = id
      split.renderingProps.isTransient = false
      const row = savedSplits.value.find(({ id }) => id === split.id)
      split.createdAt = row?.createdAt ?? split.createdAt
      // The next split takes it over.
      split.systemPrompt ??= row?.systemPrompt ?? null
    }
    Object.assign(conversation, {
      id,
      title: saved.value.title,
      projectId: saved.value.projectId ?? conversation.projectId,
      isTransient: false,
      shadowPersonaSettings: conversation.shadowPersonaSettings ?? saved.value.shadowPersonaSettings,
      extras: conversation.extras ?? saved.value.extras,
    })
    return true
  }

  /** What a split has to say to the next one: what it says to the model, what it has attached, who answers and who the user is. */
  function attributesFromNeighbour(): SplitAttributes {
    const source = visibleSplits.value.find(({ renderingProps }) => renderingProps.isSyncOn) ?? visibleSplits.value.at(-1) ?? availableSplits.value[0]
    const { systemPrompt = null, attachments = null, personaInfo = null, userPersonaInfo = null, extras } = source ?? {}
    const { promptBeforePersona } = extras ?? {}
    return copyRecord({ systemPrompt, attachments, personaInfo, userPersonaInfo, extras: promptBeforePersona ? { promptBeforePersona } : null })
  }

  async function addNewSplit({ initialAttrs, ...renderingProps }: { initialAttrs?: SplitAttributes } & Partial<SplitRenderingProps> = {}): Promise<ChatSplit> {
    const { isAgentMode, isTransient } = activeConversation.value
    const size = 100 / (visibleSplits.value.length + 1)
    visibleSplits.value.forEach(split => split.renderingProps.size = size)
    const attributes = isAgentMode ? {} : { ...attributesFromNeighbour(), ...initialAttrs }
    const split = makeSplit(attributes, { size, isSyncOn: !isAgentMode, ...renderingProps })
    if (!isTransient) {
      const saved = await saveConversationTextChatSplit([copyRecord(rowOfSplit(split))])
      if (saved.isErr)
        logError('Failed to save chat splits', saved.error)
      else
        Object.assign(split, { createdAt: saved.value[0]!.createdAt, renderingProps: { ...split.renderingProps, isTransient: false } })
    }
    return split
  }

  /** In memory for an unsaved split, written through for a saved one. */
  async function changeSplit(split: ChatSplit | undefined, changes: SplitAttributes): Promise<boolean> {
    if (!split) {
      logNotice('Failed to find split')
      return false
    }
    const stored = changes.extras ? { ...changes, extras: changedEntries(split.extras, changes.extras) } : changes
    Object.assign(split, changes)
    return split.renderingProps.isTransient || (await updateConversationTextChatSplit(split.id, stored)).isOk
  }

  const changeSplitExtras = (split: ChatSplit | undefined, extras: NonNullable<ChatSplit['extras']>) => changeSplit(split, { extras: { ...copyRecord(split?.extras), ...extras } })

  const makeAllSplitsVisible = () => Promise.all(availableSplits.value.filter(({ extras }) => extras?.isHidden).map(split => changeSplitExtras(split, { isHidden: false })))

  /** Nobody can jump to a message in a split that does not show. */
  watch([navigationRequests, availableSplits], () => {
    const target = pendingChatNavigation()
    const split = target?.chatSplitId ? findSplit(target.chatSplitId) : undefined
    if (split?.extras?.isHidden)
      void changeSplitExtras(split, { isHidden: false })
  })

  /** What would be written for nobody any more. */
  const stopReplies = (splitIds: string[]) => useEventBus(BUS_MESSAGES.FORCE_STOP_STREAMING).emit({ splitIds })

  async function removeSplit(id: string): Promise<void> {
    if (!useWorkspacesStore().activeWorkspace)
      return logError('No active workspace')
    const split = findSplit(id)
    stopReplies([id])
    await replaceSplits(availableSplits.value.filter(other => other.id !== id))
    await stopJobsWritingInto(other => other === id)
    if (split && !split.renderingProps.isTransient)
      await deleteConversationTextChatSplits([id])
    if (split?.agentSessionId) {
      queueAgentSessionCleanup(split.agentSessionId)
      await flushAgentSessionCleanup()
    }
    if (availableSplits.value.length === 0)
      await addNewSplit()
    else if (visibleSplits.value.length === 0)
      await makeAllSplitsVisible()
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
    activeConversation,
    availableSplits,
    promptHolds,
    visibleSplits,
    transientSplits: computed(() => availableSplits.value.filter(({ renderingProps }) => renderingProps.isTransient)),
    perpetualSplits: computed(() => availableSplits.value.filter(({ renderingProps }) => !renderingProps.isTransient)),
    isForgeCanvasSession: computed(() => activeConversation.value.isForgeCanvas),
    isPersonaModeSession: computed(() => activeConversation.value.isPersonaMode),
    isCrewSession: computed(() => activeConversation.value.isCrewSession),
    isAgentModeSession: computed(() => activeConversation.value.isAgentMode),
    isImageStudioSession: computed(() => activeConversation.value.isImageStudioSession),
    loadConversation,
    startTransientConversation,
    reset,
    saveActiveConversation,
    /** Resolves when the splits of a new conversation have what their project hands to them. */
    untilInherited: () => inheritance,
    addNewSplit,
    removeSplit,
    hideSplit: (id: string) => changeSplitExtras(findSplit(id), { isHidden: true }),
    makeAllSplitsVisible,
    setChatSplitAttributesByKey: <K extends keyof SplitAttributes>(id: string, key: K, value: SplitAttributes[K]) => changeSplit(findSplit(id), { [key]: value ? copyRecord(value) : null }),
    updateBookmarkedStatusForSplit: (id: string, isBookmarked: boolean) => changeSplitExtras(findSplit(id), { isBookmarked }),
    async unVapourizeSession(conversationId: string) {
      const converted = await projects.convertConversationText(conversationId, null)
      if (converted.isOk) {
        activeConversation.value.isVapor = false
        useAppearanceStore().switchToNormalMode()
      }
      return converted
    },
    setActiveConversationDirect({ splits, ...conversation }: Pick<ActiveConversation, 'id' | 'projectId' | 'title' | 'isTransient' | 'isAgentMode' | 'extras'> & { splits: ChatSplit[] }): void {
      Object.assign(activeConversation.value, conversation, { isForgeCanvas: false, isVapor: false, isPersonaMode: false, isCrewSession: false })
      availableSplits.value = splits
    },
  }
})
