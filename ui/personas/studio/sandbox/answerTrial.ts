/*
 * Lets a persona answer one question of a trial chat, writing into the message nodes it is given.
 * answerTrial collects the model and extras, shields earlier messages if the persona wants it,
 * builds the context and streams the reply, while a timer watches for silence. Success, failure,
 * stop and timeout all meet in last, from which the reply's ending and sources are made. An error
 * while collecting or streaming thus ends up in the reply and does not reject the promise.
 */
import type { ResponseBag } from '#ui/chat/request/requestContext.ts'
import type { ReplyUpdate } from '#ui/chat/send/replyWriter.ts'
import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { PersonaRow } from '#ui/data/schema/schema.ts'
import { useTimeoutFn } from '@vueuse/core'
import { sourcesOfReply } from '#ui/chat/citations/sourcesOfReply.ts'
import { collectStreamingData } from '#ui/chat/send/collectStreamingData.ts'
import { reportMissingSummary } from '#ui/chat/send/contextShield.ts'
import { generateContextShieldSummary } from '#ui/chat/send/contextShieldSummary.ts'
import { buildModelContext } from '#ui/chat/send/modelContext.ts'
import { extrasOfPersona, messageWindowOf, personaContextOf } from '#ui/chat/send/personas/personaSettings.ts'
import { endingOf } from '#ui/chat/send/replyWriter.ts'
import { streamingMessageIds } from '#ui/chat/send/streamingSplits.ts'
import { useLanguageModelInfoStore } from '#ui/chat/split/languageModelInfoStore.ts'
import { modelForTask } from '#ui/chat/split/modelForTask.ts'
import { clearWaitingMessage } from '#ui/core/conversations/waitingMessages.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { Result } from '#ui/core/result.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { timeFor } from '#ui/models/call/timeFor.ts'
import { streamUnstoredReply } from '../../unstoredReply.ts'

/** After this silence, a provider's reply counts as failed. */
const LONGEST_SILENCE_MS = 90_000

/**
 * The question and the reply are changed in place, so the caller must pass the very nodes it
 * shows.
 */
interface TrialTurn {
  /**
   * Used as split id and as conversation id alike.
   */
  chatId: string
  persona: PersonaRow
  /** The messages before the question. */
  earlier: MessageNode[]
  question: MessageNode
  /** Grows while the model answers. */
  reply: MessageNode
  /**
   * Stands for a stop from outside only. The silence limit has a signal of its own.
   */
  signal: AbortSignal
}

/** Shields what was said up to a message, as a chat does for a persona that wants it. */
async function shield(
  node: MessageNode | undefined,
  position: 'before' | 'after',
  { chatId, persona, earlier, question, reply, signal }: TrialTurn,
): Promise<void> {
  // In the first turn there is no earlier message, so a shield placed before the reply does
  // nothing yet.
  if (!node || persona.contextShieldInfo?.position !== position)
    return
  const isSummarizing = persona.contextShieldInfo.summarize === true
  node.contextShieldInfo = { isEnabled: true, isSummarizing }
  if (!isSummarizing)
    return
  // A shield before the reply sums up only the earlier messages; one after it includes the new
  // question and reply.
  const lineageMessageNodes = position === 'before' ? earlier : [...earlier, question, reply]
  const model = await modelForTask(chatId, 'contextShieldSummaryGeneration', reply)
  const summary = model.isErr
    ? Result.err(model.error)
    : await generateContextShieldSummary(
        { modelInfo: model.value, lineageMessageNodes, targetShieldMessageId: node.id, abortSignal: signal },
        { chatSplitId: chatId, conversationId: chatId },
      )
  // Ends the summarizing state on an error result too: the shield then stays on without a summary.
  // A summary that was cut off by an abort is not reported.
  node.contextShieldInfo = { isEnabled: true, contextSummary: summary.unwrap(({ message }) => message, () => undefined) }
  if (summary.isErr && !signal.aborted)
    reportMissingSummary(summary.error)
}

/** Sends what a chat with the persona would send, by the same steps, but stores nothing of it. */
export async function answerTrial(turn: TrialTurn): Promise<void> {
  const { chatId, persona, earlier, question, reply } = turn
  const silence = new AbortController()
  // Runs from the outset. The limit is a function because reply.modelInfo is replaced below, and
  // each start reads it again and begins the time anew.
  const listening = useTimeoutFn(() => silence.abort(), () => timeFor(reply.modelInfo, LONGEST_SILENCE_MS))
  // Either signal ends the work, but both stay readable on their own, so the end can tell a stop
  // from a timeout.
  const signal = AbortSignal.any([turn.signal, silence.signal])
  const ids = { chatSplitId: chatId, conversationId: chatId }
  const found: ResponseBag = {}
  let last: Partial<ReplyUpdate> = {}
  streamingMessageIds.add(reply.id)
  try {
    const collected = await collectStreamingData({
      splitId: chatId,
      prompt: getMessageContentText(question.content),
      extras: await extrasOfPersona(persona, ''),
      modelInfo: persona.partialModelInfo,
    })
    // Throws if collecting failed, which the catch below turns into the reply's error.
    const { modelInfo, extras } = collected.unwrap()
    question.attachments = extras.attachmentsContext.attachments ?? null
    reply.modelInfo = modelInfo
    // From now on the limit is that of the model.
    listening.start()
    // Awaited before the context is built, so the last earlier message already carries its shield
    // when the lineage is sent.
    await shield(earlier.at(-1), 'before', { ...turn, signal })

    const personaContext = personaContextOf(persona)
    // The persona's own message window goes first. Without one, the collected count stays.
    const context = buildModelContext({
      extras: { ...extras, personaContext, contextMessageWindowCount: messageWindowOf(personaContext) ?? extras.contextMessageWindowCount },
      modelInfo,
      split: useLanguageModelInfoStore(chatId).languageModelInfo,
      streamingNode: reply,
      parentUserNode: question,
    })
    await streamUnstoredReply({
      lineage: [...earlier, question],
      context,
      modelInfo,
      found,
      source: ids,
      signal,
      onFound: listening.start,
      onGenerate(update) {
        // Each update restarts the limit, so a long reply may run past it as long as no single
        // pause does.
        listening.start()
        last = update
        // The stream goes on changing these parts. Copies let the screen notice what is new.
        reply.content = update.parts.map(part => ({ ...part }))
        if (update.parts.length > 0)
          clearWaitingMessage(reply.id)
      },
    })
  }
  catch (error) {
    // Takes the place of the last update, while the parts that already came stay in reply.content.
    last = { error: error instanceof Error ? error : new Error(String(error)) }
  }
  // Must follow the catch, because an abort can also surface there as an error, which these cases
  // overrule. A stop wins over a timeout.
  if (turn.signal.aborted)
    last = { finishReason: 'aborted' }
  else if (silence.signal.aborted)
    last = { error: new Error(t('personaStudio.sandbox.timedOut')) }
  // Reached after success and failure alike, since the catch does not throw again.
  listening.stop()
  clearWaitingMessage(reply.id)
  streamingMessageIds.delete(reply.id)
  const sources = sourcesOfReply(last, { text: getMessageContentText(reply.content), found: found.sources, earlier: [], above: [...earlier, question] })
  // Spreading false adds nothing, so sources is set only if there are some.
  reply.extras = { ...reply.extras, ...endingOf(last, Array.isArray(reply.content) ? reply.content : []), ...sources.length > 0 && { sources } }
  // Only a reply that came to its end is shielded. It gets turn with the outer signal, as the
  // silence timer is over by now.
  if (!last.error && !turn.signal.aborted)
    await shield(reply, 'after', turn)
}
