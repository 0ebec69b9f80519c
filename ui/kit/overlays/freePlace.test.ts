/*
 * Checks `firstFreePlace` against three places stacked 40 apart, and tells the chosen one by its
 * top edge. Controls rule a place out; texts only make it less wanted.
 */
import type { Box } from './popupPlacement.ts'
import { expect, it } from 'vitest'
import { firstFreePlace } from './freePlace.ts'

const row = (top: number) => ({ left: 100, right: 300, top, bottom: top + 20 })
const button = (left: number, top: number) => ({ left, right: left + 40, top, bottom: top + 20 })

// For the second row, the button spans 280 to 320 across and 10 to 30 down, so it cuts into the
// first place, which ends at 300 and 20.
it.each<[string, Box[], number, Box[]?]>([
  ['the first place when nothing is in the way', [], 0],
  ['the next one when a control lies in the first', [button(280, 10)], 40],
  ['a place that a control only touches', [button(300, 0), button(200, 20)], 0],
  ['the first one when all are taken', [button(200, 0), button(200, 40), button(200, 80)], 0],
  ['one beside the text, too', [button(200, 0)], 80, [row(40)]],
  ['one over the text when controls take all others', [button(200, 0), button(200, 80)], 40, [row(40)]],
])('finds %s', (_, controls, top, texts) => {
  expect(firstFreePlace([row(0), row(40), row(80)], controls, texts)?.top).toBe(top)
})
