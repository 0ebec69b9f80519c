/**
 * Works out which parts of a window to darken so that chosen elements stay bright. holeAround pads
 * an element and limits it to the window; dimRectangles cuts the window into horizontal bands and
 * fills what the holes leave free in each.
 */
export interface Box { left: number, top: number, right: number, bottom: number }
export interface Size { width: number, height: number }

const clamp = (value: number, min: number, max: number) => Math.max(min, Math.min(max, value))

/** The place around an element that stays bright; nothing when the element lies outside of the window. */
export function holeAround({ left, top, right, bottom }: Box, { width, height }: Size, padding: number, margin: number): Box | undefined {
  const hole = {
    left: clamp(left - padding, margin, width - margin),
    top: clamp(top - padding, margin, height - margin),
    right: clamp(right + padding, margin, width - margin),
    bottom: clamp(bottom + padding, margin, height - margin),
  }
  // An element wholly outside has both edges moved to the same limit, so nothing is left between
  // them.
  return hole.right > hole.left && hole.bottom > hole.top ? hole : undefined
}

/** The window without the holes, as rectangles that do not overlap. */
export function dimRectangles(holes: Box[], { width, height }: Size): Box[] {
  // With a cut at each hole's edges, a hole either spans a band's full height or misses it.
  const cuts = [...new Set([0, height, ...holes.flatMap(({ top, bottom }) => [top, bottom])])].sort((a, b) => a - b)
  return cuts.slice(1).flatMap((bottom, index) => {
    const top = cuts[index]!
    if (bottom - top <= 0.5)
      return []
    const free: Box[] = []
    let left = 0
    for (const hole of holes.filter(hole => hole.top < bottom && hole.bottom > top).sort((a, b) => a.left - b.left)) {
      if (hole.left > left)
        free.push({ left, top, right: hole.left, bottom })
      // The maximum keeps a hole that ends inside an earlier one from moving the edge back.
      left = Math.max(left, hole.right)
    }
    return left < width ? [...free, { left, top, right: width, bottom }] : free
  })
}
