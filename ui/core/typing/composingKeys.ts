import { readonly, ref } from 'vue'
import { isMacPlatform } from '../desktop.ts'

const composing = ref(false)
/** Whether an input method is putting a word together. */
export const isComposing = readonly(composing)

/** In Korean the next syllable begins right when one ends: the word is not ready then. */
function followWords(): void {
  let ending: ReturnType<typeof setTimeout> | undefined
  window.addEventListener('compositionstart', () => {
    clearTimeout(ending)
    composing.value = true
  })
  // The event of `handOverText` does not bubble, so only a real end comes here.
  window.addEventListener('compositionend', () => ending = setTimeout(() => composing.value = false))
  // A field that is removed within a word sends no `compositionend`.
  window.addEventListener('focusin', () => composing.value = false)
}

/** Shortcuts hold while one composes, too: in Korean the last syllable always is. "Process" is a key that the input method has used itself. */
const isShortcut = ({ key, ctrlKey, metaKey }: KeyboardEvent) => key !== 'Process' && ((isMacPlatform ? metaKey : ctrlKey) || /^F\d/.test(key))

/** Makes a field hand over the text while a word is being composed: else Ctrl+S would save it without its last syllable. */
function handOverText({ target }: Event): void {
  if (target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement)
    target.dispatchEvent(new Event('compositionend'))
}

/**
 * Keeps the keys of an input method to itself. Escape then takes back a conversion, and Enter confirms one;
 * neither closes a dialog nor creates anything. Called before anybody else listens.
 */
export function keepComposingKeys(): void {
  followWords()
  window.addEventListener('keydown', event => event.isComposing && (isShortcut(event) ? handOverText(event) : event.stopImmediatePropagation()), {
    capture: true,
  })
}
