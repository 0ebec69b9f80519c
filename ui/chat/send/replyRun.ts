/*
 * Takes one reply of a split from the first streaming flag to the stored message. Each run is a
 * job whose signal is joined with the user's stop, and answer then either draws pictures or passes
 * the lineage through the request middlewares and asks the model. One writer receives what arrives
 * and fills the streaming node of the context. Failures come back as a Result and are marked as
 * told, while a reply that was stopped counts as a success.
 */
import type { ResponseMetrics } from '#ui/data/schema/messageRecords.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { ReplyContext, ResponseBag } from '../request/requestContext.ts'
import type { useSplitTurn } from './splitTurn.ts'
import { runJob } from '#ui/core/background/jobs.ts'
import { ASSISTANT_ROLE, USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { copyRecord } from '#ui/core/json.ts'
import { Result } from '#ui/core/result.ts'
import { collectTreeLineage } from '#ui/core/treeNodes.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { useMessageStreaming } from '#ui/models/call/useMessageStreaming.ts'
import { runRequestMiddlewares } from '../request/runRequestMiddlewares.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'
import { useMessageTree } from '../tree/useMessageTree.ts'
import { askModel } from './askModel.ts'
import { drawPictures, wantsPicture } from './drawPictures.ts'
import { createReplyWriter } from './replyWriter.ts'
import { markAsTold } from './reportSendError.ts'
import { setSplitStreamingFlag } from './streamingSplits.ts'

interface ReplyRun {
  /** The message whose lineage is answered; for a reply that goes on, the reply itself. */
  answeredNodeId: string
  /**
   * Its streamingNode is the message that the writer fills, so it has to exist before the run
   * starts.
   */
  context: ReplyContext
  modelInfo: ModelInfo
  doContinue?: boolean
  previousMetrics?: ResponseMetrics | null
}

interface SplitIds { chatSplitId: string, conversationId: string }

/**
 * Later spreads win: a temperature of 1 in advancedModelParams and 0.2 in modelParams gives 0.2,
 * and providerOptions would override both.
 */
function mergedParams({ advancedModelParams, modelParams, providerOptions }: ModelInfo) {
  return copyRecord({ ...advancedModelParams, ...modelParams, ...providerOptions })
}

/** The projects above a conversation, from the root down. */
function projectsAbove(conversationId: string) {
  const { activeConversation } = useActiveTextConversationSession()
  const { treeData } = useConversationTextProjectsStore()
  const lineage = collectTreeLineage(conversationId, treeData, false)
  // When the conversation itself yields no lineage in the tree, the search starts from the project
  // of the active conversation instead.
  const own = lineage.length > 0 ? lineage : collectTreeLineage(activeConversation.projectId, treeData)
  return own.flatMap(({ type, data }) => type === 'project' ? [data as { name: string, description: string | null }] : [])
}

/** Runs the model calls of one split, one at a time, each into a message that stands ready. */
export function useReplyRun(ids: SplitIds, { stopSignal, holdUntilStreaming }: ReturnType<typeof useSplitTurn>) {
  const tree = useMessageTree(ids.chatSplitId)
  const streaming = useMessageStreaming<ReplyContext>(ids.chatSplitId)
  // Stays set after a run has ended, so wasStopped can still be asked then; the next run replaces
  // it.
  let latest: AbortSignal | undefined

  async function answer(
    { answeredNodeId, context, modelInfo, doContinue, previousMetrics }: ReplyRun,
    signal: AbortSignal,
  ): Promise<Result<void>> {
    // The writer and the middlewares share this one object. It has to be filled in place, since a
    // new object would never reach the writer.
    const responseBag: ResponseBag = {}
    const writer = createReplyWriter({ ...ids, node: context.streamingNode, found: responseBag, modelParams: mergedParams(modelInfo), previousMetrics })
    /** The split is free as soon as the model is done; the row may follow. */
    const freeSplit = () => isNoted = setSplitStreamingFlag({ ...ids, isStreaming: false })
    // Holds the latest write of the flag that freeSplit began, so that the finally block can wait
    // for it without delaying the steps between.
    let isNoted: Promise<void> | undefined
    void setSplitStreamingFlag({ ...ids, isStreaming: true })
    const lineageMessageNodes = tree.collectLineageMessageNodesInTree(answeredNodeId).filter(({ role }) => role === USER_ROLE || role === ASSISTANT_ROLE)
    // Failures arrive in two ways: drawing and streaming leave theirs here, while whatever is
    // thrown lands in the catch block, whose own error hides this one.
    let error: Error | undefined
    try {
      // A reply that is continued always goes to the model, even if its context asks for a
      // picture.
      if (!doContinue && wantsPicture(context)) {
        error = await drawPictures({
          ...ids,
          lineageMessageNodes,
          modelInfo: copyRecord(modelInfo),
          context,
          signal,
          onGenerate: writer.record,
          keepLate: writer.addMedia,
        })
      }
      else {
        const { messages, extraContext } = await runRequestMiddlewares({
          lineageMessageNodes,
          messages: [],
          extraContext: { ...context, responseBag },
          conversationLineage: projectsAbove(ids.conversationId),
          modelUsageSourceMetadata: ids,
          signal,
          report(found) {
            // The bag is filled first, because showFound is given no argument and has to find the
            // news there.
            Object.assign(responseBag, found)
            writer.showFound()
          },
        })
        // The middlewares may return normally after a stop. Throwing here keeps the model from
        // being asked and lets the catch block end the message as aborted.
        signal.throwIfAborted()
        await askModel(streaming, messages, {
          modelInfo: copyRecord(modelInfo),
          extras: extraContext,
          doContinue,
          onGenerate: writer.record,
          stopSignal: signal,
          modelUsageSourceMetadata: ids,
          isPatient: true,
          keepTurn: holdUntilStreaming,
        })
        // askModel's result is not used; a failed stream shows in the streaming message.
        error = streaming.streamingMessage.value?.error
      }
      freeSplit()
      // The result waits for the writer's outstanding work, so a caller that goes on to the next
      // reply doesn't overtake it.
      await writer.settled()
      if (!error)
        return Result.ok()
      markAsTold(error, ids.chatSplitId)
      return Result.err(error)
    }
    catch (error) {
      // Needed here as well, since a throw from the steps above skips the call after them and
      // would leave the split marked as streaming.
      freeSplit()
      // The signal decides, not the kind of error: whatever is thrown after a stop is taken as its
      // consequence and not reported.
      if (signal.aborted) {
        await writer.end('aborted')
        return Result.ok()
      }
      // Anything can be thrown, so a bare value such as 'offline' becomes an Error with that
      // message.
      const failure = error instanceof Error ? error : new Error(String(error))
      await writer.end('error', failure)
      markAsTold(failure, ids.chatSplitId)
      return Result.err(failure)
    }
    finally {
      await isNoted
    }
  }

  return {
    /** What has arrived is stored, also when the page has to go. */
    run: (reply: ReplyRun): Promise<Result<void>> =>
      runJob({ name: t('message.writingReply'), isQuiet: true, writesInto: () => Object.values(ids) }, ({ signal }) => {
        // Either signal ends the reply. The stop signal is fetched when the job starts, not when
        // run is called.
        latest = AbortSignal.any([signal, stopSignal()])
        return answer(reply, latest)
      }),
    /** Whether the user ended the latest reply. */
    wasStopped: () => latest?.aborted ?? false,
  }
}
