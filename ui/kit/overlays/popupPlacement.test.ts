/*
 * Runs `placePopup` in a window of 1000 by 600 with the default margin of 8, and checks which side
 * is taken, how the insets and the shift align the pop-up there, and where its arrow points. Most
 * targets measure 40 by 20, so that their middle is easy to follow through the numbers.
 */
import type { PopupAlignment, PopupSide } from './popupPlacement.ts'
import { describe, expect, it } from 'vitest'
import { placePopup } from './popupPlacement.ts'

const viewport = { width: 1000, height: 600 }
const box = (left: number, top: number, width = 40, height = 20) => ({ left, top, right: left + width, bottom: top + height })
function place(target: ReturnType<typeof box>, popup: [number, number], position: PopupSide = 'top', alignment: PopupAlignment = 'center') {
  return placePopup({ target, popup: { width: popup[0], height: popup[1] }, viewport, position, alignment })
}

describe('the place of a pop-up', () => {
  // With the target's top at 50, only 42 remain above it for a height of 100, so the pop-up flips.
  // A target from 100 to 550 leaves 92 above and 42 below, which sends it to the sides.
  it.each<[string, PopupSide, ReturnType<typeof box>, PopupSide]>([
    ['stays on the preferred side', 'top', box(500, 300), 'top'],
    ['flips when there is no room', 'top', box(500, 50), 'bottom'],
    ['tries right before left', 'bottom', box(300, 100, 40, 450), 'right'],
    ['tries left last', 'bottom', box(900, 100, 40, 450), 'left'],
    ['tries top and bottom after the sides', 'left', box(50, 300, 900), 'top'],
  ])('%s', (_, position, target, side) => {
    expect(place(target, [200, 100], position)).toMatchObject({ side })
  })

  it('keeps to the preferred side when there is room nowhere, inside the window', () => {
    const everywhere = box(0, 0, 1000, 600)
    // All four sides fail, so the fifth attempt forces the edge: the pop-up lies from 0 to 100,
    // and its lower edge is 500 from the window's.
    expect(place(everywhere, [200, 100], 'top')).toMatchObject({ side: 'top', inset: { bottom: 500 } })
    expect(place(everywhere, [200, 100], 'bottom')).toMatchObject({ side: 'bottom', inset: { top: 500 } })
  })

  it('aligns edges, and leaves the arrow at the middle of the target', () => {
    expect(place(box(500, 300), [200, 100], 'bottom', 'left')).toMatchObject({ inset: { top: 328, left: 500 }, translate: '0', arrow: 20 })
    // The target ends at 540, hence 460 from the right. The pop-up then begins at 340, and the
    // target's middle at 520 is 180 further on.
    expect(place(box(500, 300), [200, 100], 'bottom', 'right')).toMatchObject({ inset: { top: 328, right: 460 }, arrow: 180 })
    expect(place(box(500, 300), [200, 100], 'right', 'center')).toMatchObject({ inset: { left: 548, top: 310 }, translate: '0 -50%', arrow: 50 })
  })

  it('moves a centred pop-up into the window', () => {
    // The target's middle is at 20, but half the pop-up needs 100.
    expect(place(box(0, 300), [200, 100])).toMatchObject({ inset: { left: 100 }, arrow: 20 })
  })

  it('centres on another side when the target is far wider', () => {
    // A width of 800 exceeds twice 200 less the margin, so the left alignment is dropped once the
    // first side fails.
    const wide = (top: number) => place(box(100, top, 800), [200, 100], 'bottom', 'left')
    expect(wide(300)).toMatchObject({ side: 'bottom', translate: '0' })
    expect(wide(550)).toMatchObject({ side: 'top', translate: '-50% 0' })
  })

  it('centres where the alignment belongs to the other axis', () => {
    expect(place(box(500, 300), [200, 100], 'bottom', 'top').translate).toBe('-50% 0')
  })
})
