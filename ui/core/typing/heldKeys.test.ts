// @vitest-environment happy-dom
import { expect, it } from 'vitest'
import { pressHeldKeysOnce } from './heldKeys.ts'

it('a held key presses a button once, and goes on writing and scrolling where it was pressed', () => {
  pressHeldKeysOnce()
  document.body.innerHTML = '<button></button><input><textarea></textarea><p contenteditable="true"></p><ul></ul>'
  const elements = [...document.body.children]
  const press = (element: Element, key: string, repeat: boolean) => element.dispatchEvent(new KeyboardEvent('keydown', { key, repeat, bubbles: true, cancelable: true }))
  // `dispatchEvent` answers false once a listener has prevented the event, so an element stays in
  // the list only if its repeat got through. With `pressedOn`, the first press goes to another
  // element than the repeat.
  const goesOn = (key: string, pressedOn?: Element) => elements.filter(element => press(pressedOn ?? element, key, false) && press(element, key, true)).map(({ localName }) => localName)
  expect(goesOn('Enter')).toEqual(['textarea', 'p'])
  // Space repeats are stopped only on what it presses, here the button; the list may go on
  // scrolling.
  expect(goesOn(' ')).toEqual(['input', 'textarea', 'p', 'ul'])
  expect(goesOn('Escape')).toEqual([])
  // A button such as "Edit" may lead into a field, which must not take the repeats.
  expect([goesOn('Enter', elements[0]), goesOn(' ', elements[0])]).toEqual([[], []])
})
