const PRESSED = 'button, a, summary, [role=button], [role^=menuitem], [role=treeitem], [role=option], [role=tab]'
const OVERLAYS = '[role=dialog], [role=menu], [role=listbox]'

const lookOf = (element: Element | null) => element ? element.className + element.innerHTML : ''

/**
 * The second half of a double click neither answers nor closes what the first one has opened, and presses nothing that has come to its place since.
 * What looks the same there may be pressed on and on: the arrow to the next branch, the cross of the next row.
 */
export function endDoubleClicksWhereTheyBegan(): void {
  let pressed: Element | null = null
  let first: Element | null = null
  let look = ''
  let overlays: Element[] = []

  window.addEventListener('pointerdown', ({ target }) => {
    pressed = (target as Element).closest(PRESSED)
  }, { capture: true })
  window.addEventListener('click', (event) => {
    const shown = [...document.querySelectorAll(OVERLAYS)]
    if (event.detail === 1) {
      [first, look, overlays] = [pressed, lookOf(pressed), shown]
    }
    else if (event.detail > 1 && ((pressed !== first && lookOf(pressed) !== look) || shown.some(overlay => !overlays.includes(overlay)))) {
      event.preventDefault()
      event.stopImmediatePropagation()
    }
  }, { capture: true })
}
