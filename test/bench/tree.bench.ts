/*
 * Measures the longest frame of five actions on a large tree in the gallery. Playwright sends the
 * source of measure to the page, which is why its helpers are nested inside it and it uses nothing
 * from the module. The default export opens the gallery, runs measure once and turns its record of
 * times into rows.
 */
import type { BenchRow } from './benchRow.ts'
import { openGallery } from '../galleryServer.ts'

const LIMIT = 50

/** The longest frame of each action on a tree of 10,000 nodes. */
async function measure(): Promise<Record<string, number>> {
  const find = <E extends HTMLElement>(selector: string): E => document.querySelector<E>(selector)!
  const nextFrame = (): Promise<number> => new Promise(requestAnimationFrame)
  const goTo = (page: string): void => [...document.querySelectorAll<HTMLElement>('nav button')].find(button => button.textContent?.includes(page))?.click()

  function filter(text: string): void {
    // The test attribute may sit on the input itself or on an element around it; the selector
    // accepts both.
    const field = find<HTMLInputElement>('input[data-test=tree-filter], [data-test=tree-filter] input')
    field.value = text
    // Setting a value from code fires no event, so the input event is sent by hand to let the page
    // notice the new text.
    field.dispatchEvent(new Event('input', { bubbles: true }))
  }

  async function scroll(step: number): Promise<void> {
    for (let frame = 0; frame < 60; frame++) {
      find('[role=tree]').scrollTop += step
      await nextFrame()
    }
  }

  async function longestFrame(act: () => unknown): Promise<number> {
    let longest = 0
    let last = await nextFrame()
    const end = new AbortController()
    // Watches frames alongside the action: with timestamps 100, 116 and 180 the longest gap is 64
    // ms.
    const frames = (async () => {
      while (!end.signal.aborted) {
        const now = await nextFrame()
        longest = Math.max(longest, now - last)
        last = now
      }
    })()
    await act()
    // Fifteen more frames catch the work that an action leaves for after its return, such as a
    // delayed redraw.
    for (let frame = 0; frame < 15; frame++)
      await nextFrame()
    end.abort()
    await frames
    return longest
  }

  // The first page of any kind pays for compiling the controls that all pages share.
  for (const page of ['Settings', 'Menus', 'Tree', 'Buttons'])
    await longestFrame(() => goTo(page))
  // The properties are evaluated in order, and each action builds on the last: the tree must be
  // open and expanded before it is scrolled and filtered.
  return {
    'open': await longestFrame(() => goTo('Tree')),
    'expand all': await longestFrame(() => find('[data-test=tree-toggle]').click()),
    'scroll': await longestFrame(() => scroll(100)),
    'drag the scroll bar': await longestFrame(() => scroll(6000)),
    'filter': await longestFrame(() => filter('prompt 4')),
  }
}

export default async function (): Promise<BenchRow[]> {
  const gallery = await openGallery()
  try {
    const page = await gallery.openPage('buttons')
    const longest = await page.evaluate(measure)
    return Object.entries(longest).map(([action, value]) => ({ name: `tree of 10,000 nodes: ${action}, longest frame`, value: Math.round(value), unit: 'ms', limit: LIMIT }))
  }
  finally {
    await gallery.close()
  }
}
