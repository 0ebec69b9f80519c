/*
 * Holds a split's system prompt and what its project passes down, steers its model, and keeps the
 * split's row in step. loadChatSplit comes first and fills the refs; until it is done, changes in
 * the list of models start no search for a default one. Afterwards watchers write new models and
 * prompts into the row, and a bus handler reacts when the project changes or the conversation
 * moves. What came without a choice is remembered in inherited and usualModels, so that later
 * changes replace that and leave the user's own choices alone.
 */
import type { InheritedOptions } from '#ui/data/projects/inheritedOptions.ts'
import type { ModelCallSettings, ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { ConversationTextChatSplitRow, ConversationTextProjectRow } from '#ui/data/schema/schema.ts'
import type { AttachmentReference, DynamicAttachmentSelection, SystemPrompt } from '#ui/data/schema/selections.ts'
import type { RegistryModel } from '#ui/models/providers/languageModelProvider.ts'
import type { ChatSplit, SplitAttributes } from '../session/chatSplit.ts'
import { useEventBus } from '@vueuse/core'
import { onScopeDispose, ref, watch } from 'vue'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { copyRecord, isSameContent } from '#ui/core/json.ts'
import { logDebug, logNotice, logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { fetchConversationTextChatSplitById } from '#ui/data/conversations/chatSplits.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { isInherited } from '#ui/data/projects/inheritedOptions.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'
import { changedChoices } from '../session/projectChoices.ts'
import { useSplitPrompt } from '../session/splitState.ts'
import { setSystemPromptOfTree, useMessageTree } from '../tree/useMessageTree.ts'
import { completeModelInfo, fetchSavedCallSettings, isCompleteModelInfo, isSameModel } from './callSettings.ts'
import { useGivenOptions } from './givenOptions.ts'
import { useLanguageModelInfoStore } from './languageModelInfoStore.ts'
import { defineScopedStore } from './scopedStore.ts'
import { takesOverFrom } from './syncedNeighbours.ts'
import { useSplitSync } from './useSplitSync.ts'

export interface LoadedSplitOptions {
  modelInfo: ModelInfo | null
  systemPrompt: SystemPrompt | null
  /**
   * Undefined when there is no row or it could not be read; loading then goes on with the given
   * attributes or the project.
   */
  conversationTextChatSplit?: ConversationTextChatSplitRow
}

/** A split's system prompt and model: from its row, else from its project, else the default model. Changes go back into the row. */
export const useChatSplitOptions = defineScopedStore((splitId) => {
  const registry = useLanguageModelsRegistryStore()
  const session = useActiveTextConversationSession()
  const projects = useConversationTextProjectsStore()
  const modelStore = useLanguageModelInfoStore(splitId)
  const given = useGivenOptions(splitId)
  const { isOnlyChild } = useSplitSync(splitId)
  const { messageTree } = useMessageTree(splitId)

  const currentSystemPrompt = ref<SystemPrompt | null>(null)
  const currentProject = ref<ConversationTextProjectRow>()
  const currentProjectAttachments = ref<AttachmentReference[]>([])
  const currentProjectDynamicSelection = ref<DynamicAttachmentSelection>({ includeAllAttachments: false, folderIds: [] })
  // What the project passed down at the last load. followProject compares it with the new state to
  // tell inherited values from chosen ones.
  let inherited: InheritedOptions | undefined
  // The prompt, as JSON text, that needs no writing because it was loaded or already written. It
  // starts as 'null' to match the empty ref.
  let writtenSystemPrompt = 'null'
  let isLoaded = false

  const findSplit = () => session.availableSplits.find(({ id }) => id === splitId)
  const writeSplit = <K extends keyof SplitAttributes>(key: K, value: SplitAttributes[K]) => session.setChatSplitAttributesByKey(splitId, key, value)

  // Neighbours may be added and removed while the split is open.
  watch(() => session.visibleSplits.length <= 1, isOnly => isOnlyChild.value = isOnly, { immediate: true })

  // The on method returns the function that unsubscribes, which is what onScopeDispose gets. The
  // settings are applied without the broadcast flag, so neighbours do not send them back and
  // forth.
  onScopeDispose(useEventBus(BUS_MESSAGES.SYNC_MODEL_PARAMETERS).on(({ args, originId }) => {
    if (takesOverFrom(splitId, originId) && modelStore.languageModelInfo.modelInfo)
      modelStore.updateLanguageModelParams(args as ModelCallSettings)
  }))

  // Reacts to a replaced modelInfo object, not to a change inside it. An empty model is not
  // written here, so updateLanguageModel writes its null itself.
  watch(() => modelStore.languageModelInfo.modelInfo, (modelInfo) => {
    if (!modelInfo)
      return
    logDebug('Setting model info...', modelInfo.id)
    void writeSplit('modelInfo', modelInfo)
  })

  watch(currentSystemPrompt, async (systemPrompt) => {
    setSystemPromptOfTree(splitId, systemPrompt)
    const text = JSON.stringify(systemPrompt)
    if (text === writtenSystemPrompt)
      return
    logNotice('Current system prompt changed')
    // The text is remembered only after a successful write, so after a failed one the next change
    // is still compared with what was really written.
    if (await writeSplit('systemPrompt', systemPrompt))
      writtenSystemPrompt = text
  })

  /** The models that this split had without anybody choosing them. */
  const usualModels: ModelInfo[] = []

  // Null when the registry has no active model or its settings cannot be read. Each model returned
  // is noted in usualModels, which later allows wantsModel to replace it.
  async function defaultModelInfo(): Promise<ModelInfo | null> {
    logDebug('Setting default model info...')
    await registry.loadActiveModel()
    const model = registry.activeModel
    if (!model)
      return null
    const saved = await fetchSavedCallSettings(model)
    if (saved.isErr) {
      logWarn('Failed to fetch default model config', saved.error)
      return null
    }
    const usual = { id: model.id, providerId: model.providerId, ...saved.value }
    usualModels.push(usual)
    return usual
  }

  /** There is no model yet, or the provider of the usual one was deleted before anything was written for it. */
  function wantsModel(): boolean {
    const { modelInfo } = modelStore.languageModelInfo
    const isWritten = useSplitPrompt(splitId).value.trim() !== '' || Boolean(messageTree.value?.children.length)
    const providers = registry.savedLanguageModelsProviders
    // An empty provider list does not count as a deletion. With only provider 'a' saved, a usual
    // model of 'b' is replaced while the split is empty, but stays once there is a draft or a
    // message.
    const isGone = providers.length > 0 && !providers.some(({ id }) => id === modelInfo?.providerId)
    return !modelInfo || (isGone && !isWritten && usualModels.some(usual => isSameModel(usual, modelInfo)))
  }

  async function ensureModel(): Promise<void> {
    const modelInfo = wantsModel() && await defaultModelInfo()
    // Asked a second time because the user may have picked a model while the default one was being
    // looked up.
    if (modelInfo && wantsModel())
      await modelStore.loadLanguageModelInfo(modelInfo)
  }
  // Only the number of models: looking for one asks silent servers again, which makes a new list each time.
  watch(() => registry.visibleLanguageModelInferenceProviders.map(({ id, models }) => `${id} ${models.length}`).join(), () => isLoaded && void ensureModel())

  // Replaces inherited together with the project refs, so a caller that wants to compare must keep
  // the former value before calling.
  async function loadProject(projectId: string | null | undefined) {
    inherited = await projects.collectInheritedOptions(projectId ?? '')
    currentProject.value = inherited.currentProject
    currentProjectAttachments.value = inherited.inheritedProjectAttachments
    currentProjectDynamicSelection.value = inherited.inheritedProjectDynamicSelection
    return inherited
  }

  /** The model with which a new split begins, with its settings. */
  async function modelOfProject({ inheritedModelInfo }: InheritedOptions): Promise<ModelInfo | null> {
    // If the settings cannot be completed, the project's bare record is used; the default model
    // steps in only when the project names none.
    return inheritedModelInfo ? (await completeModelInfo(inheritedModelInfo)).unwrap(complete => complete, () => inheritedModelInfo) : defaultModelInfo()
  }

  /** Where the user has chosen nothing, a new split follows its project. */
  async function followProject(before: InheritedOptions, now: InheritedOptions): Promise<void> {
    const { extras = null } = findSplit() ?? {}
    // Both must hold: the project's prompt has changed, and the split still has the former one.
    // With 'Old' becoming 'New', a split with 'Old' follows and one with 'Mine' stays.
    if (!isSameContent(before.inheritedSystemPrompt, now.inheritedSystemPrompt)
      && isInherited({ systemPrompt: currentSystemPrompt.value, extras }, before.inheritedSystemPrompt)) {
      given.systemPrompt = copyRecord(now.inheritedSystemPrompt)
      currentSystemPrompt.value = copyRecord(now.inheritedSystemPrompt)
      // The persona's text went with the replaced prompt, so the record of what stood before it no
      // longer fits.
      if (extras?.promptBeforePersona)
        void writeSplit('extras', { ...extras, promptBeforePersona: undefined })
    }
    const choices = await changedChoices(findSplit() ?? {}, before, now)
    Object.assign(given, choices)
    // Object.entries loses the link between key and value. The casts name one key to satisfy the
    // generic writeSplit, but whatever changedChoices returned is written.
    for (const [key, value] of Object.entries(choices))
      void writeSplit(key as 'rtdInfo', value as ChatSplit['rtdInfo'])
    if (isSameContent(before.inheritedModelInfo, now.inheritedModelInfo))
      return
    const { modelInfo } = modelStore.languageModelInfo
    // The model that the former project would give is worked out again, with its settings. A split
    // whose settings differ from it, even in one value, counts as chosen and stays.
    const [formerModel, model] = await Promise.all([modelOfProject(before), modelOfProject(now)])
    // The first comparison is by identity: a model that was set during the wait is a new object
    // and must not be overwritten.
    if (modelInfo === modelStore.languageModelInfo.modelInfo && isSameContent(modelInfo, formerModel))
      await modelStore.loadLanguageModelInfo(model)
  }

  /** The conversation has moved into another project, which has changed the split's row. The user may have left a split that is still sending, and comes back to it. */
  async function followConversation(conversationId: string, projectId: string | null | undefined): Promise<void> {
    const row = (await fetchConversationTextChatSplitById(splitId)).unwrap(row => row, () => undefined)
    // Splits of other conversations hear the event too. The stored row tells whether this one is
    // meant, even when the session no longer shows it.
    if (row?.conversationId !== conversationId)
      return
    Object.assign(findSplit() ?? {}, row)
    // Set before the prompt's watcher runs, so that what was just read from the row is not written
    // back into it.
    writtenSystemPrompt = JSON.stringify(row.systemPrompt)
    currentSystemPrompt.value = copyRecord(row.systemPrompt)
    await loadProject(projectId)
  }

  onScopeDispose(useEventBus(BUS_MESSAGES.CONVERSATION_PROJECT_UPDATED).on(async ({ conversationId, projectId }) => {
    if (conversationId)
      return followConversation(conversationId, projectId)
    if (!findSplit())
      return
    // Taken before loadProject, which overwrites it. It is undefined if no project was loaded yet,
    // and then there is nothing to compare.
    const before = inherited
    const now = await loadProject(session.activeConversation.projectId)
    // Stored conversations keep what they have.
    if (before && session.activeConversation.isTransient)
      await followProject(before, now)
  }))

  async function loadChatSplit(
    { projectId, initialAttrs }: { projectId?: string | null, initialAttrs?: SplitAttributes },
  ): Promise<Result<LoadedSplitOptions>> {
    const [found, inherited] = await Promise.all([fetchConversationTextChatSplitById(splitId), loadProject(projectId)])
    const row = found.isOk ? found.value : undefined
    const picked = () => modelStore.languageModelInfo.modelInfo
    const pickedBefore = picked()
    // The order is: picked in this split already, passed in, stored, inherited, default. Once
    // there is a row the project is not asked, so a row without a model gets the default one.
    let modelInfo = pickedBefore ?? initialAttrs?.modelInfo ?? (row ? row.modelInfo : inherited.inheritedModelInfo) ?? await defaultModelInfo()

    // Only the model's provider: others may be slow to answer.
    if (modelInfo)
      await registry.ensureInferenceProvidersReady(modelInfo.providerId)
    if (modelInfo && !isCompleteModelInfo(modelInfo)) {
      if (registry.findModelAndProvider({ modelId: modelInfo.id, providerId: modelInfo.providerId }).model) {
        const complete = await completeModelInfo(modelInfo)
        // Ends the loading early: no prompt is set and isLoaded stays false. A model that the
        // registry does not find is only logged, and its incomplete record is kept.
        if (complete.isErr)
          return Result.err(complete.error)
        modelInfo = complete.value
      }
      else {
        logWarn('Project level model %s is set but failed to find it', modelInfo.id)
      }
    }

    // A system prompt that the user has chosen meanwhile stays.
    if (!currentSystemPrompt.value) {
      // A row with an empty prompt stays without one; only a split that has no row takes the
      // project's.
      const systemPrompt = initialAttrs?.systemPrompt ?? (row ? row.systemPrompt : inherited.inheritedSystemPrompt)
      // The null matters, since JSON.stringify(undefined) gives undefined and not a text that the
      // watcher could compare.
      writtenSystemPrompt = JSON.stringify(systemPrompt ?? null)
      currentSystemPrompt.value = copyRecord(systemPrompt) ?? null
    }
    // Leaves alone a model that was picked while the row, the project or the provider was awaited.
    if (picked() === pickedBefore)
      await modelStore.loadLanguageModelInfo(modelInfo)
    isLoaded = true
    return Result.ok({ modelInfo: modelStore.languageModelInfo.modelInfo, systemPrompt: currentSystemPrompt.value, conversationTextChatSplit: row })
  }

  /** The models that this split had before, with its own settings, the latest first. */
  const formerModels: ModelInfo[] = []

  /** A split keeps its own settings for each model that it already had. */
  async function updateLanguageModel(model: RegistryModel | null): Promise<void> {
    const present = modelStore.languageModelInfo.modelInfo
    // Done before the check for null, so a model that is taken away and picked again later gets
    // its settings back.
    if (present)
      formerModels.unshift(present)
    if (!model) {
      await modelStore.updateLanguageModel(null)
      await writeSplit('modelInfo', null)
      return
    }
    // The read has to start before the store changes, because the watcher then writes the new
    // model over the settings in the row.
    const reading = fetchConversationTextChatSplitById(splitId)
    // From here on the model is the user's choice, so wantsModel no longer replaces it when its
    // provider is deleted.
    usualModels.length = 0
    // At once: a prompt that is sent now goes to the model that was picked.
    const updating = modelStore.updateLanguageModel(model)
    const saved = (await reading).unwrap(row => row?.modelInfo, () => undefined)
    await updating
    const { modelInfo } = modelStore.languageModelInfo
    // Another model was picked during the wait, and that later call does the rest.
    if (!isSameModel(modelInfo, model))
      return
    // The row comes first, then the latest former model. After going from A at temperature 0.2 to
    // B and back, A has 0.2 again and not its general settings.
    const own = [saved, ...formerModels].find(former => isSameModel(former, model))
    if (own)
      await modelStore.loadLanguageModelInfo(own)
    await writeSplit('modelInfo', modelStore.languageModelInfo.modelInfo)
  }

  return {
    currentSystemPrompt,
    currentProject,
    currentProjectAttachments,
    currentProjectDynamicSelection,
    loadChatSplit,
    ensureModel,
    updateLanguageModel,
    updateCurrentSystemPrompt(text: string): void {
      // A new object is needed to trigger the watcher. The spread keeps the prompt's other fields
      // and adds nothing when there was no prompt.
      currentSystemPrompt.value = { ...currentSystemPrompt.value, text }
    },
  }
})
