// @vitest-environment happy-dom

import { expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import { gestureOf, useKeySequenceListener } from './useKeySequenceListener.ts'

it('waits for ten keys in their order, again and again', () => {
  const onActivate = vi.fn()
  const scope = effectScope()
  const { enable } = scope.run(() => useKeySequenceListener({ onActivate }))!
  enable()
  // The second call must change nothing: a doubled listener would feed each key in twice.
  enable()
  // The codes of capital letters equal the `keyCode` of their keys.
  const type = (keys: string) => [...keys].forEach(key => dispatchEvent(Object.assign(new Event('keydown'), { keyCode: key.charCodeAt(0) })))
  // An A in the middle breaks the sequence, so the rest of it doesn't count.
  type('JKJKMNAMNZX')
  expect(onActivate).not.toHaveBeenCalled()
  type('JKJKMNMNZXJKJKMNMNZX')
  expect(onActivate).toHaveBeenCalledTimes(2)
  // Stopping the scope must take the listener away, or the last sequence would count as a third.
  scope.stop()
  type('JKJKMNMNZX')
  expect(onActivate).toHaveBeenCalledTimes(2)
})

// The larger distance decides, and a tie such as 5 and 5 counts as vertical. Y grows downwards,
// and a missing end means a tap.
it.each([
  [{ x: 9, y: 3 }, 'RIGHT'],
  [{ x: -9, y: 3 }, 'LEFT'],
  [{ x: 5, y: 5 }, 'DOWN'],
  [{ x: 1, y: -5 }, 'UP'],
  [undefined, 'TAP'],
])('reads a finger that ends at %o as %s', (end, gesture) => {
  expect(gestureOf({ x: 0, y: 0 }, end)).toBe(gesture)
})
