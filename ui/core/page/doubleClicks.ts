const PRESSED = 'button, a, summary, [role=button], [role^=menuitem], [role=treeitem], [role=option], [role=tab]'
const OVERLAYS = '[role=dialog], [role=menu], [role=listbox]'

const lookOf = (element: Element | null) => element ? element.className + element.innerHTML : ''

interface Press { button: Element | null, look: string, overlays: Element[] }

/**
 * The second half of a double click neither answers nor closes what the first half has opened, and presses
 * no other button that has taken the first one's place. A button that looks the same may be pressed on and
 * on: the arrow to the next branch, the cross of the next row.
 */
export function endDoubleClicksWhereTheyBegan(): void {
  let first: Press | undefined
  let second: Press | undefined
  /** The button that was spared a press: while the user goes on clicking there, the first button is still meant. */
  let spared: Element | null = null

  // Presses are noted here, since a click beside an open list, or on a disabled button, sends no click event.
  window.addEventListener('pointerdown', ({ target }) => {
    const button = (target as Element).closest(PRESSED);
    [first, second] = [second, { button, look: lookOf(button), overlays: [...document.querySelectorAll(OVERLAYS)] }]
  }, { capture: true })
  window.addEventListener('click', (event) => {
    if (!first || !second)
      return
    const { button, look, overlays } = first
    const hitsAnother = button && second.button !== button && second.look !== look
    const isMisled = event.detail > 1 && (hitsAnother || second.overlays.some(overlay => !overlays.includes(overlay)))
    spared = isMisled || (event.detail > 2 && second.button === spared) ? second.button : null
    if (isMisled || spared) {
      event.preventDefault()
      event.stopImmediatePropagation()
    }
  }, { capture: true })
}
