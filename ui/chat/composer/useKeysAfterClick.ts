import { useEventListener } from '@vueuse/core'

/**
 * A click leaves the focus on its button, also once what the button has opened is closed again. As long as there is text, the keys
 * that would press the button again go on with the text instead. Who walks to a button by keyboard presses it as ever.
 */
export function useKeysAfterClick(area: () => HTMLElement | null | undefined, hasText: () => boolean, write: (event: KeyboardEvent) => void): void {
  /** The area was used by mouse last, on a button: after a click into the text, only a keyboard or a screen reader leads to one. */
  let isPointing = false
  useEventListener(area, 'pointerdown', ({ target }) => {
    isPointing = target instanceof Element && target.closest('button') !== null
  }, { capture: true })
  // Tab may lead into the area from elsewhere, but not from what a button has opened.
  useEventListener(document, 'keydown', ({ key, target }) => {
    if (key === 'Tab' && !(target as Element).closest('[role=dialog], [role=menu]'))
      isPointing = false
  }, { capture: true })
  // Menu buttons act on the key themselves, so it must not reach them.
  useEventListener(area, 'keydown', (event) => {
    const { key, target } = event
    if (key.startsWith('Arrow'))
      isPointing = false
    if (!isPointing || !hasText() || !['Enter', ' ', 'Backspace'].includes(key) || !(target instanceof HTMLButtonElement))
      return
    event.stopPropagation()
    write(event)
  }, { capture: true })
}
