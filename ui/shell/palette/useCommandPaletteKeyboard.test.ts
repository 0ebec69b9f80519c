// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import { useCommandPaletteKeyboard } from './useCommandPaletteKeyboard.ts'

// One event opens the palette and then reaches its key handler, which must tell by
// defaultPrevented that the press is already used up.
it('runs no command by the press that has opened the palette, such as Alt+Enter', () => {
  const palette = { isOpen: false, executeCommand: vi.fn() }
  // Added before the composable adds its own capturing listener, so it runs first. The other way
  // round the handler would meet a closed palette, and the test would prove nothing.
  document.addEventListener('keydown', (event) => {
    if (event.altKey) {
      palette.isOpen = true
      event.preventDefault()
    }
  }, { capture: true })
  const scope = effectScope()
  scope.run(() => useCommandPaletteKeyboard({ palette: palette as never, drillOut: vi.fn() }))
  const press = (altKey: boolean) => document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', altKey, cancelable: true }))
  press(true)
  expect(palette.executeCommand).not.toHaveBeenCalled()
  press(false)
  expect(palette.executeCommand).toHaveBeenCalledOnce()
  scope.stop()
})

// Each row gives the presses after a first Enter at 0, and how many Enters the field hears. In the
// second row each gap is 300, below the limit of 500, because a swallowed Enter starts the time
// anew. Alone at 600, the press gets through.
it.each([
  ['twice', [['Enter', 300]], 0],
  ['again and again', [['Enter', 300], ['Enter', 600], ['Enter', 900]], 0],
  ['once more after a look at what has happened', [['Enter', 600]], 1],
  ['after a letter', [['a', 100], ['Enter', 300]], 1],
] as const)('leaves to the page only the Enter that is meant for it: pressed %s', (_, keys, heard) => {
  const palette = { isOpen: true, executeCommand: vi.fn(() => palette.isOpen = false) }
  const scope = effectScope()
  scope.run(() => useCommandPaletteKeyboard({ palette: palette as never, drillOut: vi.fn() }))
  const field = document.body.appendChild(document.createElement('textarea'))
  const send = vi.fn()
  field.addEventListener('keydown', ({ key }) => key === 'Enter' && send())
  for (const [key, timeStamp] of [['Enter', 0], ...keys] as const)
    field.dispatchEvent(Object.defineProperty(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }), 'timeStamp', { value: timeStamp }))
  expect(palette.executeCommand).toHaveBeenCalledOnce()
  expect(send).toHaveBeenCalledTimes(heard)
  scope.stop()
  field.remove()
})
