import { useEventListener } from '@vueuse/core'

const WIDE_OFFSET = 0xFEE0

/** A sign as it is typed, and its wide form, which Japanese and Chinese input methods give. */
export const formsOf = (sign: string): string[] => [sign, String.fromCharCode(sign.charCodeAt(0) + WIDE_OFFSET)]

/**
 * Calls `onTyped` with the place of a sign that was typed into a text field, not pasted. It does so within
 * the field's own event, as a timer would run after the next key. With an input method it waits for the
 * composed text.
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
    // A press outside the field also ends the composing: the user then writes elsewhere.
    if (isComposed)
      setTimeout(() => document.activeElement === field && onTyped(field, index))
    else
      onTyped(field, index)
  })
}
