/*
 * Gathers a request for one split, stores its conversation if need be, streams the model's answer
 * and reports what went wrong. A caller runs `collect` first and passes its value to
 * `askModelOfSplit`, which loads the split if it has no leaf yet, saves, and then streams. The
 * turn is shared by these steps: its signal cuts short the waits in `collect`, and its streaming
 * flag refuses a second request. Call the factory inside an effect scope, because the listeners
 * are removed when that scope is disposed.
 */
import type { UnwrapNestedRefs } from 'vue'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { ExtraContext } from '../request/requestContext.ts'
import type { OpenedConversation } from '../session/saveConversation.ts'
import type { SendRequest } from './sendRequest.ts'
import type { Reply } from './useSplitReplies.ts'
import { useEventBus } from '@vueuse/core'
import { computed, onScopeDispose } from 'vue'
import { untilAborted } from '#shared/untilAborted.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { onDeleted } from '#ui/core/deletions.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logDebug, logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { additions } from '#ui/core/room.ts'
import { useNotificationLogger } from '#ui/data/notifications/notificationLogger.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'
import { followJumps } from '../session/chatNavigation.ts'
import { useSplitPrompt } from '../session/splitState.ts'
import { placeOfSplit } from '../split/placeOfSplit.ts'
import { useMessageTree } from '../tree/useMessageTree.ts'
import { collectStreamingData } from './collectStreamingData.ts'
import { provisionalTitleOf } from './conversationTitle.ts'
import { useSplitLoading } from './loadSplit.ts'
import { isAborted, reportSendError, SEND_ERROR_LIFE_MS } from './reportSendError.ts'
import { useSplitTurn } from './splitTurn.ts'
import { useSplitReplies } from './useSplitReplies.ts'

/** Asks a split's model and keeps its replies. Who else answers, and what the composer sends, builds on it. */
export function createSplitSending(chatSplitId: string) {
  const session = useActiveTextConversationSession()
  const notifications = useNotificationLogger()
  const tree = useMessageTree(chatSplitId)
  // Searches the session anew at each call, since its list of splits changes. Gives undefined once
  // the split is no longer in it.
  const findSplit = () => session.availableSplits.find(({ id }) => id === chatSplitId)
  const place = placeOfSplit(chatSplitId)

  const prompt = useSplitPrompt(chatSplitId)
  const turn = useSplitTurn(chatSplitId)
  const { isStreaming, holdUntilStreaming, stopSignal, stopStreaming } = turn
  const replies = useSplitReplies(place, turn)

  /** The end of the branch that the user follows: what comes next is written below it. */
  const leafNode = computed(() => tree.recursivelyFindLeafNode())
  const isCurrent = () => findSplit()?.conversationId === session.activeConversation.id
  // The callback is also true for a busy split whose conversation the user has left.
  const { initializeChatSplit, ...loading } = useSplitLoading(chatSplitId, () => isCurrent() || turn.isBusy.value)

  /** An unsaved conversation is stored with its first prompt. */
  async function prepareConversation(
    text: string,
    opened: OpenedConversation = { conversation: session.activeConversation, splits: session.availableSplits },
  ): Promise<boolean> {
    // Answers true without saving in two cases: the conversation is stored already, or it is not
    // the one this split belongs to. A caller that waits before this passes an `opened` noted
    // earlier, because the default is whatever is active at the call.
    if (!opened.conversation.isTransient || opened.conversation.id !== place.conversationId)
      return true
    return session.saveActiveConversation({ titleHint: provisionalTitleOf(text), opened })
  }

  /** Everything that a request needs. Without a text it is for a new reply to what is written already. A server may keep it waiting, but not after Stop. */
  const collect = (text?: string, extras?: ExtraContext, modelInfo?: ModelInfo | null): Promise<Result<SendRequest>> =>
    Result.from(async () => {
      // The additions run side by side and must all be done before the data is collected. While
      // the split is held, a Stop during this wait also ends the next one, as an aborted signal is
      // renewed only for a free split.
      await untilAborted(Promise.all(additions('beforeRead').map(store => store(chatSplitId))), stopSignal())
      return (await untilAborted(collectStreamingData({ splitId: chatSplitId, prompt: text, extras, modelInfo }), stopSignal())).unwrap()
    })

  /** Comes right before a prompt for a model is written, also one of a turnstile. */
  async function beforePrompt(): Promise<void> {
    await Promise.all(additions('beforePrompt').map(prepare => prepare(chatSplitId)))
    // Stop does not interrupt the additions above, it only keeps the prompt from being written
    // after them. The caller must hold the split: a free one would get a fresh signal here, and
    // the Stop would be lost.
    stopSignal().throwIfAborted()
  }

  // The return type is the literal false, so a caller can report and answer in one `return
  // fail(...)`.
  function fail(error: Error, metadata?: Record<string, unknown>, message = t('conversation.sendErrorMessage.summary')): false {
    // A Stop counts as no answer too, but is neither logged nor shown.
    if (isAborted(error))
      return false
    logError('A prompt was not answered', error)
    reportSendError(error, SEND_ERROR_LIFE_MS)
    void notifications.exposeError({ message, metadata: { error, ...metadata } })
    return false
  }

  /** Answers whether a whole reply came. */
  async function askModelOfSplit(request: SendRequest): Promise<boolean> {
    // Tests for streaming and not for `isBusy`, because a caller that holds the split has made it
    // busy itself.
    if (isStreaming.value) {
      logDebug(`Split ${chatSplitId} is streaming. Skipping sending message to assistant.`)
      return false
    }
    if (!leafNode.value) {
      logDebug(`Split ${chatSplitId} not initialized. Initializing before sending message.`)
      await initializeChatSplit('askModelOfSplit')
    }
    // The computed leaf is read again, as loading may have filled the tree.
    if (!leafNode.value) {
      logError(`Split ${chatSplitId} failed to initialize properly`)
      return fail(new Error(t('conversation.chatNotLoaded')))
    }
    if (!await prepareConversation(request.prompt))
      return fail(new Error(t('conversation.saveErrorMessage')))
    logDebug(`Sending message to assistant from ${chatSplitId}`)
    // Covers the time until streaming begins. `finally` lets go even if the request rejects before
    // that.
    const end = holdUntilStreaming()
    const answer = await replies.streamAssistantReply(request).finally(end)
    return settleReply(answer, request)
  }

  // Tells two failures apart: no reply came at all, or one came that carries an error. Only the
  // second is reported with its split and model.
  function settleReply(answer: Result<Reply>, { modelInfo }: SendRequest): boolean {
    if (answer.isErr)
      return fail(answer.error)
    const { error } = answer.value
    return !error || fail(error, { chatSplitId, modelId: modelInfo.id }, t('message.failed'))
  }

  followJumps(chatSplitId)

  onScopeDispose(onDeleted('attachment', tree.removeAttachmentIdsFromTree))
  onScopeDispose(onDeleted('split', ids => ids.includes(chatSplitId) && stopStreaming()))
  // Without `splitIds` every listening split stops, with ['a'] only split a, and with an empty
  // list none.
  onScopeDispose(useEventBus(BUS_MESSAGES.FORCE_STOP_STREAMING).on(({ splitIds }) => {
    if (!splitIds || splitIds.includes(chatSplitId))
      stopStreaming()
  }))

  return {
    chatSplitId,
    // A getter, since a split can move to another conversation and a plain property would keep the
    // first id.
    get conversationId() {
      return place.conversationId
    },
    replies,
    tree,
    prompt,
    leafNode,
    ...loading,
    initializeChatSplit,
    ...turn,
    isCurrent,
    prepareConversation,
    collect,
    beforePrompt,
    fail,
    askModelOfSplit,
  }
}

/**
 * The shape after Vue has unwrapped the refs: users of this type read `split.isBusy`, without
 * `.value`.
 */
export type SplitSending = UnwrapNestedRefs<ReturnType<typeof createSplitSending>>
