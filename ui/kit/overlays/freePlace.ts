import type { Box } from './popupPlacement.ts'

const CONTROLS = 'button, a[href], input, textarea, select, summary, [contenteditable], [role="button"], [role="combobox"], [role="option"], [role="treeitem"]'

const overlaps = (a: Box, b: Box): boolean => a.left < b.right && a.right > b.left && a.top < b.bottom && a.bottom > b.top

/** The first place that covers none of the areas and, if possible, nothing in `spared`; the very first when every place covers an area. */
export function firstFreePlace(places: Box[], areas: Box[], spared: Box[] = []): Box | undefined {
  const free = places.filter(place => !areas.some(area => overlaps(area, place)))
  return free.find(place => !spared.some(area => overlaps(area, place))) ?? free[0] ?? places[0]
}

/** Everything on the page that can be pressed or written in, except inside the element that looks for a place. */
export function findControls(seeker: string): Box[] {
  return [...document.querySelectorAll(CONTROLS)]
    .filter(element => !element.closest(seeker))
    .map(element => element.getBoundingClientRect())
    .filter(({ width, height }) => width > 0 && height > 0)
}
