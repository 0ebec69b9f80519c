// @vitest-environment happy-dom
import { expect, it } from 'vitest'
import { isShiftHeld } from './isShiftHeld.ts'

it('takes Shift for an answer only when it belongs to no shortcut', () => {
  const press = (type: string, init: KeyboardEventInit) => {
    window.dispatchEvent(new KeyboardEvent(type, init))
    // Listeners run within `dispatchEvent`, so the value already answers this event.
    return isShiftHeld.value
  }
  expect(press('keydown', { key: 'Shift', shiftKey: true })).toBe(true)
  // The event of releasing Shift no longer carries `shiftKey`, and that flag decides, not the
  // key's name.
  expect(press('keyup', { key: 'Shift' })).toBe(false)
  expect(press('keydown', { key: 'O', shiftKey: true, ctrlKey: true })).toBe(false)
  expect(press('keydown', { key: 'X', shiftKey: true, altKey: true })).toBe(false)
})
