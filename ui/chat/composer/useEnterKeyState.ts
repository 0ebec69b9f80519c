/*
 * Reduces the window's key events to three flags about Enter, and tells whether the focused
 * element takes text. The flags follow the keys only if a callback is given; without one they stay
 * false. Key bindings made through the returned functions are separate listeners and work either
 * way.
 */
import { useActiveElement, useEventListener } from '@vueuse/core'
import { computed, readonly, ref } from 'vue'

const isField = (element: Element | null | undefined) => element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement

/** Follows Enter in the whole window, for composers that decide themselves what it does. An Enter that ends a composition, as in Japanese, never counts. */
export function useEnterKeyState(onKey?: (event: KeyboardEvent) => unknown) {
  const isShiftEnterDown = ref(false)
  const isOnlyEnterDown = ref(false)
  const isOnlyEnterUp = ref(false)
  const activeElement = useActiveElement()

  if (onKey) {
    useEventListener(window, ['keydown', 'keyup'], (event) => {
      // Each key event sets all three flags anew, so any other key clears them. They are set
      // before the callback runs, which can therefore read them for its own event.
      const isEnter = event.key === 'Enter' && !event.isComposing
      isShiftEnterDown.value = isEnter && event.type === 'keydown' && event.shiftKey
      isOnlyEnterDown.value = isEnter && event.type === 'keydown' && !event.shiftKey
      isOnlyEnterUp.value = isEnter && event.type === 'keyup' && !event.shiftKey
      // The listener is not passive, so the callback may prevent the key's default action.
      onKey(event)
    }, { passive: false })
  }

  const bindAny = (keys: string[], handler: (event: KeyboardEvent) => unknown) => useEventListener(window, 'keydown', event => keys.includes(event.key) && handler(event))
  return {
    isShiftEnterDown: readonly(isShiftEnterDown),
    isOnlyEnterDown: readonly(isOnlyEnterDown),
    isOnlyEnterUp: readonly(isOnlyEnterUp),
    bindSolo: (key: string, handler: (event: KeyboardEvent) => unknown) => bindAny([key], handler),
    bindAny,
    activeElement,
    notUsingInput: computed(() => !isField(activeElement.value) && activeElement.value?.getAttribute('contenteditable') !== 'true'),
    activeElementHasText(): boolean {
      const element = document.activeElement
      // Blanks alone count as no text, and so does a focused element that cannot be edited.
      return (isField(element) ? (element as HTMLInputElement).value : (element as HTMLElement | null)?.isContentEditable ? element!.textContent : '').trim() !== ''
    },
  }
}
