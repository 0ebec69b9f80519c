/** Calls back when Alt is pressed and let go with nothing in between. Answers the way to stop. */
export function onAltTap(run: () => void): () => void {
  let isAlone = false
  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  const forget = () => { isAlone = false }

  window.addEventListener('keydown', ({ key, ctrlKey, metaKey, shiftKey }) => {
    isAlone = key === 'Alt' && !ctrlKey && !metaKey && !shiftKey
  }, options)
  window.addEventListener('keyup', (event) => {
    if (event.key === 'Alt' && isAlone) {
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
