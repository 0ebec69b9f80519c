import { useEventListener } from '@vueuse/core'

const WIDE_OFFSET = 0xFEE0

/** A sign as it is typed, and its wide form, which Japanese and Chinese input methods give. */
export const formsOf = (sign: string): string[] => [sign, String.fromCharCode(sign.charCodeAt(0) + WIDE_OFFSET)]

/**
 * Tells of a sign typed into a text field, not pasted, and where it stands. The field's own event does: a key that follows quickly comes before any timer.
 * What an input method puts together counts once it is done.
 */
export function useTypedSign(fieldId: string, sign: string, onTyped: (field: HTMLTextAreaElement, index: number) => void): void {
  const forms = formsOf(sign)
  useEventListener(window, ['input', 'compositionend'], (event) => {
    const { target: field, type, inputType, data, isComposing } = event as InputEvent
    const isComposed = type === 'compositionend'
    const isTyped = isComposed || (inputType === 'insertText' && !isComposing)
    if (!isTyped || !data || !forms.includes(data.at(-1)!) || !(field instanceof HTMLTextAreaElement) || field.id !== fieldId)
      return
    const index = field.selectionStart - 1
    // A press elsewhere ends it, too: who has left the field writes there.
    if (isComposed)
      setTimeout(() => document.activeElement === field && onTyped(field, index))
    else
      onTyped(field, index)
  })
}
