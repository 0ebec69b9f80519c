import type { ModelMessage } from 'ai'
import type { StreamingMessageUpdate } from './reply/streamingMessageUpdate.ts'
import type { MessageStreamingOptions } from './useMessageStreaming.ts'
import { isFinalStreamStatus } from './reply/streamingMessageUpdate.ts'
import { useMessageStreaming } from './useMessageStreaming.ts'

/** Asks a model outside of any message and answers the report with which its run ended. Fails with the reason of the signal. */
export function lastReportOf(messages: ModelMessage[], options: MessageStreamingOptions): Promise<StreamingMessageUpdate> {
  return new Promise((resolve, reject) => {
    useMessageStreaming().start(messages, {
      ...options,
      onGenerate(update) {
        options.onGenerate?.(update)
        if (isFinalStreamStatus(update.status))
          resolve(update)
      },
    }).then(() => reject(options.abortSignal?.reason), reject)
  })
}
