const LINES = 'textarea, [contenteditable=true]'
/** Elsewhere a held space bar writes or scrolls. */
const PRESSED_BY_SPACE = 'button, [role^=menuitem], [role=treeitem], [role=option]'

function pressesAgain({ key, target }: KeyboardEvent): boolean {
  const element = target instanceof Element ? target : undefined
  return key === 'Enter' ? !element?.closest(LINES) : key === ' ' && Boolean(element?.closest(PRESSED_BY_SPACE))
}

/** A key that is held down presses once: its repeats would answer the question that the first press has brought up. */
export function pressHeldKeysOnce(): void {
  window.addEventListener('keydown', (event) => {
    if (!event.repeat || !pressesAgain(event))
      return
    event.preventDefault()
    event.stopImmediatePropagation()
  }, { capture: true })
}
