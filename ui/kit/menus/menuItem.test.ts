/*
 * Checks that hidden items are dropped before separators are judged, so that lines around a hidden
 * row leave only one.
 */
import { expect, it } from 'vitest'
import { toMenuRows } from './menuItem.ts'

it('draws a line only between rows that are shown', () => {
  const line = { separator: true }
  const hidden = { label: 'hidden', visible: false }
  const rows = toMenuRows([line, hidden, line, { label: 'a' }, line, hidden, line, { label: 'b' }, line, hidden])
  expect(rows.map(({ type, label }) => type ?? label)).toEqual(['a', 'separator', 'b'])
})
