/*
 * Hands the file to a module worker and waits for its answer, which holds either the conversation
 * or the message and reason of a failure. Without worker support it reads the file directly.
 */
import type { ConversationFileAnswer } from '#workers/conversationFileWorker.ts'
import type { ReadConversation } from './readConversationFile.ts'
import { askWorker } from '#ui/core/background/askWorker.ts'
import { readConversationFile, UnreadableConversation } from './readConversationFile.ts'

/** Reads an exported conversation in a worker; aborting ends the work at once. */
export async function readFileBesidePage(file: File, signal?: AbortSignal): Promise<ReadConversation> {
  if (typeof Worker === 'undefined')
    return readConversationFile(file)
  const worker = new Worker(new URL('../../../workers/conversationFileWorker.ts', import.meta.url), { type: 'module' })
  const answer = await askWorker<ConversationFileAnswer>(worker, file, signal)
  if ('conversation' in answer)
    return answer.conversation
  // Built anew from plain fields, so callers can check for the same error class on both ways.
  throw new UnreadableConversation(answer.message, answer.reason)
}
