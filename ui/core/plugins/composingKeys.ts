import { isMacPlatform } from '../desktop.ts'

/** Shortcuts hold while one composes, too: in Korean the last syllable always is. "Process" is a key that the input method has used itself. */
const isShortcut = ({ key, ctrlKey, metaKey }: KeyboardEvent) => key !== 'Process' && ((isMacPlatform ? metaKey : ctrlKey) || /^F\d/.test(key))

/** Else a field would hand over what is being composed only at its end, and Ctrl+S would save the text without its last syllable. */
function handOverText({ target }: Event): void {
  if (target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement)
    target.dispatchEvent(new Event('compositionend'))
}

/**
 * Keeps the keys of an input method to itself. Escape then takes back a conversion, and Enter confirms one;
 * neither closes a dialog nor creates anything. Called before anybody else listens.
 */
export function keepComposingKeys(): void {
  window.addEventListener('keydown', event => event.isComposing && (isShortcut(event) ? handOverText(event) : event.stopImmediatePropagation()), { capture: true })
}
