import type { ModelMessage } from 'ai'
import type { ShortenedPrompt } from '#ui/data/schema/messageRecords.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { logInfo } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { useMessageStreaming } from './useMessageStreaming.ts'

interface OneOffMessageRequest<Ctx> {
  messages: ModelMessage[]
  modelInfo: ModelInfo
  abortSignal?: AbortSignal
  /** The new piece and the whole text so far. */
  onChunk?: (delta: string, text: string) => void
  /** Comes back with the answer. */
  ctx?: Ctx
}

/** Asks a model one thing outside the conversation; its usage is booked on the split. */
export function useOneOffMessageStreaming({ chatSplitId, conversationId }: { chatSplitId?: string, conversationId?: string }) {
  function streamOneOffMessage<Ctx = undefined>({ messages, modelInfo, abortSignal, onChunk, ctx }: OneOffMessageRequest<Ctx>): Promise<Result<{ message: string, shortened?: ShortenedPrompt, ctx: Ctx | undefined }>> {
    logInfo('Streaming one-off message')
    return new Promise((resolve) => {
      const fail = (error: unknown) => resolve(Result.err(error instanceof Error ? error : new Error(error ? String(error) : 'Failed to stream one-off message')))
      useMessageStreaming().start(messages, {
        modelInfo: { ...modelInfo, thinkingConfig: { thinkingEffort: 'no-thinking' } },
        abortSignal,
        modelUsageSourceMetadata: { chatSplitId, conversationId },
        onGenerate({ status, partDelta, parts, shortened, error }) {
          if (status === 'streaming')
            onChunk?.(partDelta ?? '', getMessageContentText(parts))
          else if (status === 'finishedStreaming' || status === 'finishedGenerating')
            resolve(Result.ok({ message: getMessageContentText(parts), shortened, ctx }))
          else if (status === 'error')
            fail(error)
        },
      }).then(() => fail(abortSignal?.reason), fail)
    })
  }

  return { streamOneOffMessage }
}
