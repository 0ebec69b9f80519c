export type PopupSide = 'top' | 'bottom' | 'left' | 'right'
export type PopupAlignment = PopupSide | 'center'

export interface Box { left: number, top: number, right: number, bottom: number }
export interface Size { width: number, height: number }

interface PlacementOptions {
  target: Box
  /** Layout width and full content height of the pop-up. */
  popup: Size
  viewport: Size
  position?: PopupSide
  alignment?: PopupAlignment
  /** Gap between target and pop-up. */
  margin?: number
}

export interface PopupPlacement {
  side: PopupSide
  /** Distance of one edge per axis from the same edge of the viewport. */
  inset: Partial<Record<PopupSide, number>>
  translate: string
  /** Distance from the pop-up's left or top edge to the middle of its target. */
  arrow: number
}

const opposite = { top: 'bottom', bottom: 'top', left: 'right', right: 'left' } as const

const isVertical = (side: PopupAlignment): boolean => side === 'top' || side === 'bottom'
const clamp = (value: number, min: number, max: number): number => Math.min(Math.max(value, min), max)

/** Finds the side with room for a pop-up, and its place there. Without room anywhere it stays on the preferred side. */
export function placePopup({ target, popup, viewport, position = 'top', alignment = 'center', margin = 8 }: PlacementOptions): PopupPlacement {
  const inset: PopupPlacement['inset'] = {}

  /** Puts one edge at a coordinate, moved as far as needed to keep the pop-up in the viewport. */
  function setEdge(edge: PopupSide, coordinate: number, forced: boolean, offset = 0): boolean {
    const extent = isVertical(edge) ? popup.height : popup.width
    const limit = isVertical(edge) ? viewport.height : viewport.width
    const isFar = edge === 'bottom' || edge === 'right'
    const reach = isFar ? -extent : extent
    const near = clamp(coordinate + offset, 0, limit)
    const place = clamp(near + reach, 0, limit) - reach - offset
    if (place !== coordinate && !forced)
      return false
    delete inset[opposite[edge]]
    inset[edge] = isFar ? limit - place : place
    return true
  }

  let side = position
  let aligned = alignment
  for (let attempt = 0; ; attempt++) {
    const forced = attempt > 3
    const vertical = isVertical(side)
    delete inset.left
    delete inset.right
    delete inset.top
    delete inset.bottom

    const fits = side === 'top'
      ? setEdge('bottom', target.top - margin, forced)
      : side === 'bottom'
        ? setEdge('top', target.bottom + margin, forced)
        : side === 'left'
          ? setEdge('right', target.left - margin, forced)
          : setEdge('left', target.right + margin, forced)

    if (fits) {
      const isCentred = aligned === 'center' || isVertical(aligned) === vertical
      if (!isCentred)
        setEdge(aligned as PopupSide, target[aligned as PopupSide], true)
      else if (vertical)
        setEdge('left', (target.left + target.right) / 2, true, -popup.width / 2)
      else
        setEdge('top', (target.top + target.bottom) / 2, true, -popup.height / 2)
      const extent = vertical ? popup.width : popup.height
      const middle = vertical ? (target.left + target.right) / 2 : (target.top + target.bottom) / 2
      const near = vertical ? inset.left : inset.top
      const far = vertical ? inset.right : inset.bottom
      const start = near ?? (vertical ? viewport.width : viewport.height) - (far ?? 0) - extent
      return {
        side,
        inset: { ...inset },
        translate: !isCentred ? '0' : vertical ? '-50% 0' : '0 -50%',
        arrow: middle - (isCentred ? start - extent / 2 : start),
      }
    }

    // A target much wider than its pop-up has no edge worth aligning to on another side.
    const isTargetLarge = vertical
      ? target.right - target.left > 2 * popup.width - margin
      : target.bottom - target.top > 2 * popup.height - margin
    if (aligned === 'center' || isVertical(aligned) === vertical || isTargetLarge)
      aligned = 'center'
    side = attempt >= 3 ? position : attempt === 1 ? (vertical ? 'right' : 'top') : opposite[side]
  }
}
