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
  // An end that only hands over the text does not bubble.
  window.addEventListener('compositionend', () => ending = setTimeout(() => composing.value = false))
  // A field that goes away within a word sends no end.
  window.addEventListener('focusin', () => composing.value = false)
}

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
  followWords()
  window.addEventListener('keydown', event => event.isComposing && (isShortcut(event) ? handOverText(event) : event.stopImmediatePropagation()), { capture: true })
}
