import type { ExtraContext } from '#ui/chat/request/requestContext.ts'
import type { MessageExtras, MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { MessageChanges } from '#ui/chat/tree/useMessageTree.ts'
import type { MessagePart } from '#ui/data/schema/messageParts.ts'
import type { ResponseMetrics, ToolCallTokensUsage } from '#ui/data/schema/messageRecords.ts'
import type { StreamingMessageUpdate } from '#ui/models/call/streamingMessageUpdate.ts'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'
import { onBeforeQuit } from '#ui/core/onBeforeQuit.ts'
import { clearWaitingMessage } from '#ui/core/waitingMessages.ts'
import { updateConversationTextMessage } from '#ui/data/conversations/messages.ts'
import { saveConversationTextMessageToolCalls } from '#ui/data/conversations/messageSideRows.ts'
import { isFinalStreamStatus } from '#ui/models/call/streamingMessageUpdate.ts'
import { storeReply } from './storeReply.ts'
import { streamingMessageIds } from './streamingSplits.ts'

/** What has arrived is safe after this time at most. A row for every word would keep the database busy. */
const WRITE_INTERVAL_MS = 1000

export type ReplyUpdate = StreamingMessageUpdate<ExtraContext & { streamingNode: MessageNode }>

interface ReplyWriterOptions {
  splitId: string
  node: MessageNode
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

function toolCallRecords(parts: readonly MessagePart[]) {
  return parts.flatMap(part => part.type === 'tool-call'
    ? [{ toolCallId: part.toolCallId, toolName: part.toolName, toolUsed: part.toolName, args: part.input, output: part.output, callTimestamp: Date.now() }]
    : [])
}

/** Grows a reply in the tree at once and in its row about once a second, and stores the outcome at the end. */
export function createReplyWriter({ splitId, node, modelParams, previousMetrics }: ReplyWriterOptions) {
  const tree = useMessageTree(splitId)
  const knownToolCalls = new Set(toolCallRecords(Array.isArray(node.content) ? node.content : []).map(({ toolCallId }) => toolCallId))
  let shownIn = tree.messageTree.value
  let shown = node
  let timer: ReturnType<typeof setTimeout> | undefined
  let lastWrite: Promise<unknown> = Promise.resolve()
  let content: MessagePart[] = []
  let stepsUsage: ToolCallTokensUsage | undefined
  streamingMessageIds.add(node.id)

  /** The tree is built anew when its conversation is opened again while the reply goes on. */
  function shownNode(): MessageNode {
    if (shownIn !== tree.messageTree.value) {
      shownIn = tree.messageTree.value
      shown = tree.findNodeInTree(node.id) ?? node
    }
    return shown
  }

  const write = (changes: MessageChanges) => lastWrite = lastWrite.then(() => updateConversationTextMessage(node.id, changes))

  function grow(parts: readonly MessagePart[]): void {
    // The parts go on growing where they come from. Copies let the screen see what is new.
    content = parts.map(part => ({ ...part }))
    shownNode().content = content
    if (content.length > 0)
      clearWaitingMessage(node.id)
    timer ??= setTimeout(() => {
      timer = undefined
      void write({ content })
    }, WRITE_INTERVAL_MS)
  }

  const forgetQuitting = onBeforeQuit(() => {
    clearTimeout(timer)
    timer = undefined
    return content.length > 0 ? write({ content }) : lastWrite
  })

  /** Stores the outcome; afterwards the message is a reply like any other. */
  async function end(changes: MessageChanges & { extras: MessageExtras }): Promise<void> {
    clearTimeout(timer)
    forgetQuitting()
    clearWaitingMessage(node.id)
    const target = shownNode()
    Object.assign(target, changes, { extras: { ...target.extras, ...changes.extras } })
    streamingMessageIds.delete(node.id)
    await (lastWrite = lastWrite.then(() => storeReply(node.id, changes)))
  }

  async function finish({ error, finishReason, usage, timing, providerMetadata, sources, extras }: ReplyUpdate): Promise<void> {
    const { responseBag, streamingNode, liveContextsContext } = extras ?? {}
    const current: ResponseMetrics = {
      promptTokens: usage?.promptTokens,
      completionTokens: usage?.completionTokens,
      timeToFirstResponseInSec: timing?.timeToFirstResponseInSec,
      tokensPerSec: timing?.tokensPerSec,
      modelParams,
    }
    const newCalls = toolCallRecords(content).filter(({ toolCallId }) => !knownToolCalls.has(toolCallId))
    await end({
      content,
      completionTokensUsage: usage ?? null,
      toolCallTokensUsageAggregate: stepsUsage ? sum(shownNode().toolCallTokensUsageAggregate, stepsUsage) : shownNode().toolCallTokensUsageAggregate,
      responseMetricsInfo: { current, previous: previousMetrics ?? null },
      rtdId: responseBag?.rtd?.rtdId ?? streamingNode?.rtdId ?? null,
      knowledgeStackChunksId: responseBag?.knowledgeStacks?.knowledgeStackChunksId ?? streamingNode?.knowledgeStackChunksId ?? null,
      liveContextResultsIds: responseBag?.liveContexts?.liveContextResultsIds ?? liveContextsContext?.liveContextsInfoIds ?? streamingNode?.liveContextResultsIds ?? null,
      extras: {
        isStreaming: false,
        status: error ? 'error' : finishReason === 'aborted' ? 'aborted' : null,
        errorMessage: error?.message ?? null,
        providerMetadata: providerMetadata as Record<string, unknown> | undefined ?? null,
        // A reply that goes on keeps what it was written from.
        sources: sources?.length ? sources : shownNode().extras?.sources ?? null,
      },
    })
    if (newCalls.length > 0)
      await saveConversationTextMessageToolCalls([{ messageId: node.id, calls: newCalls }])
  }

  return {
    /** Takes the reports of the run, in order. */
    record(update: ReplyUpdate): void {
      grow(update.parts)
      if (update.stepUsage)
        stepsUsage = sum(stepsUsage, update.stepUsage)
      if (isFinalStreamStatus(update.status))
        void (lastWrite = finish(update))
    },
    /** For a reply that never reached its model. */
    end: (status: 'aborted' | 'error', error?: Error) => end({ extras: { isStreaming: false, status, errorMessage: error?.message ?? null } }),
    /** Resolves when everything that was reported is stored. */
    settled: async () => {
      let write
      do {
        write = lastWrite
        await write
      } while (write !== lastWrite)
    },
  }
}
