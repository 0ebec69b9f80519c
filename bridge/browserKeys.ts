/** Keys with which a browser closes or reloads a page, or opens pages of its own. Shift changes none of them, but for closing. */
const KEYS = new Set(['F1', 'F5', ...['F4', 'd', 'h', 'j', 'n', 'o', 'r', 's', 't', 'u', 'w'].map(key => `Ctrl+${key}`)])

/** The program's window is no browser: such keys mean only what the page makes of them. */
export function silenceBrowserKeys() {
  // On the window, behind the page's own listeners.
  window.addEventListener('keydown', (event) => {
    const { key, ctrlKey, metaKey, altKey, shiftKey } = event
    const isLetter = key.length === 1
    const name = `${ctrlKey || metaKey ? 'Ctrl+' : ''}${isLetter ? key.toLowerCase() : key}`
    if (!altKey && KEYS.has(name) && !(shiftKey && name === 'Ctrl+w'))
      event.preventDefault()
  })
}
