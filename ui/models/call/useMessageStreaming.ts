import type { ModelMessage, Tool } from 'ai'
import type { MessagePart } from '#ui/data/schema/messageParts.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { Report } from './reply/modelRun.ts'
import type { MessageStreamingExtras, StreamingMessageUpdate } from './reply/streamingMessageUpdate.ts'
import { shallowReadonly, shallowRef } from 'vue'
import { untilAborted } from '#shared/untilAborted.ts'
import { useStreamingFlag } from '#ui/core/conversations/streamingFlag.ts'
import { generateId } from '#ui/core/generateId.ts'
import { describeModelError } from './refusals/describeModelError.ts'
import { createReplyParts } from './reply/replyParts.ts'
import { isFinalStreamStatus } from './reply/streamingMessageUpdate.ts'

export interface MessageStreamingOptions<Extras extends MessageStreamingExtras = MessageStreamingExtras> {
  modelInfo: ModelInfo
  /** Receives every report, in order, while the run goes on. */
  onGenerate?: (update: StreamingMessageUpdate<Extras>) => void
  /** Where the usage is booked. */
  modelUsageSourceMetadata?: { conversationId?: string, chatSplitId?: string }
  extras?: Extras
  /** Ends the run without a further report. */
  abortSignal?: AbortSignal
  /** Ends the run with a last report whose finish reason is "aborted". */
  stopSignal?: AbortSignal
  /** The reply in `extras.streamingNode` goes on where it ended. */
  doContinue?: boolean
  /** What the model may call; without it the tools of `extras.toolsContext`. */
  tools?: Record<string, Tool>
  /** How many times the model may call tools and go on. */
  stepLimit?: number
  /** Somebody waits for the answer: a provider that takes no more requests for the moment is asked again. */
  isPatient?: boolean
}

const partsOf = (content: unknown) => Array.isArray(content) ? content as MessagePart[] : []

/** Runs model calls, one at a time. Everyone with the same reference id sees whether one is running. */
export function useMessageStreaming<Extras extends MessageStreamingExtras = MessageStreamingExtras>(refId: string = generateId()) {
  const isStreamingMessage = useStreamingFlag(refId)
  /** The latest report. */
  const streamingMessage = shallowRef<StreamingMessageUpdate<Extras>>()

  /** Settles when the run is over. Failures of the model arrive as a report with the status "error". */
  async function start(messages: ModelMessage[], options: MessageStreamingOptions<Extras>): Promise<void> {
    const { modelInfo, onGenerate, extras, abortSignal, stopSignal, doContinue, tools = extras?.toolsContext?.tools, stepLimit, isPatient } = options
    const run = new AbortController()
    const signal = AbortSignal.any([abortSignal, stopSignal, run.signal].filter(other => other !== undefined))
    const replyParts = createReplyParts(doContinue ? partsOf(extras?.streamingNode?.content) : [])
    let files: StreamingMessageUpdate['files']
    /** What was left out of the request. */
    const left: Pick<StreamingMessageUpdate, 'shortened' | 'withoutPictures'> = {}
    let hasEnded = false

    const report: Report = (status, details) => {
      if (hasEnded)
        return
      files = details?.files ?? files
      hasEnded = isFinalStreamStatus(status)
      if (hasEnded)
        isStreamingMessage.value = false
      const update: StreamingMessageUpdate<Extras> = {
        refId,
        status,
        parts: [...replyParts.parts],
        extras,
        ...left,
        ...details,
      }
      streamingMessage.value = update
      onGenerate?.(update)
    }

    isStreamingMessage.value = true
    streamingMessage.value = { refId, status: 'started', parts: [...replyParts.parts], extras }
    try {
      // The client library is large, and the page begins without it.
      const { runModelCall } = await untilAborted(import('./runModelCall.ts'), signal)
      await runModelCall({
        messages,
        modelInfo,
        tools,
        stepLimit,
        isContinued: doContinue,
        isPatient,
        replyId: extras?.streamingNode?.id,
        // Each step with tools may be shortened. Only the first tells how long the conversation was.
        onShortened: prompt => left.shortened ??= prompt,
        onWithoutPictures: () => left.withoutPictures = true,
      }, { signal, replyParts, report, modelInfo, streamingNodeId: extras?.streamingNode?.id, usageSource: options.modelUsageSourceMetadata })
    }
    catch (error) {
      if (!signal.aborted)
        report('error', { error: describeModelError(error), finishReason: 'error' })
    }
    finally {
      isStreamingMessage.value = false
      // Ends all that still reads from the provider.
      run.abort()
      if (stopSignal?.aborted && !abortSignal?.aborted)
        report('finishedStreaming', { finishReason: 'aborted', files })
    }
  }

  return {
    isStreamingMessage: shallowReadonly(isStreamingMessage),
    streamingMessage: shallowReadonly(streamingMessage),
    start,
  }
}
