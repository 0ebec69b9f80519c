// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from 'vitest'
import { flyToDownloadTarget } from './flyToDownloadTarget.ts'

/**
 * Ends the latest flight only, since each call of `animate` overwrites it.
 */
let endFlight: () => void

beforeEach(() => {
  document.body.innerHTML = '<button id="start"><b id="inner">Get</b></button><div data-download-target="models"></div>'
  // The promise stays open until the test settles it, so a ghost can be examined while it flies.
  HTMLElement.prototype.animate = () => ({ finished: new Promise<void>(resolve => (endFlight = resolve)) }) as unknown as Animation
})

function fly({ width = 80, prefersStillness = false, targetType = 'models' } = {}) {
  const sourceEl = document.querySelector<HTMLElement>('#start')!
  // The box is set by hand because its width decides whether a ghost is made at all.
  sourceEl.getBoundingClientRect = () => new DOMRect(0, 0, width, 20)
  vi.stubGlobal('matchMedia', () => ({ matches: prefersStillness }))
  return flyToDownloadTarget({ sourceEl, targetType })
}
const ghosts = () => document.querySelectorAll('.vorn-download-ghost')

it('flies a copy without ids that leaves nothing behind', async () => {
  await fly()
  await fly()
  expect(document.querySelectorAll('style')).toHaveLength(1)
  expect([...ghosts()].map(ghost => ghost.outerHTML.includes(' id='))).toEqual([false, false])
  // The first flight can no longer be ended from here, so its ghost is taken away by hand.
  ghosts()[0]!.remove()
  endFlight()
  await vi.waitFor(() => expect(ghosts()).toHaveLength(0))
})

// The last case waits out the whole search of 600 ms, because its target never appears.
it.each([
  ['for who wants no motion', { prefersStillness: true }],
  ['from a hidden place', { width: 0 }],
  ['to a place that is not there', { targetType: 'engines' }],
])('sends nothing %s', async (_, options) => {
  await fly(options)
  expect(ghosts()).toHaveLength(0)
})
