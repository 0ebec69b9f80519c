import { insertAtCaret, isTextField, replaceText } from './fieldHistory.ts'

/** Puts a text in the place of what is marked, as if it had been typed. */
export function typeAtCaret(text: string): void {
  const field = document.activeElement
  if (isTextField(field))
    insertAtCaret(field, text)
  else
    document.execCommand('insertText', false, text)
}

/** Puts a text in the place of a field's, as if it had been typed: undo brings the old one back. Answers false when there is no field. */
export function typeInto(field: Element | null, text: string): boolean {
  if (!isTextField(field))
    return false
  replaceText(field, text)
  return field.value === text
}
