/** Keys with which a browser closes, reloads or enlarges a page, or opens pages of its own. Shift changes none of them, but for closing. Ctrl+0 is left to the browser: it takes back what Ctrl and the wheel have enlarged. */
const KEYS = new Set(['F1', 'F5', ...['F4', 'd', 'h', 'j', 'n', 'o', 'r', 's', 't', 'u', 'w', '+', '=', '-', '_'].map(key => `Ctrl+${key}`)])

/** The program's window is no browser: such keys mean only what the page makes of them. */
export function silenceBrowserKeys({ isMac }: { isMac: boolean }) {
  // Listens on the window, so that the page's own listeners come first.
  window.addEventListener('keydown', (event) => {
    const { key, code, ctrlKey, metaKey, altKey, shiftKey } = event
    // Where a keyboard types no Latin letter, the browser goes by the key's place.
    const isElsewhere = key.length === 1 && !/[a-z]/i.test(key) && code.startsWith('Key')
    const pressed = isElsewhere ? code.slice(3) : key
    // On macOS the Control key moves and deletes in text fields.
    const name = `${(isMac ? metaKey : ctrlKey) ? 'Ctrl+' : ''}${pressed.length === 1 ? pressed.toLowerCase() : pressed}`
    const hidesProgram = isMac && name === 'Ctrl+h'
    if (!altKey && KEYS.has(name) && !hidesProgram && !(shiftKey && name === 'Ctrl+w'))
      event.preventDefault()
  })
}
