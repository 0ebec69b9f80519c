import type { ExtraContext } from '#ui/chat/request/requestContext.ts'
import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { ResponseMetrics } from '#ui/data/schema/messageRecords.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { runRequestMiddlewares } from '#ui/chat/request/runRequestMiddlewares.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { cleanupSplitState } from '#ui/chat/split/splitState.ts'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'
import { ASSISTANT_ROLE, USER_ROLE } from '#ui/core/constants/messages.ts'
import { copyRecord } from '#ui/core/json.ts'
import { Result } from '#ui/core/result.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { collectTreeLineage } from '#ui/kit/tree/treeNodes.ts'
import { useMessageStreaming } from '#ui/models/call/useMessageStreaming.ts'
import { createReplyWriter } from './replyWriter.ts'
import { setSplitStreamingFlag } from './streamingSplits.ts'

export type ReplyContext = ExtraContext & { streamingNode: MessageNode }

interface ReplyRun {
  /** The message whose lineage is answered; for a reply that goes on, the reply itself. */
  answeredNodeId: string
  context: ReplyContext
  modelInfo: ModelInfo
  doContinue?: boolean
  previousMetrics?: ResponseMetrics | null
  /** Laid over the context once the request is built. */
  callExtras?: ExtraContext
}

interface SplitIds { chatSplitId: string, conversationId: string }

const mergedParams = ({ advancedModelParams, modelParams, providerOptions }: ModelInfo) => copyRecord({ ...advancedModelParams, ...modelParams, ...providerOptions })

/** The projects above a conversation, from the root down. */
function projectsAbove(conversationId: string) {
  const { activeConversation } = useActiveTextConversationSession()
  const { treeData } = useConversationTextProjectsStore()
  const lineage = collectTreeLineage(conversationId, treeData, false)
  const own = lineage.length > 0 ? lineage : collectTreeLineage(activeConversation.projectId, treeData)
  return own.flatMap(({ type, data }) => type === 'project' ? [data as { name: string, description: string | null }] : [])
}

/** Runs the model calls of one split, one at a time, each into a message that stands ready. */
export function useReplyRun(ids: SplitIds) {
  const tree = useMessageTree(ids.chatSplitId)
  const streaming = useMessageStreaming<ReplyContext>(ids.chatSplitId)
  let isStopped = false

  /** Someone may have left the conversation while it answered; its state was kept until now. */
  function releaseLeftSplit(): void {
    if (!useActiveTextConversationSession().availableSplits.some(({ id }) => id === ids.chatSplitId))
      cleanupSplitState(ids)
  }

  /** Answers the context with everything that was gathered on the way. */
  async function run({ answeredNodeId, context, modelInfo, doContinue, previousMetrics, callExtras }: ReplyRun): Promise<Result<ReplyContext>> {
    isStopped = false
    const writer = createReplyWriter({ splitId: ids.chatSplitId, node: context.streamingNode, modelParams: mergedParams(modelInfo), previousMetrics })
    /** The split is free as soon as the model is done; the row may follow. */
    const freeSplit = () => setSplitStreamingFlag({ ...ids, isStreaming: false })
    setSplitStreamingFlag({ ...ids, isStreaming: true })
    try {
      const { messages, extraContext } = await runRequestMiddlewares({
        lineageMessageNodes: tree.collectLineageMessageNodesInTree(answeredNodeId).filter(({ role }) => role === USER_ROLE || role === ASSISTANT_ROLE),
        messages: [],
        extraContext: context,
        conversationLineage: projectsAbove(ids.conversationId),
        modelUsageSourceMetadata: ids,
      })
      const extras: ReplyContext = { ...context, ...extraContext, ...callExtras }
      if (isStopped) {
        freeSplit()
        await writer.end('aborted')
        return Result.ok(extras)
      }
      await streaming.start(messages, { modelInfo: copyRecord(modelInfo), extras, doContinue, onGenerate: writer.record, modelUsageSourceMetadata: ids })
      freeSplit()
      await writer.settled()
      const error = streaming.streamingMessage.value?.error
      return error ? Result.err(error) : Result.ok(extras)
    }
    catch (error) {
      freeSplit()
      await writer.end('error', error instanceof Error ? error : new Error(String(error)))
      return Result.err(error)
    }
    finally {
      releaseLeftSplit()
    }
  }

  return {
    run,
    /** Whether the user ended the latest reply. */
    wasStopped: () => isStopped,
    stop(): void {
      isStopped = true
      streaming.streamingMessage.value?.stop?.()
    },
  }
}
