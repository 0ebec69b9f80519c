import { shallowRef } from 'vue'

/** The message whose editor was asked for from elsewhere. Its view takes the request, at once or when it comes into being. */
export const requestedMessageEdit = shallowRef<string>()

export function requestMessageEdit(messageId: string): void {
  requestedMessageEdit.value = messageId
}
