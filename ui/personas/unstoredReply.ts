import type { ModelMessage } from 'ai'
import type { ReplyContext, ResponseBag } from '#ui/chat/request/requestContext.ts'
import type { ReplyUpdate } from '#ui/chat/send/replyWriter.ts'
import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { StreamingMessageUpdate } from '#ui/models/call/reply/streamingMessageUpdate.ts'
import { runRequestMiddlewares } from '#ui/chat/request/runRequestMiddlewares.ts'
import { askModel } from '#ui/chat/send/askModel.ts'
import { copyRecord } from '#ui/core/json.ts'
import { useMessageStreaming } from '#ui/models/call/useMessageStreaming.ts'

interface UnstoredReply {
  /** The messages so far, the question last. */
  lineage: MessageNode[]
  /** Messages that the model gets before `lineage`. */
  messages?: ModelMessage[]
  context: ReplyContext
  modelInfo: ModelInfo
  /** Filled while the steps run, also when one of them fails. */
  found: ResponseBag
  /** Where the usage is counted. */
  source: { conversationId: string, chatSplitId: string }
  signal: AbortSignal
  onFound?: () => void
  onGenerate: (update: ReplyUpdate) => void
}

/** Asks a model by the steps that a chat takes, for a reply that no conversation keeps. `context.streamingNode` learns what the steps have found for it. Answers the model's last report. */
export async function streamUnstoredReply(
  { lineage, messages = [], context, modelInfo, found, source, signal, onFound, onGenerate }: UnstoredReply,
): Promise<StreamingMessageUpdate | undefined> {
  const request = await runRequestMiddlewares({
    lineageMessageNodes: lineage,
    messages,
    extraContext: { ...context, responseBag: found },
    conversationLineage: [],
    modelUsageSourceMetadata: source,
    signal,
    report(more) {
      Object.assign(found, more)
      Object.assign(context.streamingNode, {
        rtdId: found.rtd?.rtdId ?? null,
        knowledgeStackChunksId: found.knowledgeStacks?.knowledgeStackChunksId ?? null,
        liveContextResultsIds: found.liveContexts?.liveContextResultsIds ?? null,
      })
      onFound?.()
    },
  })
  const streaming = useMessageStreaming<ReplyContext>()
  await askModel(streaming, request.messages, {
    modelInfo: copyRecord(modelInfo),
    extras: request.extraContext,
    abortSignal: signal,
    modelUsageSourceMetadata: source,
    onGenerate,
  })
  return streaming.streamingMessage.value
}
