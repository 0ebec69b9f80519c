/*
 * Picks a side of a highlighted element for a popover and computes its position in the window.
 * sidesInOrder ranks the sides, and the first with enough room wins; if none has enough, the
 * roomiest is taken. The coordinates for that side are then clamped to the window, so the popover
 * may overlap the element when space is short.
 */
import type { Box, Size } from './dimRectangles.ts'

export type Side = 'top' | 'bottom' | 'left' | 'right'

const OPPOSITE: Record<Side, Side> = { top: 'bottom', bottom: 'top', left: 'right', right: 'left' }

/** The list of a select opens below it and must not be covered. */
function sidesInOrder(preferred: Side | undefined, isSelect: boolean): Side[] {
  if (preferred === 'left' || preferred === 'right')
    return [preferred, OPPOSITE[preferred], 'top', 'bottom']
  if (isSelect)
    return ['top', 'right', 'left', 'bottom']
  return preferred ? [preferred, OPPOSITE[preferred], 'right', 'left'] : ['bottom', 'top', 'right', 'left']
}

interface PopoverOptions {
  /** Of the element that the popover is about; without one it lies in the middle. */
  hole?: Box
  popover: Size
  viewport: Size
  preferred?: Side
  isSelect: boolean
  /** Between hole and popover. */
  gap: number
  /** Between popover and window. */
  margin: number
}

export function placePopover({ hole, popover, viewport, preferred, isSelect, gap, margin }: PopoverOptions): { side: Side, left: number, top: number } {
  // The outer Math.max wins when the popover is larger than the window, so its left or top edge
  // stays visible. With a width of 300 in 1000 and a margin of 8, left stays between 8 and 692.
  const inside = (value: number, size: number, available: number) => Math.max(margin, Math.min(available - margin - size, value))
  const place = (side: Side, left: number, top: number) => ({
    side,
    left: inside(left, popover.width, viewport.width),
    top: inside(top, popover.height, viewport.height),
  })
  if (!hole)
    return place('bottom', (viewport.width - popover.width) / 2, (viewport.height - popover.height) / 2)

  const room: Record<Side, number> = { top: hole.top, bottom: viewport.height - hole.bottom, left: hole.left, right: viewport.width - hole.right }
  const needed = (side: Side) => gap + (side === 'top' || side === 'bottom' ? popover.height : popover.width)
  const roomiest = (['top', 'bottom', 'left', 'right'] as const).reduce((best, side) => room[side] > room[best] ? side : best)
  // For a hole from 700 to 990 in a width of 1000, right offers 10 where 312 are needed, so left
  // with its 700 is taken.
  const side = sidesInOrder(preferred, isSelect).find(side => room[side] >= needed(side)) ?? roomiest

  const centred = { left: (hole.left + hole.right - popover.width) / 2, top: (hole.top + hole.bottom - popover.height) / 2 }
  const places = {
    top: [centred.left, hole.top - gap - popover.height],
    bottom: [centred.left, hole.bottom + gap],
    left: [hole.left - gap - popover.width, centred.top],
    right: [hole.right + gap, centred.top],
  } as const
  return place(side, ...places[side])
}
