/*
 * Checks by whole lists what is left of a menu after filtering.
 */
import { expect, it } from 'vitest'
import { filterVisibleMenuItems } from './filterVisibleMenuItems.ts'

const line = { separator: true }
const copy = { label: 'Copy' }
const paste = { label: 'Paste', visible: () => true }

// In the first row the leading lines have nothing before them, the second of two lines follows a
// line, and the last one is taken off at the end.
it.each<[string, object[], object[]]>([
  ['separators that separate nothing', [line, line, copy, line, line, paste, line], [copy, line, paste]],
  ['hidden items and the separator left over by them', [copy, line, { label: 'Cut', visible: false }, { separator: true, hide: true }], [copy]],
  ['submenus with nothing to show', [copy, { label: 'More', items: [{ label: 'Cut', hide: true }] }], [copy]],
])('leaves out %s', (_, menu, expected) => {
  expect(filterVisibleMenuItems(menu)).toEqual(expected)
})
