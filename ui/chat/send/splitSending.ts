import type { UnwrapNestedRefs } from 'vue'
import type { ExtraContext } from '#ui/chat/request/requestContext.ts'
import type { TurnstileLifecycle } from '#ui/chat/split/splitServices.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import type { PersonaAnswers } from './personas/personaAnswers.ts'
import type { Reply, SendRequest } from './useSplitReplies.ts'
import { useEventBus } from '@vueuse/core'
import { computed, onScopeDispose, watch } from 'vue'
import { forgetSentPrompt } from '#ui/chat/composer/useStoredPrompt.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { navigationRequests, pendingChatNavigation } from '#ui/chat/split/chatNavigation.ts'
import { useLanguageModelInfoStore } from '#ui/chat/split/languageModelInfoStore.ts'
import { placeOfSplit } from '#ui/chat/split/placeOfSplit.ts'
import { selectedAttachments, useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { useSplitPrompt } from '#ui/chat/split/splitState.ts'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { onDeleted } from '#ui/core/deletions.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { runJob } from '#ui/core/jobs.ts'
import { logDebug, logError } from '#ui/core/log/log.ts'
import { useNotificationLogger } from '#ui/core/log/notificationLogger.ts'
import { Result } from '#ui/core/result.ts'
import { additions } from '#ui/core/room.ts'
import { useAppToast } from '#ui/core/toast.ts'
import { untilAborted } from '#ui/models/call/untilAborted.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { collectStreamingData } from './collectStreamingData.ts'
import { chooseTitleModel, provisionalTitleOf } from './conversationTitle.ts'
import { followNeighbours, noteFollowers } from './followNeighbours.ts'
import { useSplitLoading } from './loadSplit.ts'
import { mergeAttachments } from './mergeAttachments.ts'
import { isAborted, reportSendError, SEND_ERROR_LIFE_MS } from './reportSendError.ts'
import { useSplitTurn } from './splitTurn.ts'
import { useSplitReplies } from './useSplitReplies.ts'

export interface SubmissionRequest {
  prompt: string
  /** Writes the text as a reply and asks no model. */
  asAssistant?: boolean
  extras?: ExtraContext
  /** For speakers without a model of their own; else the split's answers. */
  modelInfo?: ModelInfo | null
  /** That model answers in place of a speaker's own, which has failed. */
  replacesOwnModel?: boolean
}

/** From a prompt in a split's composer to its reply. */
export function createSplitSending(chatSplitId: string, findPersonas: () => PersonaAnswers) {
  const session = useActiveTextConversationSession()
  const notifications = useNotificationLogger()
  const tree = useMessageTree(chatSplitId)
  const findSplit = () => session.availableSplits.find(({ id }) => id === chatSplitId)
  const place = placeOfSplit(chatSplitId)

  const prompt = useSplitPrompt(chatSplitId)
  const turn = useSplitTurn(chatSplitId)
  const { isStreaming, isBusy, holdUntilStreaming, stopSignal, stopStreaming } = turn
  /** For the prompt that is on its way: it is stored. */
  let noteStored = () => {}
  const replies = useSplitReplies(place, turn, () => noteStored())
  /** The end of the branch that the user follows: what comes next is written below it. */
  const leafNode = computed(() => tree.recursivelyFindLeafNode())
  const isCurrent = () => findSplit()?.conversationId === session.activeConversation.id
  const { initializeChatSplit, ...loading } = useSplitLoading(chatSplitId, isCurrent)

  /** An unsaved conversation is stored with its first prompt. */
  async function prepareConversation(text: string): Promise<boolean> {
    if (!session.activeConversation.isTransient || session.activeConversation.id !== place.conversationId)
      return true
    return session.saveActiveConversation({ titleHint: provisionalTitleOf(text) })
  }

  /** Everything that a request needs. Without a text it is for a new reply to what is written already. A server may keep it waiting, but not after Stop. */
  const collect = (text?: string, extras?: ExtraContext, modelInfo?: ModelInfo | null): Promise<Result<SendRequest>> =>
    Result.from(async () => {
      await untilAborted(Promise.all(additions('beforeRead').map(store => store(chatSplitId))), stopSignal())
      return (await untilAborted(collectStreamingData({ splitId: chatSplitId, prompt: text, extras, modelInfo }), stopSignal())).unwrap()
    })

  function fail(error: Error, metadata?: Record<string, unknown>, message = t('conversation.sendErrorMessage.summary')): false {
    if (isAborted(error))
      return false
    logError('A prompt was not answered', error)
    reportSendError(error, SEND_ERROR_LIFE_MS)
    void notifications.exposeError({ message, metadata: { error, ...metadata } })
    return false
  }

  /** Answers whether a whole reply came. */
  async function sendMessageToAssistant({ generatorContext, turnstileLifecycle }: { generatorContext: SendRequest, turnstileLifecycle?: TurnstileLifecycle }): Promise<boolean> {
    if (isStreaming.value) {
      logDebug(`Split ${chatSplitId} is streaming. Skipping sending message to assistant.`)
      return false
    }
    if (!leafNode.value) {
      logDebug(`Split ${chatSplitId} not initialized. Initializing before sending message.`)
      await initializeChatSplit('sendMessageToAssistant')
    }
    if (!leafNode.value) {
      logError(`Split ${chatSplitId} failed to initialize properly`)
      return fail(new Error(t('conversation.chatNotLoaded')))
    }
    if (!await prepareConversation(generatorContext.prompt))
      return fail(new Error(t('conversation.saveErrorMessage')))
    logDebug(`Sending message to assistant from ${chatSplitId}`)
    const isComment = generatorContext.extras.personaContext?.runAsAutoResponder
    const { hasAutoResponder, answerAutomatically } = findPersonas()
    // Who has their say after the reply has it at once, also when the user has gone on to another conversation by then.
    const release = !isComment && await hasAutoResponder() ? turn.hold() : undefined
    const end = holdUntilStreaming()
    try {
      const answer = await replies.streamAssistantReply({ ...generatorContext, onStreamingNodeCreated: turnstileLifecycle?.onStreamingNodeCreated }).finally(end)
      const isAnswered = settleReply(answer, generatorContext)
      if (isAnswered && !isComment && !replies.wasStopped())
        await (release ? answerAutomatically() : turn.whileFree(answerAutomatically))
      return isAnswered
    }
    finally {
      release?.()
    }
  }

  function settleReply(answer: Result<Reply>, { modelInfo }: SendRequest): boolean {
    if (answer.isErr)
      return fail(answer.error)
    const { error } = answer.value
    return !error || fail(error, { chatSplitId, modelId: modelInfo.id }, t('message.failed'))
  }

  async function dispatchSubmission(request: SubmissionRequest): Promise<void> {
    const { prompt: text, asAssistant, extras } = request
    try {
      if (await findPersonas().dispatchToPersonas(request))
        return
      const collected = await collect(text, extras)
      if (collected.isErr) {
        fail(collected.error)
        return
      }
      if (!asAssistant) {
        await sendMessageToAssistant({ generatorContext: collected.value })
        return
      }
      const added = await replies.addMessageWithoutStreaming({ ...collected.value, extras: { ...collected.value.extras, sentAsAssistant: true } }, 'assistant')
      if (added.isErr)
        fail(added.error)
    }
    catch (error) {
      logError('Failed generating message %o', error)
      reportSendError(error as Error, SEND_ERROR_LIFE_MS)
      void notifications.exposeException({ error })
    }
  }

  /** What did not go out stands where it was written, or with its files in the new conversation that has just taken its place. */
  async function giveUp(text: string, isFirst: boolean): Promise<void> {
    if (isFirst)
      await session.takeBackConversation(place)
    const heir = findSplit() || !session.activeConversation.isTransient ? undefined : session.visibleSplits[0]
    if (heir)
      await useSplitChoices(heir.id).load('attachments', mergeAttachments(heir.attachments, selectedAttachments(chatSplitId)))
    const field = useSplitPrompt(heir?.id ?? chatSplitId)
    if (!field.value.startsWith(text))
      field.value = [text, field.value].filter(Boolean).join('\n')
  }

  function tellMissingModel(): void {
    const hasProviders = useLanguageModelsRegistryStore().savedLanguageModelsProviders.length > 0
    useAppToast().add({ severity: 'warn', summary: t('message.noModelSelectedErrorMessage.summary'), detail: t(`message.noModelSelectedErrorMessage.${hasProviders ? 'detail' : 'noProvider'}`), life: SEND_ERROR_LIFE_MS })
  }

  /** Whether there is something to say and someone to answer it. */
  async function canSend({ asAssistant }: SubmissionRequest, text: string, attachments: AttachmentReference[]): Promise<boolean> {
    const speaker = asAssistant ? undefined : await findPersonas().findSpeaker()
    if (!text && !speaker?.hasText && (asAssistant || attachments.length === 0))
      return false
    if (asAssistant || speaker?.hasModel || useLanguageModelInfoStore(chatSplitId).languageModelInfo.modelInfo)
      return true
    tellMissingModel()
    return false
  }

  /** Stores the conversation that a prompt begins. Answers nothing when the prompt cannot go out. */
  async function prepare(request: SubmissionRequest, text: string, attachments: AttachmentReference[]): Promise<ExtraContext | undefined> {
    if (!await canSend(request, text, attachments))
      return undefined
    const [titleModel, isPrepared] = await Promise.all([
      session.activeConversation.isTransient && !request.asAssistant ? chooseTitleModel(chatSplitId) : undefined,
      prepareConversation(text),
    ])
    if (isPrepared)
      return titleModel ? { titleGenerationContext: { modelInfo: titleModel } } : {}
    fail(new Error(t('conversation.saveErrorMessage')))
    return undefined
  }

  /** Sends a prompt and answers whether it is on its way. Splits in sync are told, unless the prompt came from one of them. */
  async function submitAndSync(request: SubmissionRequest, isFromSyncedSplit = false): Promise<boolean> {
    if (isBusy.value) {
      logDebug(`Split ${chatSplitId} is streaming. Blocking new submission until current response completes.`)
      return false
    }
    const text = request.prompt.trim()
    const isFirst = session.activeConversation.isTransient
    // At once: the second of two quick presses of Enter must find it.
    const end = holdUntilStreaming()
    const signal = stopSignal()
    const followers = isFromSyncedSplit ? undefined : noteFollowers(chatSplitId)
    // What a neighbour was asked has its files already; those chosen here since then belong to what is written here.
    const findAttachments = () => isFromSyncedSplit ? request.extras?.attachmentsContext?.attachments ?? [] : selectedAttachments(chatSplitId)
    let attachments: AttachmentReference[]
    try {
      await untilAborted(initializeChatSplit('submitAndSync needsTreeBuildingBeforeChatInit'), signal)
      // What is still being read for one of them is for all that follow each other.
      const untilReady = () => untilAborted(Promise.all([chatSplitId, ...followers?.ids ?? []].flatMap(id => additions('beforeSend').map(wait => wait(id, signal)))), signal)
      if (!text)
        await untilReady()
      const prepared = await prepare(request, text, findAttachments())
      if (!prepared) {
        end()
        return false
      }
      // Only now, when the conversation is stored: the user may open another one meanwhile.
      await untilReady()
      attachments = findAttachments()
      signal.throwIfAborted()
      // Until it is stored, the text stays where it was written: the program may end at any moment.
      let isWaiting = true
      noteStored = () => {
        isWaiting = false
        noteStored = () => {}
        if (!isFromSyncedSplit)
          forgetSentPrompt(chatSplitId, request.prompt, isFirst)
      }
      // One job from the prompt to the last answer: the page does not go in between without a word.
      void runJob({ name: t('message.writingReply'), isQuiet: true, writesInto: () => Object.values(place) }, async ({ signal: leaving }) => {
        leaving.addEventListener('abort', stopStreaming)
        await dispatchSubmission({ ...request, extras: { ...request.extras, ...prepared, attachmentsContext: { ...request.extras?.attachmentsContext, attachments } } })
        // Once it is stored, the next one may be on its way.
        if (isWaiting) {
          noteStored = () => {}
          await giveUp(request.prompt, isFirst && !isFromSyncedSplit)
        }
        end()
      })
    }
    catch (error) {
      if (!isFromSyncedSplit)
        await giveUp(request.prompt, isFirst)
      end()
      if (!signal.aborted)
        reportSendError(error as Error, SEND_ERROR_LIFE_MS)
      return false
    }
    followers?.ask({ prompt: request.prompt, asAssistant: request.asAssistant, selectableAttachments: attachments })
    return true
  }

  const following = followNeighbours(chatSplitId, { turn, isCurrent, submit: request => submitAndSync(request, true) })

  /** A message that somebody jumps to may lie on another branch. */
  watch(navigationRequests, () => {
    const target = pendingChatNavigation()
    if (target && (target.chatSplitId ?? chatSplitId) === chatSplitId)
      tree.followMessage(target.chatMessageToScrollTo)
  }, { flush: 'sync' })

  onScopeDispose(onDeleted('attachment', tree.removeAttachmentIdsFromTree))
  onScopeDispose(onDeleted('split', ids => ids.includes(chatSplitId) && stopStreaming()))
  onScopeDispose(useEventBus(BUS_MESSAGES.FORCE_STOP_STREAMING).on(({ splitIds }) => {
    if (!splitIds || splitIds.includes(chatSplitId))
      stopStreaming()
  }))

  return {
    chatSplitId,
    get conversationId() {
      return place.conversationId
    },
    replies,
    tree,
    prompt,
    leafNode,
    get personas() {
      return findPersonas()
    },
    ...loading,
    initializeChatSplit,
    ...turn,
    ...following,
    collect,
    sendMessageToAssistant,
    submitAndSync,
  }
}

export type SplitSending = UnwrapNestedRefs<ReturnType<typeof createSplitSending>>
