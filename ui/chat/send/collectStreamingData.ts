/*
 * Turns a split's current state and the caller's extras into one `SendRequest`, or an error when
 * no workspace or model is found. It waits for the unlock and the workspaces first, then settles
 * the model, then the split's loaded choices, since each later step reads what the earlier ones
 * made ready. What the caller passes is joined with the split's choices, takes precedence over
 * them or is replaced, depending on the field. The small helpers at the end each build one part of
 * the result and hold the rules for leaving it out.
 */
import type { Tool } from 'ai'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { AttachmentReference, DynamicAttachmentSelection } from '#ui/data/schema/selections.ts'
import type { CollectedContext, ExtraContext, ProjectContext } from '../request/requestContext.ts'
import type { SendRequest } from './sendRequest.ts'
import { copyRecord } from '#ui/core/json.ts'
import { Result } from '#ui/core/result.ts'
import { answerOf } from '#ui/core/room.ts'
import { useEnvironmentsStore } from '#ui/data/environments/environmentsStore.ts'
import { hasDynamicSelection, mergeDynamicSelections, selectionOfSplit } from '#ui/data/projects/dynamicSelection.ts'
import { fullWorkspaceAttachmentsPath } from '#ui/data/workspaces/workspacePaths.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { USER_PERSONA_MEMORY_TOOL } from '#ui/models/call/internalToolNames.ts'
import { untilUnlocked } from '#ui/models/registry/untilUnlocked.ts'
import { useModelSquadStore } from '#ui/models/squad/modelSquadStore.ts'
import { withStickyPrompt } from '../request/stickyPrompt.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'
import { useChatSplitOptions } from '../split/chatSplitOptions.ts'
import { findChosenModel, firstChosen } from '../split/findChosenModel.ts'
import { useLanguageModelInfoStore } from '../split/languageModelInfoStore.ts'
import { useSplitChoices } from '../split/splitChoices.ts'
import { useStickyPromptStore } from '../split/stickyPromptStore.ts'
import { useSplitSync } from '../split/useSplitSync.ts'
import { joinKnowledgeStacks, joinLiveContexts } from './joinedChoices.ts'
import { isComment } from './modelContext.ts'
import { createUserPersonaMemoryTool } from './personas/userPersonaMemory.ts'

/** Gathers everything that a request needs from the composer, the split, its project and the workspace. */
export async function collectStreamingData({ splitId, prompt, extras = {}, modelInfo: given }: {
  splitId: string
  /** Absent for a new reply to what is written already. */
  prompt?: string
  /**
   * What the caller adds for this one request; with the default `{}` the split's own choices alone
   * decide.
   */
  extras?: ExtraContext
  /** Answers instead of the split's own model. */
  modelInfo?: ModelInfo | null
}): Promise<Result<SendRequest>> {
  // Everything below reads stores, so the waits come first: before `ensureLoaded` settles, the
  // active workspace may still be absent and the slug check would fail needlessly.
  await untilUnlocked()
  const workspaces = useWorkspacesStore()
  await workspaces.ensureLoaded()
  const slug = workspaces.activeWorkspace?.slug
  if (!slug)
    return Result.err(new Error('Missing required streaming data'))
  // A model given by the caller is offered ahead of the split's own. Failing here ends the call
  // before any choices are loaded or keys are asked for.
  const found = await findChosenModel(firstChosen(given, useLanguageModelInfoStore(splitId).languageModelInfo.modelInfo))
  if (found.isErr)
    return Result.err(found.error)
  const { modelInfo } = found.value

  const options = useChatSplitOptions(splitId)
  const split = useActiveTextConversationSession().availableSplits.find(({ id }) => id === splitId)
  const attachmentsPath = fullWorkspaceAttachmentsPath(slug)
  const stickyText = findStickyText(splitId, extras)

  // `chosen` is read only after `untilLoaded`; taken earlier, it could miss choices that are still
  // being loaded.
  const choices = useSplitChoices(splitId)
  await choices.untilLoaded()
  const { chosen } = choices

  // Toolsets add up, the caller's first: `['a']` from the extras and `['b']` from the split give
  // `['a', 'b']`. Where neither side has any, the list is empty, not absent.
  const toolsetIds = [...extras.toolsContext?.toolsetsInfo?.toolsetIds ?? [], ...chosen.toolsetsInfo?.toolsetIds ?? []]
  const liveContextsContext = joinLiveContexts(extras.liveContextsContext?.liveContextsInfo, chosen.liveContextsInfo)
  const knowledgeStacksInfo = await joinKnowledgeStacks(extras.knowledgeStacksContext?.knowledgeStacksInfo, chosen.knowledgeStacksInfo)
  const hasStacks = knowledgeStacksInfo.knowledgeStackIds.length > 0
  const dynamicSelection = mergeDynamicSelections({
    additiveSelections: [selectionOfSplit(split, options.currentProjectDynamicSelection), extras.attachmentsContext?.dynamicSelection],
  })

  // Unlike the toolsets, this is a fallback: the caller's info replaces the split's whole, even
  // when it is disabled. Knowledge stacks count as searching too, so with live data off and one
  // stack chosen, the squad's model and the search key are still looked up. Without searches, or
  // without a valid assignment, the answering model stands in.
  const rtdInfo = copyRecord(extras.rtdContext?.rtdInfo ?? chosen.rtdInfo)
  const searches = rtdInfo?.isEnabled || hasStacks
  const searchModel = (searches && (await useModelSquadStore().findValidModelSquadAssignmentByTask('realTimeDataPromptSynthesis'))?.modelInfo) || modelInfo
  const projectContext = collectProject(options, attachmentsPath, extras.projectContext)
  const userPersona = await answerOf('findUserPersona')?.(splitId)
  const jinaApiKey = searches ? await answerOf('findSearchApiKey')?.() : undefined

  // `...extras` comes first so that the parts gathered here win over the caller's. An absent
  // prompt becomes `''` and never gets the pinned text, whereas an empty string that was passed
  // does. Without stacks, `knowledgeStacksInfo` is left out altogether, since spreading `false`
  // adds nothing.
  return Result.ok({
    prompt: stickyText && prompt !== undefined ? withStickyPrompt(stickyText, prompt) : prompt ?? '',
    modelInfo: copyRecord(modelInfo),
    extras: {
      ...extras,
      projectContext,
      rtdContext: { rtdInfo, jinaApiKey, modelInfo: searchModel },
      toolsContext: { toolsetsInfo: { toolsetIds }, tools: { ...extras.toolsContext?.tools, ...memoryToolOf(userPersona?.detailsById) } },
      liveContextsContext,
      knowledgeStacksContext: { ...hasStacks && { knowledgeStacksInfo }, modelInfo: searchModel },
      attachmentsContext: collectAttachments(extras.attachmentsContext?.attachments, attachmentsPath, dynamicSelection),
      userPersonaContext: userPersona?.context,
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

/** A persona's automatic comment is no prompt of the user's: the pinned prompt stays out of it. */
function findStickyText(splitId: string, extras: ExtraContext): string | undefined {
  // Without a pinned prompt this is undefined, and the caller's prompt goes out unchanged.
  return !isComment(extras) && useSplitSync(splitId).isStickyPromptPinned.value
    ? useStickyPromptStore().stickyPromptPayload?.payload.prompt
    : undefined
}

/** The project's files, and whether the model is told of the project. */
function collectProject(
  { currentProject, currentProjectAttachments }: ReturnType<typeof useChatSplitOptions>,
  attachmentsPath: string,
  given: ProjectContext | undefined,
): ProjectContext {
  // The flag is written after `given`, so the project decides it, and no project means false.
  // Attachments and their path are set together, and only when the project has files; otherwise
  // those in `given` stay.
  return {
    ...given,
    includeProjectContext: currentProject?.extras?.includeProjectContext === true,
    ...currentProjectAttachments.length > 0 && { projectAttachments: copyRecord(currentProjectAttachments), attachmentsPath },
  }
}

/** Lets the model look up what is remembered of the user. */
function memoryToolOf(detailsById: Record<string, string> = {}): Record<string, Tool> {
  // Without remembered details the tool is not offered at all. As this record is spread after the
  // caller's tools, it wins over one of the same name.
  return Object.keys(detailsById).length > 0 ? { [USER_PERSONA_MEMORY_TOOL]: createUserPersonaMemoryTool(detailsById) } : {}
}

/** The files that the caller passes to be sent: those chosen in the composer may be meant for a later prompt. */
function collectAttachments(
  given: AttachmentReference[] | undefined,
  attachmentsPath: string,
  dynamicSelection: DynamicAttachmentSelection,
): CollectedContext['attachmentsContext'] {
  // One flag sets both the mode and the selection, so `dynamicSelection` is present exactly when
  // the mode is `'dynamic'`.
  const isDynamic = hasDynamicSelection(dynamicSelection)
  return { attachments: copyRecord(given ?? []), attachmentsPath, mode: isDynamic ? 'dynamic' : 'push', ...isDynamic && { dynamicSelection } }
}
