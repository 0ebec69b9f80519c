import { useEventListener } from '@vueuse/core'

/** Tells of a sign typed into a text field, not pasted, and where it stands. The field's own event does: a key that follows quickly comes before any timer. */
export function useTypedSign(fieldId: string, sign: string, onTyped: (field: HTMLTextAreaElement, index: number) => void): void {
  useEventListener(window, 'input', (event) => {
    const { target: field, inputType, data, isComposing } = event as InputEvent
    if (inputType === 'insertText' && data === sign && !isComposing && field instanceof HTMLTextAreaElement && field.id === fieldId)
      onTyped(field, field.selectionStart - 1)
  })
}
