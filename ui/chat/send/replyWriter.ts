import type { MessageExtras } from '#ui/data/schema/messageExtras.ts'
import type { MessagePart } from '#ui/data/schema/messageParts.ts'
import type { ResponseMetrics, ToolCallTokensUsage } from '#ui/data/schema/messageRecords.ts'
import type { ModelCallError } from '#ui/models/call/refusals/describeModelError.ts'
import type { StreamingMessageUpdate } from '#ui/models/call/reply/streamingMessageUpdate.ts'
import type { ReplyContext, ResponseBag, UsedTool } from '../request/requestContext.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import { clearWaitingMessage } from '#ui/core/conversations/waitingMessages.ts'
import { logError } from '#ui/core/log/log.ts'
import { answerOf } from '#ui/core/room.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { updateConversationTextMessage } from '#ui/data/conversations/messages.ts'
import { saveConversationTextMessageKnowledgeStackChunks, saveConversationTextMessageToolCalls } from '#ui/data/conversations/messageSideRows.ts'
import { readRetrievalMetadata, toKnowledgeStackRetrieval } from '#ui/models/adapters/citations.ts'
import { endReasonOf } from '#ui/models/call/reply/replyEnd.ts'
import { isFinalStreamStatus } from '#ui/models/call/reply/streamingMessageUpdate.ts'
import { sourcesIn } from '../citations/citedSources.ts'
import { extractMessageSourceIds } from '../citations/sourceIds.ts'
import { sourcesOfReply } from '../citations/sourcesOfReply.ts'
import { mergeAttachments } from '../session/mergeAttachments.ts'
import { useMessageTree } from '../tree/useMessageTree.ts'
import { createGrowingReply } from './growingReply.ts'
import { storeForReply } from './storeForReply.ts'

export type ReplyUpdate = StreamingMessageUpdate<ReplyContext>

interface ReplyWriterOptions {
  chatSplitId: string
  conversationId: string
  node: MessageNode
  /** Grows while the request is gathered and while tools run. */
  found: ResponseBag
  /** Kept with the reply's metrics. */
  modelParams?: Record<string, unknown>
  previousMetrics?: ResponseMetrics | null
}

function sum(a: ToolCallTokensUsage | null | undefined, b: ToolCallTokensUsage): ToolCallTokensUsage {
  return {
    promptTokens: (a?.promptTokens ?? 0) + b.promptTokens,
    completionTokens: (a?.completionTokens ?? 0) + b.completionTokens,
    totalTokens: (a?.totalTokens ?? 0) + b.totalTokens,
    timeToFirstResponseInSec: a?.timeToFirstResponseInSec || b.timeToFirstResponseInSec,
  }
}

const callsOf = (parts: readonly MessagePart[]) => parts.filter(part => part.type === 'tool-call')

/** Calls as they are stored. The n-th call of a name belongs to the n-th use of that name. */
export function toolCallRecords(parts: readonly MessagePart[], used: readonly UsedTool[] = []) {
  const unclaimed = [...used]
  return callsOf(parts).map(({ toolCallId, toolName, input, output }) => {
    const index = unclaimed.findIndex(({ name }) => name === toolName)
    const [use] = index < 0 ? [] : unclaimed.splice(index, 1)
    return {
      toolCallId,
      toolName,
      toolUsed: use?.toolId ?? toolName,
      toolsetId: use?.toolsetId,
      toolsetName: use?.toolsetName,
      args: input,
      output: output ?? use?.output,
      callTimestamp: use?.callTimestamp ?? Date.now(),
    }
  })
}

/** What a reply remembers of its end. */
export function endingOf({ error, finishReason, files }: Pick<ReplyUpdate, 'error' | 'finishReason' | 'files'>, parts: readonly MessagePart[]): MessageExtras {
  if (error)
    return { isStreaming: false, status: 'error', errorMessage: error.message, endReason: (error as ModelCallError).reason === 'refused' ? 'refused' : null }
  return {
    isStreaming: false,
    status: finishReason === 'aborted' ? 'aborted' : null,
    errorMessage: null,
    endReason: endReasonOf({ finishReason, files }, parts),
  }
}

/** Grows a reply in the tree at once and in its row about once a second, and stores the outcome at the end. */
export function createReplyWriter({ chatSplitId, conversationId, node, found, modelParams, previousMetrics }: ReplyWriterOptions) {
  const tree = useMessageTree(chatSplitId)
  const knownToolCalls = new Set(callsOf(Array.isArray(node.content) ? node.content : []).map(({ toolCallId }) => toolCallId))
  /** Sources of a reply that is being continued. */
  const earlierSources = sourcesIn(node)
  let content: MessagePart[] = []
  let stepsUsage: ToolCallTokensUsage | undefined
  let finishing: Promise<void> | undefined

  const { shownNode, inOrder, writeSoon, end } = createGrowingReply({
    splitId: chatSplitId,
    node,
    // A reply that goes on begins without content here, and its row is full.
    write: () => content.length > 0 && updateConversationTextMessage(node.id, { content }),
  })

  /** The records of what was found; a reply that goes on keeps those that it has. */
  const foundIds = () => ({
    rtdId: found.rtd?.rtdId ?? shownNode().rtdId ?? node.rtdId,
    knowledgeStackChunksId: found.knowledgeStacks?.knowledgeStackChunksId ?? shownNode().knowledgeStackChunksId ?? node.knowledgeStackChunksId,
    liveContextResultsIds: found.liveContexts?.liveContextResultsIds ?? shownNode().liveContextResultsIds ?? node.liveContextResultsIds,
  })

  function showFound(): void {
    const ids = foundIds()
    const target = shownNode()
    Object.assign(target, ids, found.sources && { extras: { ...target.extras, sources: found.sources } })
    const changes = { ...ids, ...found.sources && { extras: { sources: found.sources } } }
    void inOrder(() => updateConversationTextMessage(node.id, changes))
  }

  /** Shows below the reply the files that the model made, and the attachments that it read or cited. */
  async function addMedia(files: ReplyUpdate['files'] = []): Promise<void> {
    const media = {
      conversationId,
      chatSplitId,
      messageId: node.id,
      files,
      readIds: found.attachments?.readIds ?? [],
      citedIds: extractMessageSourceIds(getMessageContentText(content)).sourceIds,
    }
    if (files.length + media.readIds.length + media.citedIds.length === 0)
      return
    const added = await answerOf('attachmentsOfReply')?.(media)
    if (!added?.length)
      return
    const target = shownNode()
    target.attachments = mergeAttachments(target.attachments, added)
    await storeForReply(node.id, () => updateConversationTextMessage(node.id, { attachments: target.attachments }))
  }

  /** Stores what an endpoint has found in knowledge stacks of its own. */
  async function keepRetrieval(providerMetadata: ReplyUpdate['providerMetadata']): Promise<void> {
    const retrieval = toKnowledgeStackRetrieval(readRetrievalMetadata({ providerMetadata }) ?? {})
    if (!retrieval || foundIds().knowledgeStackChunksId)
      return
    const [record] = (await saveConversationTextMessageKnowledgeStackChunks([retrieval])).unwrap()
    const kept = { knowledgeStackChunksId: record!.id }
    Object.assign(shownNode(), kept)
    await updateConversationTextMessage(node.id, kept)
  }

  function grow(parts: readonly MessagePart[]): void {
    // The given parts go on growing: copies let the screen see what is new.
    content = parts.map(part => ({ ...part }))
    shownNode().content = content
    if (content.length > 0)
      clearWaitingMessage(node.id)
    writeSoon()
  }

  async function finish(update: ReplyUpdate): Promise<void> {
    const { error, finishReason, usage, timing, providerMetadata, files, shortened, withoutPictures } = update
    const current: ResponseMetrics = {
      promptTokens: usage?.promptTokens,
      completionTokens: usage?.completionTokens,
      timeToFirstResponseInSec: timing?.timeToFirstResponseInSec,
      tokensPerSec: timing?.tokensPerSec,
      modelParams,
    }
    const newCalls = toolCallRecords(content.filter(part => part.type === 'tool-call' && !knownToolCalls.has(part.toolCallId)), found.tools?.featuresUsed)
    const sources = sourcesOfReply(update, {
      text: getMessageContentText(content),
      found: found.sources,
      earlier: earlierSources,
      above: tree.collectLineageMessageNodesInTree(node.id).slice(0, -1),
    })
    await end({
      content,
      completionTokensUsage: usage ?? null,
      toolCallTokensUsageAggregate: stepsUsage ? sum(shownNode().toolCallTokensUsageAggregate, stepsUsage) : shownNode().toolCallTokensUsageAggregate,
      responseMetricsInfo: { current, previous: previousMetrics ?? null },
      ...foundIds(),
      extras: {
        ...endingOf({ error, finishReason, files }, content),
        shortened: shortened ?? null,
        withoutPictures: withoutPictures ?? null,
        providerMetadata: providerMetadata as Record<string, unknown> | undefined ?? null,
        sources: sources.length > 0 ? sources : null,
      },
    })
    if (newCalls.length > 0)
      await storeForReply(node.id, () => saveConversationTextMessageToolCalls([{ messageId: node.id, calls: newCalls }]))
    await Promise.all([addMedia(files), keepRetrieval(providerMetadata)]).catch(error => logError('What belongs under a reply could not be stored', error))
  }

  return {
    addMedia,
    /** Shows what was found for the reply. */
    showFound,
    /** Takes the reports of the run, in order. */
    record(update: ReplyUpdate): void {
      grow(update.parts)
      if (update.stepUsage)
        stepsUsage = sum(stepsUsage, update.stepUsage)
      if (isFinalStreamStatus(update.status))
        finishing = finish(update)
    },
    /** For a reply that never reached its model. */
    end: (status: 'aborted' | 'error', error?: Error) => end({ extras: { isStreaming: false, status, errorMessage: error?.message ?? null } }),
    /** Resolves when everything that was reported is stored. */
    settled: async () => finishing,
  }
}
