import type { ModelMessage } from 'ai'
import type { ShortenedPrompt } from '#ui/data/schema/messageRecords.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { logInfo } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { lastReportOf } from './lastReportOf.ts'
import { textAtEnd } from './reply/replyEnd.ts'

interface OneOffMessageRequest {
  messages: ModelMessage[]
  modelInfo: ModelInfo
  abortSignal?: AbortSignal
  /** The new piece and the whole text so far. */
  onChunk?: (delta: string, text: string) => void
  /** The caller can use half an answer, too. */
  takesPart?: boolean
}

/** Asks a model one thing outside the conversation; its usage is booked on the split. */
export function useOneOffMessageStreaming({ chatSplitId, conversationId }: { chatSplitId?: string, conversationId?: string }) {
  function streamOneOffMessage(
    { messages, modelInfo, abortSignal, onChunk, takesPart }: OneOffMessageRequest,
  ): Promise<Result<{ message: string, shortened?: ShortenedPrompt }>> {
    logInfo('Streaming one-off message')
    return Result.from(async () => {
      const end = await lastReportOf(messages, {
        modelInfo: { ...modelInfo, thinkingConfig: { thinkingEffort: 'no-thinking' } },
        abortSignal,
        modelUsageSourceMetadata: { chatSplitId, conversationId },
        onGenerate: ({ status, partDelta, parts }) => status === 'streaming' && onChunk?.(partDelta ?? '', getMessageContentText(parts)),
      })
      return { message: textAtEnd(end, takesPart), shortened: end.shortened }
    })
  }

  return { streamOneOffMessage }
}
