/**
 * Keeps the keys of an input method to itself. Escape then takes back a conversion, and Enter confirms one;
 * neither closes a dialog nor creates anything. Called before anybody else listens.
 */
export function keepComposingKeys(): void {
  window.addEventListener('keydown', event => event.isComposing && event.stopImmediatePropagation(), { capture: true })
}
