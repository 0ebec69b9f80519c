import { findChange } from './diffWords.ts'

type TextField = HTMLTextAreaElement | HTMLInputElement

const isTextField = (target: EventTarget | null): target is TextField => target instanceof HTMLTextAreaElement || target instanceof HTMLInputElement

/** What a field held at its last input. The browser undoes by places in that text, whatever stands there now. */
const knownTexts = new WeakMap<TextField, string>()
/** Fields that held another text when an input method began a word there. */
const composedAnew = new WeakSet<TextField>()

const isReplaced = (field: TextField) => knownTexts.has(field) && knownTexts.get(field) !== field.value

/** Undo must not write into a text that the program has put there since. Answers whether there was one. */
export function forgetReplacedText(field: EventTarget | null): boolean {
  if (!isTextField(field) || !(composedAnew.delete(field) || isReplaced(field)))
    return false
  knownTexts.set(field, field.value)
  // The one way to make the browser forget its steps that leaves focus and selection. Older browsers lack it.
  field.parentNode?.moveBefore?.(field, field.nextSibling)
  return true
}

/** Each text field may be given another text at any time, and then begins without steps to undo. */
export function forgetReplacedTexts(): void {
  window.addEventListener('input', ({ target }) => isTextField(target) && knownTexts.set(target, target.value), { capture: true })
  window.addEventListener('beforeinput', (event) => {
    // A field that is moved would end the word of an input method.
    if (!event.isComposing && forgetReplacedText(event.target) && event.inputType.startsWith('history'))
      event.preventDefault()
  }, { capture: true })
  window.addEventListener('compositionstart', ({ target }) => isTextField(target) && isReplaced(target) && composedAnew.add(target), { capture: true })
}

/** Puts a text in the place of what is marked, as if it had been typed. */
export function typeAtCaret(text: string): boolean {
  const field = document.activeElement
  forgetReplacedText(field)
  if (text && field instanceof HTMLTextAreaElement) {
    const lengthBehind = field.value.length - field.selectionEnd
    // As plain text, a long one would freeze the page: each line is then an event of its own.
    if (document.execCommand('insertHTML', false, text.replaceAll('&', '&amp;').replaceAll('<', '&lt;'))) {
      const caret = field.value.length - lengthBehind
      field.setSelectionRange(caret, caret)
      return true
    }
  }
  return document.execCommand(text ? 'insertText' : 'delete', false, text)
}

/** Puts a text in the place of a field's, as if it had been typed: undo brings the old one back. Answers false when the field does not take it. */
export function typeInto(field: Element | null, text: string): boolean {
  if (!(field instanceof HTMLTextAreaElement))
    return false
  field.focus()
  // Undo marks what it brings back. If that were the whole text, the next key would replace it.
  const { start, removed, added } = findChange(field.value, text)
  field.setSelectionRange(start, start + removed.length)
  if (removed || added)
    typeAtCaret(added)
  field.setSelectionRange(text.length, text.length)
  return field.value === text
}
