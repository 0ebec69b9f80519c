/** The button on which Enter went down. A press that has only brought the focus to a button is not meant for it. */
let pressed: EventTarget | null = null

function keep(event: KeyboardEvent): void {
  if (event.key !== 'Enter' && event.key !== ' ')
    return
  event.stopPropagation()
  if (event.key === ' ')
    return
  event.preventDefault()
  const button = event.currentTarget as HTMLElement
  // Not before `keyup`: the button of a removed file gives the focus to the drop zone, which would hear that, too.
  if (event.type === 'keyup' && pressed === button)
    button.click()
  pressed = event.type === 'keydown' ? button : null
}

/** For the buttons in a drop zone, which takes their keys for its own and opens the window for choosing a file. */
export const ownKeys: object = { onKeydown: keep, onKeyup: keep }
