/*
 * Keeps exactly one enabled button of a row at tabIndex 0 and the others at -1. The arrow keys,
 * Home and End only move the focus; the focus event then makes the reached button the new stop.
 */
import type { ShallowRef } from 'vue'
import { useEventListener, useMutationObserver } from '@vueuse/core'
import { onMounted } from 'vue'

const buttonsOf = (row: HTMLElement) => [...row.querySelectorAll<HTMLElement>('button:not(:disabled)')]

/** Makes a row of buttons one stop for Tab; the arrow keys lead along the row. */
export function useOneTabStop(row: Readonly<ShallowRef<HTMLElement | null>>): void {
  /** The button that Tab reaches: the one used last, else the first. */
  function choose(stop?: Element | null): void {
    const buttons = row.value ? buttonsOf(row.value) : []
    // If the given button is gone or disabled, the current stop stays, else the first button takes
    // over.
    const chosen = buttons.find(button => button === stop) ?? buttons.find(button => button.tabIndex === 0) ?? buttons[0]
    for (const button of buttons)
      button.tabIndex = button === chosen ? 0 : -1
  }

  onMounted(choose)
  // Only added or removed nodes count, so writing tabIndex does not trigger it again.
  useMutationObserver(row, () => choose(document.activeElement), { childList: true, subtree: true })
  useEventListener(row, 'focusin', ({ target }) => choose((target as Element).closest('button')))
  useEventListener(row, 'keydown', (event) => {
    const buttons = buttonsOf(row.value!)
    const { direction } = getComputedStyle(row.value!)
    const index = buttons.indexOf(document.activeElement as HTMLButtonElement)
    const next = { ArrowRight: index + 1, ArrowLeft: index - 1, Home: 0, End: buttons.length - 1 }[event.key]
    if (next === undefined || index < 0)
      return
    event.preventDefault()
    event.stopPropagation()
    const isMirrored = direction === 'rtl' && event.key.startsWith('Arrow')
    // Wraps at both ends: of three buttons, 3 % 3 leads to the first and at(-1) to the last. Right
    // to left, the step is mirrored around the index: from 1, a next of 2 becomes 0.
    buttons.at((isMirrored ? 2 * index - next : next) % buttons.length)?.focus()
  })
}
