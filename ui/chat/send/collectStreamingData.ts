import type { ExtraContext, ProjectContext } from '#ui/chat/request/requestContext.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { AttachmentReference, DynamicAttachmentSelection, KnowledgeStacksInfo, LiveContextsInfo } from '#ui/data/schema/selections.ts'
import type { RegistryModel } from '#ui/models/providers/languageModelProvider.ts'
import type { SendRequest } from './useSplitChat.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { completeModelInfo } from '#ui/chat/split/callSettings.ts'
import { useChatSplitOptions } from '#ui/chat/split/chatSplitOptions.ts'
import { useKnowledgeStacksStore } from '#ui/chat/split/knowledgeStacksStore.ts'
import { useLanguageModelInfoStore } from '#ui/chat/split/languageModelInfoStore.ts'
import { useLiveContextsStore } from '#ui/chat/split/liveContextsStore.ts'
import { useStickyPromptStore } from '#ui/chat/split/stickyPromptStore.ts'
import { useToolsetsStore } from '#ui/chat/split/toolsetsStore.ts'
import { useSplitSync } from '#ui/chat/split/useSplitSync.ts'
import { fullWorkspaceAttachmentsPath } from '#ui/core/constants/workspaces.ts'
import { useEnvironmentsStore } from '#ui/core/environments/environmentsStore.ts'
import { copyRecord } from '#ui/core/json.ts'
import { Result } from '#ui/core/result.ts'
import { hasDynamicSelection, mergeDynamicSelections } from '#ui/data/projects/dynamicSelection.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useModelSquadStore } from '#ui/models/squad/modelSquadStore.ts'
import { sendExtensions } from './sendExtensions.ts'
import { createUserPersonaMemoryTool, USER_PERSONA_MEMORY_TOOL } from './userPersonaMemory.ts'

const missing = () => Result.err(new Error('Missing required streaming data'))

const isSameModel = (a: { id: string, providerId: string } | null | undefined, b: { id: string, providerId: string }) => a?.id === b.id && a.providerId === b.providerId

/** The split's stored model when it can still be called, else the one that its store holds. */
function resolveModel(splitId: string): { model: RegistryModel, modelInfo: ModelInfo } | undefined {
  const { findModelAndProvider } = useLanguageModelsRegistryStore()
  const find = (info: ModelInfo | null | undefined) => info ? findModelAndProvider({ modelId: info.id, providerId: info.providerId }).model : undefined
  const stored = useActiveTextConversationSession().availableSplits.find(({ id }) => id === splitId)?.modelInfo
  const { modelInfo: chosen, languageModel } = useLanguageModelInfoStore(splitId).languageModelInfo

  const storedModel = find(stored)
  if (storedModel)
    return { model: storedModel, modelInfo: isSameModel(chosen, storedModel) ? chosen! : stored! }
  if (languageModel)
    return { model: languageModel, modelInfo: isSameModel(chosen, languageModel) ? chosen! : { id: languageModel.id, providerId: languageModel.providerId } }
  const chosenModel = find(chosen)
  return chosenModel && { model: chosenModel, modelInfo: chosen! }
}

/** By id: the first keeps its place, the last its choice. */
export function mergeAttachments(...lists: (readonly AttachmentReference[] | null | undefined)[]): AttachmentReference[] {
  return [...new Map(lists.flatMap(list => list ?? []).filter(({ id }) => id).map(attachment => [attachment.id, attachment])).values()]
}

const selected = (attachments: readonly AttachmentReference[] | null | undefined) => (attachments ?? []).filter(({ isSelected }) => isSelected)

/** Gathers everything that a request needs from the composer, the split, its project and the workspace. */
export async function collectStreamingData({ splitId, prompt, extras = {}, toolsSessionId }: {
  splitId: string
  prompt: string
  extras?: ExtraContext
  /** That of the split's last send, so that its tools go on where they were. */
  toolsSessionId?: string
}): Promise<Result<SendRequest>> {
  const workspaces = useWorkspacesStore()
  await workspaces.ensureLoaded()
  const slug = workspaces.activeWorkspace?.slug
  const resolved = resolveModel(splitId)
  if (!slug || !resolved)
    return missing()
  const { model } = resolved
  const modelInfo = (await completeModelInfo(resolved.modelInfo)).unwrap(complete => complete, () => resolved.modelInfo)
  if (!isSameModel(modelInfo, model))
    return missing()

  const options = useChatSplitOptions(splitId)
  const split = useActiveTextConversationSession().availableSplits.find(({ id }) => id === splitId)
  const attachmentsPath = fullWorkspaceAttachmentsPath(slug)

  const stickyText = useSplitSync(splitId).isStickyPromptPinned.value ? useStickyPromptStore().stickyPromptPayload?.payload.prompt : undefined

  const toolsetIds = [...extras.toolsContext?.toolsetsInfo?.toolsetIds ?? [], ...useToolsetsStore(splitId).toolsetsInfo?.toolsetIds ?? []]

  const ownLiveContexts = useLiveContextsStore(splitId).liveContextsInfo
  const givenLiveContexts = extras.liveContextsContext?.liveContextsInfo
  const liveContextsInfo: LiveContextsInfo = {
    liveContextIds: [...givenLiveContexts?.liveContextIds ?? [], ...ownLiveContexts?.liveContextIds ?? []],
    mode: givenLiveContexts?.mode ?? ownLiveContexts?.mode,
  }

  const ownStacks = useKnowledgeStacksStore(splitId).knowledgeStacksInfo
  const givenStacks = extras.knowledgeStacksContext?.knowledgeStacksInfo
  const knowledgeStacksInfo = {
    ...ownStacks,
    ...givenStacks,
    knowledgeStackIds: [...new Set([...givenStacks?.knowledgeStackIds ?? [], ...ownStacks?.knowledgeStackIds ?? []])],
  } as KnowledgeStacksInfo

  const inPanel = sendExtensions.selectedAttachments?.(splitId) ?? []
  const attachments = mergeAttachments(extras.attachmentsContext?.attachments, inPanel.length > 0 ? inPanel : selected(split?.attachments))
  const dynamicSelection = mergeDynamicSelections({
    inheritedSelection: options.currentProjectDynamicSelection,
    localSelection: split?.extras?.attachmentsStudioDynamicSelection as DynamicAttachmentSelection | undefined,
    localSelectionOverridesInherited: split?.extras?.attachmentsStudioDynamicSelectionOverridesProject ?? false,
    additiveSelections: [extras.attachmentsContext?.dynamicSelection],
  })
  const isDynamic = hasDynamicSelection(dynamicSelection)

  const rtdInfo = copyRecord(extras.rtdContext?.rtdInfo ?? split?.rtdInfo)
  const searches = rtdInfo?.isEnabled || knowledgeStacksInfo.knowledgeStackIds.length > 0
  const searchModel = (searches && (await useModelSquadStore().findValidModelSquadAssignmentByTask('realTimeDataPromptSynthesis'))?.modelInfo) || modelInfo
  const project = options.currentProject
  const projectContext: ProjectContext = {
    ...extras.projectContext,
    includeProjectContext: project?.extras?.includeProjectContext === true,
    ...options.currentProjectAttachments.length > 0 && { projectAttachments: copyRecord(options.currentProjectAttachments), attachmentsPath },
  }
  const userPersona = await sendExtensions.findUserPersona?.(splitId, extras.userPersonaContext)

  return Result.ok({
    prompt: stickyText ? `<StickyPrompt>${stickyText}</StickyPrompt>\n\n${prompt}` : prompt,
    model,
    modelInfo: copyRecord(modelInfo),
    extras: {
      ...extras,
      skipParams: false,
      ...stickyText && { contextMessageWindowCount: 1 },
      projectContext,
      rtdContext: {
        rtdInfo,
        jinaApiKey: searches ? await sendExtensions.findSearchApiKey?.() : undefined,
        modelInfo: searchModel,
      },
      toolsContext: {
        toolsetsInfo: { toolsetIds },
        sessionId: toolsSessionId,
        tools: { ...extras.toolsContext?.tools, ...userPersona && { [USER_PERSONA_MEMORY_TOOL]: createUserPersonaMemoryTool(userPersona.detailsById) } },
      },
      liveContextsContext: liveContextsInfo.liveContextIds.length > 0 || liveContextsInfo.mode ? { liveContextsInfo } : {},
      knowledgeStacksContext: { ...knowledgeStacksInfo.knowledgeStackIds.length > 0 && { knowledgeStacksInfo }, modelInfo: searchModel },
      attachmentsContext: { attachments: copyRecord(attachments), attachmentsPath, mode: isDynamic ? 'dynamic' : 'push', ...isDynamic && { dynamicSelection } },
      userPersonaContext: extras.userPersonaContext ?? userPersona?.context,
      userPersonaDetailsById: userPersona?.detailsById,
      combinedEnvVars: useEnvironmentsStore().getCombinedEnvVars(),
      // The split's own prompt is what a persona's is merged with, and what the summary of a context shield follows.
      promptContext: {
        ...extras.promptContext,
        existingSystemPromptText: extras.promptContext?.existingSystemPromptText ?? options.currentSystemPrompt?.text,
      },
    },
  })
}
