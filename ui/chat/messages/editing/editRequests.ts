import { shallowRef } from 'vue'
import { scrollToMessage } from '../branches/scrollToMessage.ts'

/** The message whose editor was asked for from elsewhere. Its view takes the request, at once or when it comes into being. */
export const requestedMessageEdit = shallowRef<string>()

export function requestMessageEdit(messageId: string): void {
  requestedMessageEdit.value = messageId
  void scrollToMessage(messageId, { skipFlash: true })
}
