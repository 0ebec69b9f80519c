/*
 * Reads a conversation file outside the page's thread and posts one answer for each file: the
 * conversation, or why it could not be read.
 */
import type { ReadConversation, UnreadableConversation, UnreadableReason } from '#ui/data/exchange/readConversationFile.ts'
import { readConversationFile } from '#ui/data/exchange/readConversationFile.ts'

export type ConversationFileAnswer = { conversation: ReadConversation } | { message: string, reason: UnreadableReason }

async function read(file: File): Promise<ConversationFileAnswer> {
  try {
    return { conversation: await readConversationFile(file) }
  }
  catch (error) {
    // Copied into a plain object, since an Error loses added fields such as `reason` when it is
    // posted.
    const { message, reason } = error as UnreadableConversation
    return { message, reason }
  }
}

globalThis.addEventListener('message', ({ data }: MessageEvent<File>) => void read(data).then(answer => globalThis.postMessage(answer)))
