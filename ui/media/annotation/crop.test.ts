/*
 * Covers the crop's geometry without a canvas: what a press hits, how far a drag may go, and what
 * remains of a drawn rectangle.
 */
import type { CropHandle } from './crop.ts'
import { expect, it } from 'vitest'
import { cropWithin, dragCrop, hitTestCropHandle } from './crop.ts'

const picture = { width: 400, height: 300 }
const crop = { x: 100, y: 100, width: 200, height: 100 }

// The reach is 16 screen pixels. (75, 150) lies 25 left of the crop and misses; at scale 2 the
// reach is 32 and it hits.
it.each<[string, [number, number], CropHandle | undefined, number?]>([
  ['outside a corner', [88, 88], 'top-left'],
  ['beside an edge', [310, 150], 'right'],
  ['in the middle', [200, 150], 'move'],
  ['far away', [50, 50], undefined],
  ['a little way off', [75, 150], undefined],
  ['just as far off in a picture that is shown at half its size', [75, 150], 'left', 2],
])('a press %s', (_, [x, y], handle, scale) => expect(hitTestCropHandle({ x, y }, crop, scale)).toBe(handle))

// Dragging `left` by 500 stops at 100 + 200 - 8 = 292, which leaves the minimum width of 8.
it.each<[CropHandle, [number, number], object]>([
  ['move', [500, -500], { ...crop, x: 200, y: 0 }],
  ['left', [500, 0], { ...crop, x: 292, width: 8 }],
  ['bottom-right', [500, 500], { ...crop, width: 300, height: 200 }],
  ['top', [0, -50], { ...crop, y: 50, height: 150 }],
])('%s keeps the crop in the picture and in sight', (handle, [x, y], moved) => expect(dragCrop(crop, handle, { x, y }, picture)).toEqual(moved))

it('a crop that is drawn beyond the edge ends there, and a click is none', () => {
  expect(cropWithin({ x: 350, y: -20, width: 100, height: 100 }, picture)).toEqual({ x: 350, y: 0, width: 50, height: 80 })
  expect(cropWithin({ x: 10, y: 10, width: 1, height: 1 }, picture)).toBeUndefined()
})
