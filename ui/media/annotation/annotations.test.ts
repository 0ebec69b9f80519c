/*
 * Checks that mosaic blocks leave no gap between two pointer positions, by recording the
 * rectangles drawn and probing the straight way in steps of a hundredth.
 */
import type { Point } from './annotations.ts'
import { expect, it } from 'vitest'
import { blocksTo, drawAnnotation } from './annotations.ts'

it.each([[40, 0], [0, 37], [101, 59], [-23, 64]])('hides all that the mosaic tool passes over on its way by %i, %i', (x, y) => {
  const first: Point = { x: 100, y: 100 }
  const mosaic = { type: 'mosaic' as const, blockSize: 16, points: [first] }
  mosaic.points.push(...blocksTo({ x: first.x + x, y: first.y + y }, mosaic))
  const covered: [number, number, number, number][] = []
  // Only fills at full opacity are recorded, so a translucent mosaic would fail here.
  const context = { globalAlpha: 1, fillStyle: '', fillRect: (...place: typeof covered[number]) => context.globalAlpha === 1 && covered.push(place) }
  drawAnnotation(context as never, mosaic)
  for (let part = 0; part <= 1; part += 0.01) {
    const [px, py] = [first.x + x * part, first.y + y * part]
    expect(covered.some(([left, top, width, height]) => px >= left && px <= left + width && py >= top && py <= top + height)).toBe(true)
  }
})
