import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { KnowledgeStacksInfo, LiveContextsInfo } from '#ui/data/schema/selections.ts'
import type { ExtraContext, ProjectContext } from '../request/requestContext.ts'
import type { SendRequest } from './useSplitReplies.ts'
import { useEnvironmentsStore } from '#ui/core/environments/environmentsStore.ts'
import { copyRecord } from '#ui/core/json.ts'
import { Result } from '#ui/core/result.ts'
import { answerOf } from '#ui/core/room.ts'
import { hasDynamicSelection, mergeDynamicSelections, selectionOfSplit } from '#ui/data/projects/dynamicSelection.ts'
import { fullWorkspaceAttachmentsPath } from '#ui/data/workspaces/workspacePaths.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { USER_PERSONA_MEMORY_TOOL } from '#ui/models/call/internalToolNames.ts'
import { untilUnlocked } from '#ui/models/registry/untilUnlocked.ts'
import { useModelSquadStore } from '#ui/models/squad/modelSquadStore.ts'
import { withStickyPrompt } from '../request/messagesCollector.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'
import { useChatSplitOptions } from '../split/chatSplitOptions.ts'
import { findChosenModel, firstChosen } from '../split/findChosenModel.ts'
import { isScrubbingWanted, resolveKnowledgeStacksQuerySettingsMode } from '../split/knowledgeStacksInfo.ts'
import { useLanguageModelInfoStore } from '../split/languageModelInfoStore.ts'
import { useSplitChoices } from '../split/splitChoices.ts'
import { useStickyPromptStore } from '../split/stickyPromptStore.ts'
import { useSplitSync } from '../split/useSplitSync.ts'
import { isComment } from './modelContext.ts'
import { createUserPersonaMemoryTool } from './personas/userPersonaMemory.ts'

/** Gathers everything that a request needs from the composer, the split, its project and the workspace. */
export async function collectStreamingData({ splitId, prompt, extras = {}, modelInfo: given }: {
  splitId: string
  /** Absent for a new reply to what is written already. */
  prompt?: string
  extras?: ExtraContext
  /** Answers instead of the split's own model. */
  modelInfo?: ModelInfo | null
}): Promise<Result<SendRequest>> {
  await untilUnlocked()
  const workspaces = useWorkspacesStore()
  await workspaces.ensureLoaded()
  const slug = workspaces.activeWorkspace?.slug
  if (!slug)
    return Result.err(new Error('Missing required streaming data'))
  const found = await findChosenModel(firstChosen(given, useLanguageModelInfoStore(splitId).languageModelInfo.modelInfo))
  if (found.isErr)
    return Result.err(found.error)
  const { model, modelInfo } = found.value

  const options = useChatSplitOptions(splitId)
  const split = useActiveTextConversationSession().availableSplits.find(({ id }) => id === splitId)
  const attachmentsPath = fullWorkspaceAttachmentsPath(slug)

  // A persona's automatic comment is no prompt of the user's: the pinned prompt stays out of it.
  const stickyText = !isComment(extras) && useSplitSync(splitId).isStickyPromptPinned.value
    ? useStickyPromptStore().stickyPromptPayload?.payload.prompt
    : undefined

  const choices = useSplitChoices(splitId)
  await choices.untilLoaded()
  const { chosen } = choices

  const toolsetIds = [...extras.toolsContext?.toolsetsInfo?.toolsetIds ?? [], ...chosen.toolsetsInfo?.toolsetIds ?? []]

  const ownLiveContexts = chosen.liveContextsInfo
  const givenLiveContexts = extras.liveContextsContext?.liveContextsInfo
  const liveContextsInfo: LiveContextsInfo = {
    liveContextIds: [...givenLiveContexts?.liveContextIds ?? [], ...ownLiveContexts?.liveContextIds ?? []],
    mode: givenLiveContexts?.mode ?? ownLiveContexts?.mode,
  }

  const ownStacks = chosen.knowledgeStacksInfo
  const givenStacks = extras.knowledgeStacksContext?.knowledgeStacksInfo
  const knowledgeStacksInfo = {
    ...ownStacks,
    ...givenStacks,
    // Custom settings count if the persona or the chat has them.
    querySettingsMode: [givenStacks, ownStacks].some(info => resolveKnowledgeStacksQuerySettingsMode(info) === 'custom') ? 'custom' : 'inherit',
    enablePiiScrubbing: await isScrubbingWanted([givenStacks, ownStacks]),
    knowledgeStackIds: [...new Set([...givenStacks?.knowledgeStackIds ?? [], ...ownStacks?.knowledgeStackIds ?? []])],
  } as KnowledgeStacksInfo

  const dynamicSelection = mergeDynamicSelections({
    additiveSelections: [selectionOfSplit(split, options.currentProjectDynamicSelection), extras.attachmentsContext?.dynamicSelection],
  })
  const isDynamic = hasDynamicSelection(dynamicSelection)

  const rtdInfo = copyRecord(extras.rtdContext?.rtdInfo ?? chosen.rtdInfo)
  const searches = rtdInfo?.isEnabled || knowledgeStacksInfo.knowledgeStackIds.length > 0
  const searchModel = (searches && (await useModelSquadStore().findValidModelSquadAssignmentByTask('realTimeDataPromptSynthesis'))?.modelInfo) || modelInfo
  const project = options.currentProject
  const projectContext: ProjectContext = {
    ...extras.projectContext,
    includeProjectContext: project?.extras?.includeProjectContext === true,
    ...options.currentProjectAttachments.length > 0 && { projectAttachments: copyRecord(options.currentProjectAttachments), attachmentsPath },
  }
  const userPersona = await answerOf('findUserPersona')?.(splitId, extras.userPersonaContext)

  return Result.ok({
    prompt: stickyText && prompt !== undefined ? withStickyPrompt(stickyText, prompt) : prompt ?? '',
    model,
    modelInfo: copyRecord(modelInfo),
    extras: {
      ...extras,
      projectContext,
      rtdContext: {
        rtdInfo,
        jinaApiKey: searches ? await answerOf('findSearchApiKey')?.() : undefined,
        modelInfo: searchModel,
      },
      toolsContext: {
        toolsetsInfo: { toolsetIds },
        tools: {
          ...extras.toolsContext?.tools,
          ...userPersona && Object.keys(userPersona.detailsById).length > 0
          && { [USER_PERSONA_MEMORY_TOOL]: createUserPersonaMemoryTool(userPersona.detailsById) },
        },
      },
      liveContextsContext: liveContextsInfo.liveContextIds.length > 0 || liveContextsInfo.mode ? { liveContextsInfo } : {},
      knowledgeStacksContext: { ...knowledgeStacksInfo.knowledgeStackIds.length > 0 && { knowledgeStacksInfo }, modelInfo: searchModel },
      // Files chosen in the composer may be meant for a later prompt: the caller passes those to be sent.
      attachmentsContext: {
        attachments: copyRecord(extras.attachmentsContext?.attachments ?? []),
        attachmentsPath,
        mode: isDynamic ? 'dynamic' : 'push',
        ...isDynamic && { dynamicSelection },
      },
      userPersonaContext: userPersona?.context ?? extras.userPersonaContext,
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
