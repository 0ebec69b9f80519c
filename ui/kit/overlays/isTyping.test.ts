// @vitest-environment happy-dom
import { expect, it } from 'vitest'
import { isTyping } from './isTyping.ts'

// The state belongs to the module, so each press starts from what the one before it left: the
// order matters.
it('takes a key for writing until something is pressed', () => {
  document.body.innerHTML = '<textarea></textarea><button></button>'
  const [field, button] = document.body.children
  const press = (target: Element, key: string, init?: KeyboardEventInit) => {
    target.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, ...init }))
    return isTyping.value
  }
  expect(press(field!, 'a')).toBe(true)
  expect(press(field!, ' ')).toBe(true)
  // Tab neither writes nor presses, so the earlier true stays.
  expect(press(button!, 'Tab')).toBe(true)
  expect(press(button!, ' ')).toBe(false)
  expect(press(field!, 'Process')).toBe(true)
  expect(press(field!, 'Enter')).toBe(false)
  // Held modifiers are not looked at: a key name of one character is enough.
  expect(press(document.body, 'O', { ctrlKey: true, shiftKey: true })).toBe(true)
  const paste = (target: Element) => {
    target.dispatchEvent(new Event('paste', { bubbles: true }))
    return isTyping.value
  }
  // A paste can only keep or clear the state, so the field has to come before the body.
  expect([paste(field!), paste(document.body)]).toEqual([true, false])
  press(field!, 'a')
  button!.dispatchEvent(new MouseEvent('click', { bubbles: true }))
  expect(isTyping.value).toBe(false)
})
