// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import { useCommandPaletteKeyboard } from './useCommandPaletteKeyboard.ts'

it('runs no command by the press that has opened the palette, such as Alt+Enter', () => {
  const palette = { isOpen: false, executeCommand: vi.fn() }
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
