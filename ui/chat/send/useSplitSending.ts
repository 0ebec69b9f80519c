import type { ExtraContext } from '#ui/chat/request/requestContext.ts'
import type { TurnstileLifecycle } from '#ui/chat/split/splitServices.ts'
import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { Result } from '#ui/core/result.ts'
import type { Reply, SendContext, SendRequest } from './useSplitChat.ts'
import { until, useEventBus } from '@vueuse/core'
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { pendingChatNavigation } from '#ui/chat/split/chatNavigation.ts'
import { useChatSplitOptions } from '#ui/chat/split/chatSplitOptions.ts'
import { useLanguageModelInfoStore } from '#ui/chat/split/languageModelInfoStore.ts'
import { defineScopedStore } from '#ui/chat/split/scopedStore.ts'
import { cleanupSplitState, useSplitPrompt, useSplitSubmittingFlag } from '#ui/chat/split/splitState.ts'
import { useSplitSync } from '#ui/chat/split/useSplitSync.ts'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logDebug, logError } from '#ui/core/log/log.ts'
import { useNotificationLogger } from '#ui/core/log/notificationLogger.ts'
import { useAppToast } from '#ui/core/toast.ts'
import { findConversationTextChatSplitWithMessagesById } from '#ui/data/conversations/chatSplits.ts'
import { useModelSquadStore } from '#ui/models/squad/modelSquadStore.ts'
import { collectStreamingData } from './collectStreamingData.ts'
import { reportSendError, SEND_ERROR_LIFE_MS } from './reportSendError.ts'
import { useSplitStreamingFlag } from './streamingSplits.ts'
import { useSplitChat } from './useSplitChat.ts'

export interface SubmissionRequest {
  prompt: string
  /** Writes the text as a reply and asks no model. */
  asAssistant?: boolean
  extras?: ExtraContext
}

/** Personas and crews that answer in place of the plain model. The split's screen provides them. */
export interface PersonaAnswers {
  /** Answers whether one of them has taken the prompt. */
  dispatchToPersonas: (request: SubmissionRequest) => Promise<boolean>
  /** After a reply to the user. */
  answerAutomatically: () => Promise<void>
  /** Goes on with a crew's reply as its persona; answers nothing for any other message. */
  continueCrewReply: (reply: MessageNode, request: SendContext) => Promise<Result<Reply> | undefined>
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
  const chat = useSplitChat({ chatSplitId, conversationId })

  const prompt = useSplitPrompt(chatSplitId)
  const isStreaming = useSplitStreamingFlag(chatSplitId)
  /** Something is on its way to the model, or will be as soon as another reply is complete. */
  const isSubmitting = useSplitSubmittingFlag(chatSplitId)
  const isBusy = computed(() => isStreaming.value || isSubmitting.value)
  const isInitializing = ref(false)
  /** The end of the branch that the user follows: what comes next is written below it. */
  const leafNode = computed(() => tree.recursivelyFindLeafNode())
  const personas = shallowRef<PersonaAnswers>()
  let initialization: Promise<void> | undefined
  let isLoaded = false
  let toolsSessionId: string | undefined

  /** Keeps the split from taking a prompt. The answered function lets go of it and tells whether it was still held. */
  const holds = new Set<symbol>()
  function hold(): () => boolean {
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

  async function loadTree(reason: string): Promise<void> {
    logDebug('Initializing chat split', reason)
    const [loaded, found] = await Promise.all([
      options.loadChatSplit({ projectId: session.activeConversation.projectId, initialAttrs: findSplit() }),
      findConversationTextChatSplitWithMessagesById(chatSplitId),
    ])
    if (!isCurrent())
      return
    if (loaded.isErr)
      return logError('Failed to load chat split', loaded.error)
    const { modelInfo, systemPrompt } = loaded.value
    tree.loadMessageTree(
      { modelInfo, systemPrompt, conversationTextChatSplit: found.isOk ? found.value : null },
      { activeMessageId: pendingChatNavigation()?.chatMessageToScrollTo },
    )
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

  const collect = (text: string, extras?: ExtraContext) => collectStreamingData({ splitId: chatSplitId, prompt: text, extras, toolsSessionId })

  function fail(notification: string, error: Error | undefined, metadata?: Record<string, unknown>): false {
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
    const answer = await chat.streamAssistantReply({ ...generatorContext, onStreamingNodeCreated: turnstileLifecycle?.onStreamingNodeCreated })
    const isAnswered = settleReply(answer, generatorContext)
    if (isAnswered && !chat.wasStopped() && !generatorContext.extras.personaContext?.runAsAutoResponder)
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
    const { error, responseBag } = answer.value
    if (error)
      return fail('Failed to send message to model', error, { error, prompt: excerpt(text), modelId: modelInfo.id })
    toolsSessionId = responseBag?.tools?.sessionId
    return true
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
      const added = await chat.addMessageWithoutStreaming({ ...collected.value, extras: { ...collected.value.extras, sentAsAssistant: true } }, 'assistant')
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
    useSplitPrompt(heir?.id ?? chatSplitId).value ||= text
  }

  /** Sends a prompt. Splits in sync are told, unless the prompt came from one of them. */
  async function submitAndSync(request: SubmissionRequest, isFromSyncedSplit = false): Promise<void> {
    if (isBusy.value) {
      logDebug(`Split ${chatSplitId} is streaming. Blocking new submission until current response completes.`)
      return
    }
    const text = request.prompt.trim()
    if (!text)
      return
    // At once: the second of two quick presses of Enter must find it.
    const release = hold()
    const stopWatching = watch(isStreaming, isOn => isOn && release(), { flush: 'sync' })
    const end = () => {
      stopWatching()
      return release()
    }
    try {
      await initializeChatSplit('submitAndSync needsTreeBuildingBeforeChatInit')
      if (!request.asAssistant && !useLanguageModelInfoStore(chatSplitId).languageModelInfo.modelInfo) {
        useAppToast().add({ severity: 'warn', summary: t('message.noModelSelectedErrorMessage.summary'), detail: t('message.noModelSelectedErrorMessage.detail'), life: SEND_ERROR_LIFE_MS })
        end()
        return
      }
      const [extras, isPrepared] = await Promise.all([
        session.activeConversation.isTransient && !request.asAssistant ? chooseTitleModel() : {},
        prepareConversation(text),
      ])
      if (!isPrepared) {
        fail('Failed to save conversation', new Error(t('conversation.saveErrorMessage')))
        end()
        return
      }
      prompt.value = ''
      const leafId = leafNode.value?.id
      void dispatchSubmission({ ...request, extras: { ...request.extras, ...extras } }).finally(() => {
        // Nothing was written and no model asked: the text must not be lost as well.
        if (end() && leafNode.value?.id === leafId)
          returnPrompt(request.prompt)
      })
    }
    catch (error) {
      end()
      returnPrompt(request.prompt)
      reportSendError(error as Error, SEND_ERROR_LIFE_MS)
      return
    }
    if (isCurrentlySyncing.value && !isFromSyncedSplit)
      useEventBus(BUS_MESSAGES.SYNC_PROMPT).emit({ prompt: text, originId: chatSplitId, shouldSubmit: true, asAssistant: request.asAssistant })
  }

  onScopeDispose(useEventBus(BUS_MESSAGES.SYNC_PROMPT).on(({ prompt: text, originId, shouldSubmit, asAssistant, targetSplitIds }) => {
    const isNeighbour = isCurrent() && session.availableSplits.some(({ id }) => id === originId)
    // What is hidden must not ask its model behind the user's back.
    if (originId === chatSplitId || !isNeighbour || findSplit()?.extras?.isHidden || !isCurrentlySyncing.value || (targetSplitIds && !targetSplitIds.includes(chatSplitId)))
      return
    const draft = prompt.value
    prompt.value = text
    if (shouldSubmit)
      void submitAndSync({ prompt: text, asAssistant }, true).then(() => prompt.value = draft || prompt.value)
  }))

  onScopeDispose(useEventBus(BUS_MESSAGES.FORCE_STOP_STREAMING).on(({ splitIds }) => {
    if (!splitIds || splitIds.includes(chatSplitId))
      chat.stopStreaming()
  }))

  return {
    conversationId,
    chat,
    tree,
    prompt,
    leafNode,
    personas,
    isInitializing,
    isStreaming,
    /** The split takes no prompt now. */
    isBusy,
    hold,
    whileFree,
    initializeChatSplit,
    collect,
    sendMessageToAssistant,
    submitAndSync,
    stopStreaming: chat.stopStreaming,
  }
})

export type SplitSending = ReturnType<typeof useSplitSending>
