const LINES = 'textarea, [contenteditable=true]'
/** Elsewhere a held space bar writes or scrolls. */
const PRESSED_BY_SPACE = 'button, [role^=menuitem], [role=treeitem], [role=option]'

/** A field that the first press has opened must not take the repeats either. */
function pressesAgain({ key, target }: KeyboardEvent, pressedOn: EventTarget | null): boolean {
  const isIn = (selector: string) => target instanceof Element && target.closest(selector) !== null
  switch (key) {
    case 'Enter': return target !== pressedOn || !isIn(LINES)
    case ' ': return target !== pressedOn || isIn(PRESSED_BY_SPACE)
    default: return key === 'Escape'
  }
}

/** A key that is held down presses once: its repeats would answer the question that the first press has brought up. */
export function pressHeldKeysOnce(): void {
  let pressedOn: EventTarget | null = null
  window.addEventListener('keydown', (event) => {
    if (!event.repeat) {
      pressedOn = event.target
    }
    else if (pressesAgain(event, pressedOn)) {
      event.preventDefault()
      event.stopImmediatePropagation()
    }
  }, { capture: true })
}
