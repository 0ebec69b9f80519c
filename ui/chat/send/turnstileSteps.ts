import type { ExtraContext } from '../request/requestContext.ts'
import type { MessageArgsSnapshot, TurnstileLifecycle } from '../split/splitServices.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import type { useEditedBranches } from './editedBranches.ts'
import type { SplitPersona } from './personas/personaAnswers.ts'
import type { usePersonaSends } from './personas/usePersonaSends.ts'
import type { SendRequest } from './sendRequest.ts'
import type { SplitSending } from './splitSending.ts'
import { untilAborted } from '#shared/untilAborted.ts'
import { ASSISTANT_ROLE, ROOT_NODE_PREFIX, USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { copyRecord } from '#ui/core/json.ts'
import { logError } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { hasDynamicSelection, selectionOfSplit } from '#ui/data/projects/dynamicSelection.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'
import { useChatSplitOptions } from '../split/chatSplitOptions.ts'
import { useLanguageModelInfoStore } from '../split/languageModelInfoStore.ts'
import { selectedAttachments, useSplitChoices } from '../split/splitChoices.ts'
import { useSplitDraft } from '../split/useSplitDraft.ts'
import { isUserPrompt } from '../tree/messageNode.ts'

/** A prompt with the settings of a send, or for a persona of its own. */
export type PromptStep = (
  | { snapshotArgs: MessageArgsSnapshot, persona?: undefined }
  | { snapshotArgs?: undefined, persona: SplitPersona, prompt: string }
) & {
  isMeta?: undefined
  /** The step's own model has failed: the given model answers, whichever persona speaks in the split. */
  usesFallbackModel?: boolean
  /** The page was left while the step ran: its prompt may be written already, under a reply that was cut off. */
  wasCutOff?: boolean
  /** The user runs the step again: its prompt may have been answered by hand since. */
  hasFailed?: boolean
  /** The step was answered and is to be answered once more. */
  isRepeated?: boolean
}

export interface MetaStep {
  isMeta: true
  /** "c" continue, "r" regenerate, "cs" context shield, "css" the same with a summary. */
  type: 'c' | 'r' | 'cs' | 'css'
}

/** One step of a prepared run of prompts. */
export type TurnstileStep = PromptStep | MetaStep

interface StepServices {
  split: SplitSending
  branches: ReturnType<typeof useEditedBranches>
  personas: ReturnType<typeof usePersonaSends>
  shieldMessage: (node: MessageNode, summarize: boolean) => Promise<boolean>
}

/** An empty answer has failed, too: the next step would go on with nothing. */
const hasFailed = (reply: MessageNode | null | undefined) => reply?.extras?.status === 'error' || reply?.extras?.endReason === 'empty'

/** Takes the composer's settings for later, and runs a prepared step with them. */
export function useTurnstileSteps(splitId: string, { split, branches, personas, shieldMessage }: StepServices) {
  const session = useActiveTextConversationSession()
  const options = useChatSplitOptions(splitId)
  const findSplit = () => session.availableSplits.find(({ id }) => id === splitId)

  function takeSnapshotOfAssistantMessageArgs(): Result<MessageArgsSnapshot> {
    const row = findSplit()
    // The row names the model before its provider has answered. For a new split the step asks once more.
    const modelInfo = useLanguageModelInfoStore(splitId).languageModelInfo.modelInfo ?? row?.modelInfo
    if (!modelInfo && !split.isInitializing)
      return Result.err(new Error('Missing required streaming data'))
    const { chosen } = useSplitChoices(splitId)
    const selection = selectionOfSplit(row, options.currentProjectDynamicSelection)
    return Result.ok(copyRecord({
      prompt: split.prompt,
      partialModelInfo: modelInfo,
      partialSelectableAttachments: selectedAttachments(splitId),
      partialAttachmentsStudioDynamicSelection: hasDynamicSelection(selection) ? selection : undefined,
      partialRTDInfo: chosen.rtdInfo,
      partialToolsetsInfo: chosen.toolsetsInfo ?? undefined,
      partialLiveContextsInfo: chosen.liveContextsInfo ?? undefined,
    }))
  }

  const extrasOf = (snapshot: MessageArgsSnapshot): ExtraContext => ({
    attachmentsContext: {
      // Without files that were taken out of the step, which still names them.
      attachments: snapshot.partialSelectableAttachments?.filter(({ isSelected }) => isSelected !== false),
      dynamicSelection: snapshot.partialAttachmentsStudioDynamicSelection ?? undefined,
    },
    rtdContext: { rtdInfo: snapshot.partialRTDInfo },
    toolsContext: { toolsetsInfo: snapshot.partialToolsetsInfo },
    knowledgeStacksContext: { knowledgeStacksInfo: snapshot.partialKnowledgeStacksInfo },
    liveContextsContext: { liveContextsInfo: snapshot.partialLiveContextsInfo },
  })

  const answerText = () => getMessageContentText(split.tree.findLastAnswer()?.content)

  /** The cause is what the reply says about it. */
  const failureOfReply = (message: string) => new Error(message, { cause: split.leafNode?.extras?.errorMessage })

  function assertHasAnswered(): void {
    if (split.tree.findLastAnswer()?.extras?.endReason === 'empty')
      throw new Error(t('message.ended.empty'))
  }

  /** The prompt that is written already and only needs another reply, such as one that a failed attempt has left. */
  function findWrittenPrompt(text: string, { wasCutOff, isRepeated }: PromptStep): MessageNode | undefined {
    const answer = split.tree.findLastAnswer()
    const { extras, branchParentId } = answer ?? {}
    const wantsReply = isRepeated || hasFailed(answer) || (wasCutOff && extras?.status === 'aborted')
    const prompt = wantsReply && branchParentId ? split.tree.findNodeInTree(branchParentId) : undefined
    if (prompt?.role !== USER_ROLE)
      return undefined
    if (isRepeated)
      return prompt
    // A member of a crew answers what it alone was told; the user's own words stand above.
    const asked = split.tree.collectLineageMessageNodesInTree(prompt.id).findLast(isUserPrompt)
    return asked && getMessageContentText(asked.content) === text ? prompt : undefined
  }

  async function shieldLeaf(isSummarized: boolean): Promise<void> {
    const leaf = split.leafNode
    if (leaf && !leaf.id.startsWith(ROOT_NODE_PREFIX)) {
      // Without its summary, what lies before the shield would be lost to the model.
      if (!await shieldMessage(leaf, isSummarized))
        throw new Error('Failed to summarize Context Shield')
      return
    }
    const metaType = t(isSummarized ? 'contextShield.contextShieldWithSummary' : 'contextShield.title')
    useAppToast().add({ severity: 'warn', summary: t('warning'), detail: t('turnstile.metaSendMissingRootNode.detail', { metaType }), life: 5000 })
    throw new Error(
      isSummarized ? 'Cannot summarize Context Shield without a conversation message' : 'Cannot apply Context Shield without a conversation message',
    )
  }

  async function runMetaStep({ type }: MetaStep, lifecycle?: TurnstileLifecycle): Promise<string> {
    const answer = split.tree.findLastAnswer() ?? undefined
    if (type === 'c' && !await branches.continueGeneration({ messageInAction: answer, turnstileLifecycle: lifecycle }))
      throw new Error('Failed to continue Turnstile generation')
    if (type === 'r') {
      const lastPrompt = answer && split.tree.collectLineageMessageNodesInTree(answer.id).findLast(({ role }) => role === USER_ROLE)
      const prompt = lastPrompt && split.tree.findNodeInTree(lastPrompt.id)
      if (!prompt || !await branches.resendMessage(prompt, lifecycle))
        throw new Error('Failed to resend Turnstile message')
      assertHasAnswered()
    }
    if (type === 'cs' || type === 'css')
      await shieldLeaf(type === 'css')
    return answerText()
  }

  async function runMessageStep(step: PromptStep, snapshot: MessageArgsSnapshot, lifecycle?: TurnstileLifecycle): Promise<string> {
    const request = await split.collect(snapshot.prompt, extrasOf(snapshot), snapshot.partialModelInfo)
    if (request.isErr) {
      split.fail(request.error)
      throw request.error
    }
    if (snapshot.sendAsRole === 'assistant') {
      const added = await split.replies.addMessageWithoutStreaming({ ...request.value, prompt: snapshot.prompt }, 'assistant', { sentAsAssistant: true })
      if (added.isErr) {
        logError('Failed to add assistant message without streaming', added.error)
        throw added.error
      }
      return snapshot.prompt
    }
    if (!await answerPrompt(step, snapshot, request.value, lifecycle))
      throw failureOfReply('Failed to start Turnstile message generation')
    return answerText()
  }

  /** Who is chosen answers a step's prompt once more, such as after a failure. */
  async function answerAgain(
    parentMessageNode: MessageNode,
    { usesFallbackModel, wasCutOff }: PromptStep,
    snapshot: MessageArgsSnapshot,
    request: SendRequest,
    lifecycle?: TurnstileLifecycle,
  ): Promise<boolean> {
    const { writer, files } = await branches.findWriterOfAnswer(parentMessageNode, extrasOf(snapshot))
    const modelInfo = (usesFallbackModel ? undefined : writer?.modelInfo) ?? snapshot.partialModelInfo
    const again = writer ? (await split.collect(undefined, writer.extras, modelInfo)).unwrap() : request
    if (files)
      await split.tree.updateMessageNode(parentMessageNode.id, { attachments: copyRecord(files) })
    const answer = await split.replies.resendUserMessage({ ...again, parentMessageNode, onStreamingNodeCreated: lifecycle?.onStreamingNodeCreated })
    if (answer.isOk && wasCutOff && !split.replies.wasStopped())
      await personas.finishRound({ extras: extrasOf(snapshot), modelInfo: snapshot.partialModelInfo, replacesOwnModel: usesFallbackModel })
    return answer.isOk
  }

  /** As from the composer: the persona, crew or model of the split answers. */
  async function answerPrompt(step: PromptStep, snapshot: MessageArgsSnapshot, request: SendRequest, lifecycle?: TurnstileLifecycle): Promise<boolean> {
    const writtenPrompt = findWrittenPrompt(request.prompt, step)
    if (writtenPrompt)
      return answerAgain(writtenPrompt, step, snapshot, request, lifecycle)
    await split.beforePrompt()
    const leafId = split.leafNode?.id
    const isForPersonas = await personas.dispatchToPersonas({
      prompt: snapshot.prompt,
      extras: extrasOf(snapshot),
      modelInfo: snapshot.partialModelInfo,
      replacesOwnModel: step.usesFallbackModel,
    })
    if (!isForPersonas)
      return personas.withComment(() => split.askModelOfSplit({ ...request, onStreamingNodeCreated: lifecycle?.onStreamingNodeCreated }))
    // Some crews answer only when the user asks them to.
    if (split.leafNode?.role === USER_ROLE)
      lifecycle?.onStopped?.()
    return split.leafNode?.id !== leafId && split.leafNode?.extras?.status !== 'error'
  }

  async function runPromptStep(step: PromptStep, lifecycle?: TurnstileLifecycle): Promise<string> {
    if (step.snapshotArgs)
      return runMessageStep(step, step.snapshotArgs, lifecycle)
    const isAnswered = await personas.sendAsPersona({
      persona: step.persona,
      prompt: step.prompt,
      turnstileLifecycle: lifecycle ?? {},
      findWritten: text => findWrittenPrompt(text, step),
    })
    if (!isAnswered)
      throw failureOfReply('Failed to start Turnstile persona generation')
    return answerText()
  }

  /** The message under which the failed reply of the last step stands, also after a reload. */
  const failedUnder = useSplitDraft(splitId, 'failed-step')

  /** The last step that was answered, with the prompt above the answer. */
  let answered: { step: PromptStep, promptId: string } | undefined

  function noteAnswered(step: PromptStep): void {
    const { role, branchParentId } = split.tree.findLastAnswer() ?? {}
    // Some crews answer only when the user asks them to.
    if (role === ASSISTANT_ROLE && branchParentId && !step.snapshotArgs?.sendAsRole)
      answered = { step: { ...step, wasCutOff: false, hasFailed: false, isRepeated: true }, promptId: branchParentId }
  }

  /** "Regenerate" right after a step asks with the model, stacks and tools of the step. Once the page was left, the chat's own count. */
  const findRepeated = (step: TurnstileStep): PromptStep | undefined =>
    step.isMeta && step.type === 'r' && answered?.promptId === split.tree.findLastAnswer()?.branchParentId ? answered?.step : undefined

  async function runStep(step: TurnstileStep, lifecycle?: TurnstileLifecycle): Promise<string> {
    if (step.isMeta)
      return runMetaStep(step, lifecycle)
    const last = split.tree.findLastAnswer()
    const isAnswered = step.hasFailed && last?.branchParentId && failedUnder.value === last.branchParentId && !last.extras?.status && !hasFailed(last)
    failedUnder.value = undefined
    if (isAnswered)
      return answerText()
    try {
      const text = await runPromptStep(step, lifecycle)
      assertHasAnswered()
      noteAnswered(step)
      return text
    }
    catch (error) {
      const answer = split.tree.findLastAnswer()
      if (hasFailed(answer))
        failedUnder.value = answer?.branchParentId ?? undefined
      throw error
    }
  }

  /** Runs one step to its end and answers the text that it left; throws when it failed. Without a text it was stopped before it began. */
  async function backfillAndSendMessageToAssistant(given: TurnstileStep, lifecycle?: TurnstileLifecycle): Promise<string | undefined> {
    const step = findRepeated(given) ?? given
    // Meta steps, such as continuing a reply, hold the split themselves.
    const end = step.isMeta ? undefined : split.holdUntilStreaming()
    const signal = split.stopSignal()
    try {
      // After a reload, the user may run a step before the split is loaded.
      await untilAborted(split.initializeChatSplit('turnstileStep'), signal)
      return await runStep(step, lifecycle)
    }
    catch (error) {
      if (!signal.aborted)
        throw error
      return undefined
    }
    finally {
      end?.()
      if (signal.aborted)
        lifecycle?.onStopped?.()
    }
  }

  return { takeSnapshotOfAssistantMessageArgs, backfillAndSendMessageToAssistant }
}
