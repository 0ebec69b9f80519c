/*
 * Checks the geometry of a lesson's spotlight in a window of 1000 by 800: the hole around an
 * element, the dimmed rectangles around the holes, and the place of the popover beside a hole.
 * Each table row gives the input and the exact result.
 */
import type { Box } from './dimRectangles.ts'
import type { Side } from './placePopover.ts'
import { expect, it } from 'vitest'
import { dimRectangles, holeAround } from './dimRectangles.ts'
import { placePopover } from './placePopover.ts'

const box = (left: number, top: number, right: number, bottom: number): Box => ({ left, top, right, bottom })
const viewport = { width: 1000, height: 800 }

// The hole is 6 wider than the element on each side but keeps 8 from the window's edge, so 900
// becomes 792.
it.each<[string, Box, Box | undefined]>([
  ['around an element', box(100, 100, 200, 120), box(94, 94, 206, 126)],
  ['up to the edge', box(-50, 100, 200, 900), box(8, 94, 206, 792)],
  ['around nothing outside of the window', box(100, 900, 200, 950), undefined],
])('leaves a hole %s', (_, target, hole) => {
  expect(holeAround(target, viewport, 6, 8)).toEqual(hole)
})

// The order of the rectangles counts, since toEqual compares arrays by index. The last row passes
// the right hole first.
it.each<[string, Box[], Box[]]>([
  ['everything without a hole', [], [box(0, 0, 1000, 800)]],
  ['nothing between two holes that overlap', [box(100, 100, 300, 200), box(200, 100, 400, 200)], [box(0, 0, 1000, 100), box(0, 100, 100, 200), box(400, 100, 1000, 200), box(0, 200, 1000, 800)]],
  ['what lies between two holes side by side', [box(500, 0, 1000, 800), box(0, 0, 400, 800)], [box(400, 0, 500, 800)]],
])('dims %s', (_, holes, expected) => {
  expect(dimRectangles(holes, viewport)).toEqual(expected)
})

const middle = box(400, 300, 600, 340)
// With a popover of 300 by 200 and a gap of 12, below the middle box gives left 500 - 150 = 350
// and top 340 + 12 = 352. Beside the select at the top, the centred top would be -60 and is
// clamped to 8.
it.each<[string, Box | undefined, Side | undefined, boolean, ReturnType<typeof placePopover>]>([
  ['below, where nothing else is wished', middle, undefined, false, { side: 'bottom', left: 350, top: 352 }],
  ['above a select, whose list opens below', middle, 'bottom', true, { side: 'top', left: 350, top: 88 }],
  ['beside a select that is at the top', box(400, 20, 600, 60), undefined, true, { side: 'right', left: 612, top: 8 }],
  ['at the other side, where there is no room', box(700, 300, 990, 340), 'right', false, { side: 'left', left: 388, top: 220 }],
  ['where most room is, if there is none', box(20, 150, 980, 700), 'right', false, { side: 'top', left: 350, top: 8 }],
  ['in the middle without a target', undefined, 'top', false, { side: 'bottom', left: 350, top: 300 }],
])('places the popover %s', (_, hole, preferred, isSelect, expected) => {
  expect(placePopover({ hole, popover: { width: 300, height: 200 }, viewport, preferred, isSelect, gap: 12, margin: 8 })).toEqual(expected)
})
