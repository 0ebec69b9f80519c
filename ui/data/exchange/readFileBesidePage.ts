import type { ConversationFileAnswer } from '#workers/conversationFileWorker.ts'
import type { ReadConversation } from './readConversationFile.ts'
import { readConversationFile, UnreadableConversation } from './readConversationFile.ts'

/** Reads an exported conversation in a worker; aborting ends the work at once. */
export async function readFileBesidePage(file: File, signal?: AbortSignal): Promise<ReadConversation> {
  if (typeof Worker === 'undefined')
    return readConversationFile(file)
  const worker = new Worker(new URL('../../../workers/conversationFileWorker.ts', import.meta.url), { type: 'module' })
  const { promise, resolve, reject } = Promise.withResolvers<ConversationFileAnswer>()
  const stop = () => reject(signal!.reason)
  try {
    signal?.throwIfAborted()
    signal?.addEventListener('abort', stop)
    worker.addEventListener('message', ({ data }: MessageEvent<ConversationFileAnswer>) => resolve(data))
    worker.addEventListener('error', event => reject(new Error(event.message || 'The reader of conversations did not start')))
    worker.postMessage(file)
    const answer = await promise
    if ('conversation' in answer)
      return answer.conversation
    throw new UnreadableConversation(answer.message, answer.reason)
  }
  finally {
    signal?.removeEventListener('abort', stop)
    worker.terminate()
  }
}
