import { shallowRef } from 'vue'
import { scrollToMessage } from '../branches/scrollToMessage.ts'

/** The message that another part of the page wants to have edited. Its view opens the editor, at once or as soon as it is there. */
export const requestedMessageEdit = shallowRef<string>()

export function requestMessageEdit(messageId: string): void {
  requestedMessageEdit.value = messageId
  void scrollToMessage(messageId, { skipFlash: true })
}
