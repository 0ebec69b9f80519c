import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import type { OpenedConversation } from '../session/saveConversation.ts'
import type { PersonaAnswers } from './personas/personaAnswers.ts'
import type { SplitSending } from './splitSending.ts'
import type { SubmissionRequest } from './submissionRequest.ts'
import { untilAborted } from '#shared/untilAborted.ts'
import { runJob } from '#ui/core/background/jobs.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logDebug, logError } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { additions } from '#ui/core/room.ts'
import { useNotificationLogger } from '#ui/data/notifications/notificationLogger.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'
import { mergeAttachments } from '../session/mergeAttachments.ts'
import { useSplitPrompt } from '../session/splitState.ts'
import { useLanguageModelInfoStore } from '../split/languageModelInfoStore.ts'
import { selectedAttachments, useSplitChoices } from '../split/splitChoices.ts'
import { forgetSentPrompt } from '../split/useStoredPrompt.ts'
import { followNeighbours, noteFollowers } from './followNeighbours.ts'
import { reportSendError, SEND_ERROR_LIFE_MS } from './reportSendError.ts'

/** Takes prompts from the composer, or from neighbours in sync, to the persona or model that answers. */
export function createSplitSubmission(split: SplitSending, personas: PersonaAnswers) {
  const { chatSplitId } = split
  const session = useActiveTextConversationSession()

  /** Writes the text as a reply. No model is asked. */
  async function addAsReply({ prompt, extras, onPromptStored }: SubmissionRequest): Promise<void> {
    const collected = await split.collect(prompt, extras)
    const added = collected.isOk
      ? await split.replies.addMessageWithoutStreaming({ ...collected.value, prompt, onPromptStored }, 'assistant', { sentAsAssistant: true })
      : collected
    if (added.isErr)
      split.fail(added.error)
  }

  async function dispatchSubmission(request: SubmissionRequest): Promise<void> {
    try {
      await (request.asAssistant ? addAsReply(request) : personas.answerPrompt(request))
    }
    catch (error) {
      logError('Failed generating message %o', error)
      reportSendError(error as Error, SEND_ERROR_LIFE_MS)
      void useNotificationLogger().exposeException({ error })
    }
  }

  /** A prompt that was not sent returns to its composer, or with its files to the new conversation that has just taken its place. */
  async function giveUp(text: string, isFirst: boolean): Promise<void> {
    if (isFirst)
      await session.takeBackConversation(split)
    const heir = session.availableSplits.some(({ id }) => id === chatSplitId) || !session.activeConversation.isTransient ? undefined : session.visibleSplits[0]
    if (heir)
      await useSplitChoices(heir.id).load('attachments', mergeAttachments(heir.attachments, selectedAttachments(chatSplitId)))
    const field = useSplitPrompt(heir?.id ?? chatSplitId)
    if (!field.value.startsWith(text))
      field.value = [text, field.value].filter(Boolean).join('\n')
  }

  function tellMissingModel(): void {
    const hasProviders = useLanguageModelsRegistryStore().savedLanguageModelsProviders.length > 0
    useAppToast().add({
      severity: 'warn',
      summary: t('message.noModelSelectedErrorMessage.summary'),
      detail: t(`message.noModelSelectedErrorMessage.${hasProviders ? 'detail' : 'noProvider'}`),
      life: SEND_ERROR_LIFE_MS,
    })
  }

  /** Whether there is something to say and someone to answer it. */
  async function canSend({ asAssistant }: SubmissionRequest, text: string, attachments: AttachmentReference[]): Promise<boolean> {
    const speaker = asAssistant ? undefined : await personas.findSpeaker()
    if (!text && !speaker?.hasText && (asAssistant || attachments.length === 0))
      return false
    if (asAssistant || speaker?.hasModel || useLanguageModelInfoStore(chatSplitId).languageModelInfo.modelInfo)
      return true
    tellMissingModel()
    return false
  }

  /**
   * Waits for all that belongs to a prompt, and stores the conversation that it begins. Answers nothing when the prompt cannot go out.
   * Splits in sync are still reading files that belong to it, too.
   */
  async function prepare(request: SubmissionRequest, opened: OpenedConversation, findAttachments: () => AttachmentReference[], followerIds: string[] = []) {
    const text = request.prompt.trim()
    const signal = split.stopSignal()
    const untilReady = () =>
      untilAborted(Promise.all([chatSplitId, ...followerIds].flatMap(id => additions('beforeSend').map(wait => wait(id, signal)))), signal)
    await untilAborted(split.initializeChatSplit('submitAndSync needsTreeBuildingBeforeChatInit'), signal)
    if (!text)
      await untilReady()
    if (!await canSend(request, text, findAttachments()))
      return undefined
    // A vapor conversation that the user has left is not stored any more.
    signal.throwIfAborted()
    const beginsConversation = opened.conversation.isTransient && !request.asAssistant
    if (!await split.prepareConversation(text, opened)) {
      split.fail(new Error(t('conversation.saveErrorMessage')))
      return undefined
    }
    // Waits only now that the conversation is stored: the user may open another one meanwhile.
    await untilReady()
    if (!request.asAssistant)
      await split.beforePrompt()
    signal.throwIfAborted()
    return { beginsConversation, attachments: findAttachments() }
  }

  /** Sends a prompt and answers whether it is on its way. Splits in sync are told, unless the prompt came from one of them. */
  async function submitAndSync(request: SubmissionRequest, isFromSyncedSplit = false): Promise<boolean> {
    if (split.isBusy) {
      logDebug(`Split ${chatSplitId} is streaming. Blocking new submission until current response completes.`)
      return false
    }
    const opened = { conversation: session.activeConversation, splits: session.availableSplits }
    const isFirst = opened.conversation.isTransient
    // Holds the split at once: a second quick press of Enter must find it busy.
    const end = split.holdUntilStreaming()
    const signal = split.stopSignal()
    const followers = isFromSyncedSplit ? undefined : noteFollowers(chatSplitId)
    // A prompt from a neighbour brings its files. Those chosen here since then belong to the text that is written here.
    const findAttachments = () => isFromSyncedSplit ? request.extras?.attachmentsContext?.attachments ?? [] : selectedAttachments(chatSplitId)
    const prepared = await prepare(request, opened, findAttachments, followers?.ids).catch(async (error: Error) => {
      if (!isFromSyncedSplit)
        await giveUp(request.prompt, isFirst)
      if (!signal.aborted)
        reportSendError(error, SEND_ERROR_LIFE_MS)
    })
    if (!prepared) {
      end()
      return false
    }
    const { beginsConversation, attachments } = prepared
    // Until the message is stored, its text stays in the composer: the program may end at any moment.
    let isStored = false
    function onPromptStored(): void {
      isStored = true
      if (!isFromSyncedSplit)
        forgetSentPrompt(chatSplitId, request.prompt, attachments, isFirst)
    }
    // One job from the prompt to the last answer: the page asks before it is left in between.
    void runJob({ name: t('message.writingReply'), isQuiet: true, writesInto: () => [chatSplitId, split.conversationId] }, async ({ signal: leaving }) => {
      leaving.addEventListener('abort', split.stopStreaming)
      await dispatchSubmission({
        ...request,
        extras: { ...request.extras, beginsConversation, attachmentsContext: { ...request.extras?.attachmentsContext, attachments } },
        onPromptStored,
      })
      // A prompt that was never stored returns to its composer.
      if (!isStored)
        await giveUp(request.prompt, isFirst && !isFromSyncedSplit)
    }).finally(end)
    followers?.ask({ prompt: request.prompt, asAssistant: request.asAssistant, selectableAttachments: attachments })
    return true
  }

  return {
    ...followNeighbours(split, request => submitAndSync(request, true)),
    submitAndSync,
  }
}
