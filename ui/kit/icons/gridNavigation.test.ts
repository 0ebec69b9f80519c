/*
 * Checks the key steps on 7 cells in 5 columns: the second row holds only cells 5 and 6, so
 * ArrowDown from cell 3 is cut from 8 to 6.
 */
import { expect, it } from 'vitest'
import { cellAfterKey } from './gridNavigation.ts'

it.each([
  ['ArrowDown', false, 3, 6],
  ['ArrowDown', false, 1, 6],
  ['ArrowUp', false, 3, 'field'],
  ['ArrowUp', false, 6, 1],
  ['Tab', false, 6, 'field'],
  ['Tab', true, 0, 'field'],
  ['Tab', true, 4, 3],
  ['ArrowLeft', false, 0, 0],
  ['ArrowRight', false, 6, 6],
  ['a', false, 2, undefined],
])('leads with %s (shift: %s) from cell %i of 7 in 5 columns to %s', (key, shiftKey, from, to) => {
  expect(cellAfterKey({ key, shiftKey }, from, 7, 5)).toBe(to)
})
