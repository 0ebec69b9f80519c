import type { ExtraContext } from '#ui/chat/request/requestContext.ts'
import type { TurnstileLifecycle } from '#ui/chat/split/splitServices.ts'
import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import type { Reply, SendContext, SendRequest } from './useSplitReplies.ts'
import { until, useEventBus } from '@vueuse/core'
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { navigationRequests, pendingChatNavigation } from '#ui/chat/split/chatNavigation.ts'
import { useChatSplitOptions } from '#ui/chat/split/chatSplitOptions.ts'
import { useLanguageModelInfoStore } from '#ui/chat/split/languageModelInfoStore.ts'
import { defineScopedStore } from '#ui/chat/split/scopedStore.ts'
import { selectedAttachments, useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { cleanupSplitState, useSplitPrompt, useSplitSubmittingFlag } from '#ui/chat/split/splitState.ts'
import { takesOverFrom } from '#ui/chat/split/syncedNeighbours.ts'
import { useSplitSync } from '#ui/chat/split/useSplitSync.ts'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { onDeleted } from '#ui/core/deletions.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { runJob } from '#ui/core/jobs.ts'
import { logDebug, logError } from '#ui/core/log/log.ts'
import { useNotificationLogger } from '#ui/core/log/notificationLogger.ts'
import { Result } from '#ui/core/result.ts'
import { additions } from '#ui/core/room.ts'
import { useStreamingFlag } from '#ui/core/streamingFlag.ts'
import { useAppToast } from '#ui/core/toast.ts'
import { findConversationTextChatSplitWithMessagesById } from '#ui/data/conversations/chatSplits.ts'
import { untilAborted } from '#ui/models/call/untilAborted.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useModelSquadStore } from '#ui/models/squad/modelSquadStore.ts'
import { collectStreamingData } from './collectStreamingData.ts'
import { isAborted, reportSendError, SEND_ERROR_LIFE_MS } from './reportSendError.ts'
import { createStopSignal } from './stopSignal.ts'
import { useSplitReplies } from './useSplitReplies.ts'

export interface SubmissionRequest {
  prompt: string
  /** Writes the text as a reply and asks no model. */
  asAssistant?: boolean
  extras?: ExtraContext
  /** For speakers without a model of their own; else the split's answers. */
  modelInfo?: ModelInfo | null
}

/** A persona with what it brings along into a request. */
export interface Writer { modelInfo?: ModelInfo | null, extras: ExtraContext }

/** Personas and crews that answer in place of the plain model. The split's screen provides them. */
export interface PersonaAnswers {
  /** What the one who would answer now brings along: a text for an empty prompt, a model where the split has none. */
  findSpeaker: () => Promise<{ hasText: boolean, hasModel: boolean }>
  /** The persona that has written a reply, to give it once more; nothing for the plain model's. */
  findWriter: (reply: MessageNode) => Promise<Writer | undefined>
  /** Answers whether one of them has taken the prompt. */
  dispatchToPersonas: (request: SubmissionRequest) => Promise<boolean>
  /** After a reply to the user. */
  answerAutomatically: () => Promise<void>
  /** Goes on with a crew's reply as its persona; answers nothing for any other message. */
  continueCrewReply: (reply: MessageNode, request: SendContext) => Promise<Result<Reply> | undefined>
  /** Lets the active persona speak now, also without a prompt. */
  handleSendPersona: (request?: Partial<SubmissionRequest>) => Promise<boolean>
  /** Lets the members of a crew answer that waits to be asked, or only these. */
  triggerResponses: (personaIds?: string[]) => Promise<void>
}

/** A new conversation is called by how it begins until a model has named it. */
const FIRST_TITLE_LENGTH = 60

const excerpt = (prompt: string) => prompt.slice(0, 100)

/** From a prompt in a split's composer to its reply. */
export const useSplitSending = defineScopedStore((chatSplitId) => {
  const session = useActiveTextConversationSession()
  const notifications = useNotificationLogger()
  const options = useChatSplitOptions(chatSplitId)
  const tree = useMessageTree(chatSplitId)
  const { isCurrentlySyncing } = useSplitSync(chatSplitId)
  const findSplit = () => session.availableSplits.find(({ id }) => id === chatSplitId)
  const conversationId = findSplit()?.conversationId ?? session.activeConversation.id
  const choices = useSplitChoices(chatSplitId)

  const prompt = useSplitPrompt(chatSplitId)
  const isStreaming = useStreamingFlag(chatSplitId)
  /** Something is on its way to the model, or will be as soon as another reply is complete. */
  const isSubmitting = useSplitSubmittingFlag(chatSplitId)
  const isBusy = computed(() => isStreaming.value || isSubmitting.value)
  const { current: stopSignal, stop: stopStreaming } = createStopSignal(() => !isBusy.value)
  const replies = useSplitReplies({ chatSplitId, conversationId }, stopSignal)
  const isInitializing = ref(false)
  /** There may be messages: the last attempt to read them failed. */
  const isUnreadable = ref(false)
  /** The end of the branch that the user follows: what comes next is written below it. */
  const leafNode = computed(() => tree.recursivelyFindLeafNode())
  const personas = shallowRef<PersonaAnswers>()
  let initialization: Promise<void> | undefined
  let isLoaded = false

  /** Keeps the split from taking a prompt. The answered function lets go of it and tells whether it was still held. */
  const holds = new Set<symbol>()
  function hold(): () => boolean {
    // What was stopped before must not stop this.
    stopSignal()
    const own = Symbol(chatSplitId)
    holds.add(own)
    isSubmitting.value = true
    return () => {
      const wasHeld = holds.delete(own)
      isSubmitting.value = holds.size > 0
      // Someone may have left the conversation meanwhile; its state was kept until now.
      if (wasHeld && !findSplit())
        cleanupSplitState({ chatSplitId })
      return wasHeld
    }
  }

  /** Until the model answers: then its reply keeps the split. */
  function holdUntilStreaming(): () => boolean {
    const release = hold()
    const stopWatching = watch(isStreaming, isOn => isOn && release(), { flush: 'sync' })
    return () => {
      stopWatching()
      return release()
    }
  }

  /** For replies that no prompt asks for. Answers nothing when the split is busy. */
  async function whileFree<T>(work: () => Promise<T>): Promise<T | undefined> {
    if (isBusy.value)
      return undefined
    const release = hold()
    try {
      return await work()
    }
    finally {
      release()
    }
  }

  const isCurrent = () => session.activeConversation.id === conversationId && findSplit() !== undefined

  /** What the rooms restore from the split's row. One that fails leaves the others alone. */
  async function openInRooms(): Promise<void> {
    const opened = await Promise.all(additions('openSplit').map(open => Result.from(() => open(chatSplitId))))
    opened.forEach(outcome => outcome.isErr && logError('A room could not open a split', outcome.error))
  }

  async function loadTree(reason: string): Promise<void> {
    logDebug('Initializing chat split', reason)
    await choices.untilLoaded()
    // They may read much: what was said shows before they are ready.
    const opened = isLoaded || openInRooms()
    const [loaded, found] = await Promise.all([
      options.loadChatSplit({ projectId: session.activeConversation.projectId, initialAttrs: findSplit() }),
      findConversationTextChatSplitWithMessagesById(chatSplitId),
    ])
    if (!isCurrent())
      return
    isUnreadable.value = loaded.isErr || found.isErr
    if (loaded.isErr)
      return logError('Failed to load chat split', loaded.error)
    if (found.isErr)
      return logError('Failed to load the messages of a chat split', found.error)
    const { modelInfo, systemPrompt } = loaded.value
    tree.loadMessageTree(
      { modelInfo, systemPrompt, conversationTextChatSplit: found.value },
      { activeMessageId: pendingChatNavigation()?.chatMessageToScrollTo },
    )
    await opened
    isLoaded = true
  }

  /** Loads the split's options and messages once; with `force` again. */
  async function initializeChatSplit(reason: string, force = false): Promise<void> {
    if (initialization) {
      await initialization
      if (!force)
        return
    }
    if (isLoaded && !force && !pendingChatNavigation()) {
      logDebug('Chat split already initialized', reason)
      return
    }
    isInitializing.value = true
    const running = initialization = loadTree(reason).finally(() => {
      isInitializing.value = false
      if (initialization === running)
        initialization = undefined
    })
    await running
  }

  /** An unsaved conversation is stored with its first prompt. */
  async function prepareConversation(text: string): Promise<boolean> {
    if (!session.activeConversation.isTransient || session.activeConversation.id !== conversationId)
      return true
    return session.saveActiveConversation({ titleHint: text.trim().split('\n')[0]!.slice(0, FIRST_TITLE_LENGTH) })
  }

  async function chooseTitleModel(): Promise<ExtraContext> {
    const { assignment, hadInvalidAssignment } = await useModelSquadStore().findModelSquadAssignmentWithValidation('autoTitleGeneration')
    if (hadInvalidAssignment)
      useAppToast().add({ severity: 'warn', summary: t('warning'), detail: t('modelSquad.invalidAssignment', { task: t('modelSquad.tasks.autoTitleGeneration') }), life: SEND_ERROR_LIFE_MS })
    const modelInfo = assignment?.modelInfo ?? useLanguageModelInfoStore(chatSplitId).languageModelInfo.modelInfo ?? undefined
    return modelInfo ? { titleGenerationContext: { modelInfo } } : {}
  }

  /** Everything that a request needs. Without a text it is for a new reply to what is written already. A server may keep it waiting, but not after Stop. */
  const collect = (text?: string, extras?: ExtraContext, modelInfo?: ModelInfo | null): Promise<Result<SendRequest>> =>
    Result.from(async () => (await untilAborted(collectStreamingData({ splitId: chatSplitId, prompt: text, extras, modelInfo }), stopSignal())).unwrap())

  function fail(notification: string, error: Error | undefined, metadata?: Record<string, unknown>): false {
    if (isAborted(error))
      return false
    logError(notification, error)
    reportSendError(error, SEND_ERROR_LIFE_MS)
    void notifications.exposeError({ message: notification, metadata: metadata ?? { error } })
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
      return fail('Failed to load split; it maybe in an invalid state', new Error('Split failed to initialize properly'))
    }
    if (!await prepareConversation(generatorContext.prompt))
      return fail('Failed to save conversation', new Error(t('conversation.saveErrorMessage')))
    logDebug(`Sending message to assistant from ${chatSplitId}`)
    const end = holdUntilStreaming()
    const answer = await replies.streamAssistantReply({ ...generatorContext, onStreamingNodeCreated: turnstileLifecycle?.onStreamingNodeCreated }).finally(end)
    const isAnswered = settleReply(answer, generatorContext)
    if (isAnswered && !replies.wasStopped() && !generatorContext.extras.personaContext?.runAsAutoResponder)
      await answerAutomatically()
    return isAnswered
  }

  /** The next prompt may already be on its way: then the answer comes after its reply. */
  async function answerAutomatically(): Promise<void> {
    const answer = async () => {
      await personas.value?.answerAutomatically()
      return true
    }
    while (personas.value && !await whileFree(answer))
      await until(isBusy).toBe(false)
  }

  function settleReply(answer: Result<Reply>, { prompt: text, modelInfo }: SendRequest): boolean {
    if (answer.isErr)
      return fail('Message streaming failed', answer.error)
    const { error } = answer.value
    return !error || fail('Failed to send message to model', error, { error, prompt: excerpt(text), modelId: modelInfo.id })
  }

  async function dispatchSubmission(request: SubmissionRequest): Promise<void> {
    const { prompt: text, asAssistant, extras } = request
    try {
      if (await personas.value?.dispatchToPersonas(request))
        return
      const collected = await collect(text, extras)
      if (collected.isErr) {
        fail('Failed to collect streaming data. The chat maybe in a bad state.', collected.error, { prompt: excerpt(text) })
        return
      }
      if (!asAssistant) {
        await sendMessageToAssistant({ generatorContext: collected.value })
        return
      }
      const added = await replies.addMessageWithoutStreaming({ ...collected.value, extras: { ...collected.value.extras, sentAsAssistant: true } }, 'assistant')
      if (added.isErr)
        fail('Failed to add message. The chat maybe in a bad state.', added.error)
    }
    catch (error) {
      logError('Failed generating message %o', error)
      reportSendError(error as Error, SEND_ERROR_LIFE_MS)
      void notifications.exposeException({ error })
    }
  }

  /** To its composer, or to the one that has just taken its place. */
  function returnPrompt(text: string): void {
    const heir = findSplit() || !session.activeConversation.isTransient ? undefined : session.visibleSplits[0]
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
    const speaker = asAssistant ? undefined : await personas.value?.findSpeaker()
    if (!text && !speaker?.hasText && (asAssistant || attachments.length === 0))
      return false
    if (asAssistant || speaker?.hasModel || useLanguageModelInfoStore(chatSplitId).languageModelInfo.modelInfo)
      return true
    tellMissingModel()
    return false
  }

  /** Stores the conversation that a prompt begins. Answers nothing when the prompt cannot go out. */
  async function prepare(request: SubmissionRequest, text: string): Promise<ExtraContext | undefined> {
    if (!await canSend(request, text, [...selectedAttachments(chatSplitId), ...request.extras?.attachmentsContext?.attachments ?? []]))
      return undefined
    const [extras, isPrepared] = await Promise.all([
      session.activeConversation.isTransient && !request.asAssistant ? chooseTitleModel() : {},
      prepareConversation(text),
    ])
    return isPrepared ? extras : void fail('Failed to save conversation', new Error(t('conversation.saveErrorMessage')))
  }

  /** Sends a prompt. Splits in sync are told, unless the prompt came from one of them. */
  async function submitAndSync(request: SubmissionRequest, isFromSyncedSplit = false): Promise<void> {
    if (isBusy.value) {
      logDebug(`Split ${chatSplitId} is streaming. Blocking new submission until current response completes.`)
      return
    }
    const text = request.prompt.trim()
    // At once: the second of two quick presses of Enter must find it.
    const end = holdUntilStreaming()
    const signal = stopSignal()
    let selectableAttachments: AttachmentReference[]
    let extras: ExtraContext
    try {
      await untilAborted(initializeChatSplit('submitAndSync needsTreeBuildingBeforeChatInit'), signal)
      const untilReady = () => untilAborted(Promise.all(additions('beforeSend').map(wait => wait(chatSplitId, signal))), signal)
      if (!text)
        await untilReady()
      const prepared = await prepare(request, text)
      if (!prepared) {
        end()
        return
      }
      // Only now, when the conversation is stored: the user may open another one meanwhile.
      await untilReady()
      extras = prepared
      selectableAttachments = selectedAttachments(chatSplitId)
      signal.throwIfAborted()
      // What was typed since stays, as does all that is being written here when a neighbour sends.
      if (!isFromSyncedSplit && prompt.value.startsWith(request.prompt))
        prompt.value = prompt.value.slice(request.prompt.length)
      const leafId = leafNode.value?.id
      // One job from the prompt to the last answer: the page does not go in between without a word.
      void runJob({ name: t('message.writingReply'), isQuiet: true, writesInto: [conversationId, chatSplitId] }, async ({ signal: leaving }) => {
        leaving.addEventListener('abort', stopStreaming)
        await dispatchSubmission({ ...request, extras: { ...request.extras, ...extras } })
        // Nothing was written and no model asked: the text must not be lost as well.
        if (end() && leafNode.value?.id === leafId)
          returnPrompt(request.prompt)
      })
    }
    catch (error) {
      end()
      returnPrompt(request.prompt)
      if (!signal.aborted)
        reportSendError(error as Error, SEND_ERROR_LIFE_MS)
      return
    }
    if (isCurrentlySyncing.value && !isFromSyncedSplit)
      useEventBus(BUS_MESSAGES.SYNC_PROMPT).emit({ prompt: text, originId: chatSplitId, shouldSubmit: true, asAssistant: request.asAssistant, selectableAttachments })
  }

  let lastTakenOver: Promise<unknown> = Promise.resolve()

  /** A neighbour's prompt waits for the reply that is being written here. Each goes out once, in their order. */
  function takeOver(request: SubmissionRequest): void {
    lastTakenOver = lastTakenOver.then(async () => {
      // Somebody else may have waited for the same moment.
      while (isBusy.value)
        await until(isBusy).toBe(false)
      if (isCurrent())
        await submitAndSync(request, true)
      else
        prompt.value ||= request.prompt
    })
  }

  onScopeDispose(useEventBus(BUS_MESSAGES.SYNC_PROMPT).on(({ prompt: text, originId, shouldSubmit, asAssistant, targetSplitIds, selectableAttachments }) => {
    if (!takesOverFrom(chatSplitId, originId) || (targetSplitIds && !targetSplitIds.includes(chatSplitId)))
      return
    if (shouldSubmit)
      takeOver({ prompt: text, asAssistant, extras: { attachmentsContext: { attachments: selectableAttachments as AttachmentReference[] | undefined } } })
    else
      prompt.value = text
  }))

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
    conversationId,
    replies,
    tree,
    prompt,
    leafNode,
    personas,
    isInitializing,
    isUnreadable,
    isStreaming,
    /** The split takes no prompt now. */
    isBusy,
    hold,
    holdUntilStreaming,
    whileFree,
    initializeChatSplit,
    collect,
    sendMessageToAssistant,
    submitAndSync,
    stopStreaming,
    /** Aborted by Stop, for work that belongs to what the split is doing now. */
    stopSignal,
  }
})

export type SplitSending = ReturnType<typeof useSplitSending>
