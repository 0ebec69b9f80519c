// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from 'vitest'
import { silenceBrowserKeys } from './browserKeys.ts'

/**
 * The spy still calls the real method, so the listener works; its record is the sole way to reach
 * a listener that `silenceBrowserKeys` does not hand out.
 */
const listen = vi.spyOn(window, 'addEventListener')
afterEach(() => {
  // `splice(0)` also empties the record. A listener left behind would judge the next row's key
  // with the former row's `isMac`.
  for (const [type, listener] of listen.mock.calls.splice(0))
    window.removeEventListener(type, listener)
})

// After the title come the key press, `isMac` and whether the browser is kept from acting. In the
// first row `ц` is no Latin letter, so `KeyW` gives `Ctrl+w`.
it.each([
  ['closes the page from a Russian keyboard', { key: 'ц', code: 'KeyW', ctrlKey: true }, false, true],
  ['closes the page from a Hebrew keyboard', { key: '\'', code: 'KeyW', ctrlKey: true }, false, true],
  ['undoes on a French keyboard', { key: 'z', code: 'KeyW', ctrlKey: true }, false, false],
  ['makes the page smaller, which the program could not take back', { key: '_', code: 'Minus', ctrlKey: true, shiftKey: true }, false, true],
  ['takes back what Ctrl and the wheel have enlarged', { key: '0', code: 'Digit0', ctrlKey: true }, false, false],
  ['closes the page on macOS', { key: 'w', code: 'KeyW', metaKey: true }, true, true],
  ['deletes a character on macOS', { key: 'h', code: 'KeyH', ctrlKey: true }, true, false],
  ['hides the program on macOS', { key: 'h', code: 'KeyH', metaKey: true }, true, false],
  ['opens the browser\'s history elsewhere', { key: 'h', code: 'KeyH', ctrlKey: true }, false, true],
])('a key that %s', (_, press, isMac, isSilenced) => {
  silenceBrowserKeys({ isMac })
  // Without `cancelable`, `preventDefault` would have no effect and `defaultPrevented` would stay
  // false.
  const event = new KeyboardEvent('keydown', { ...press, cancelable: true })
  window.dispatchEvent(event)
  expect(event.defaultPrevented).toBe(isSilenced)
})
