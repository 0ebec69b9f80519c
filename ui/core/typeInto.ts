/** Puts a text in the place of a field's, as if it had been typed: undo brings the old one back. Answers false when the field does not take it. */
export function typeInto(field: Element | null, text: string): boolean {
  if (!(field instanceof HTMLTextAreaElement))
    return false
  field.focus()
  field.select()
  return document.execCommand(text ? 'insertText' : 'delete', false, text) && field.value === text
}
