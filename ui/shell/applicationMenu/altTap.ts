const placeOfWindow = () => `${window.screenX} ${window.screenY}`

/** Calls back when Alt is pressed and let go with nothing in between. Answers the way to stop. */
export function onAltTap(run: () => void): () => void {
  let isAlone = false
  let place = ''
  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  const forget = () => { isAlone = false }

  // Some desktops move a window by the mouse while Alt is held, and tell the page nothing of it: so the window's place is compared.
  window.addEventListener('keydown', ({ key, ctrlKey, metaKey, shiftKey }) => {
    isAlone = key === 'Alt' && !ctrlKey && !metaKey && !shiftKey
    place = placeOfWindow()
  }, options)
  window.addEventListener('keyup', (event) => {
    if (event.key === 'Alt' && isAlone && place === placeOfWindow()) {
      event.preventDefault()
      run()
    }
    forget()
  }, options)
  window.addEventListener('pointerdown', forget, options)
  // Alt+Tab leaves the window before Alt is let go.
  window.addEventListener('blur', forget, options)
  return () => listening.abort()
}
