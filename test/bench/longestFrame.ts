import type { Page } from 'playwright-core'

/** The longest time between two frames from the start of an action until the page rests again. */
export async function longestFrame(page: Page, act: () => Promise<unknown>): Promise<number> {
  const recorder = await page.evaluateHandle(() => {
    const state = { longest: 0, last: performance.now(), isOver: false }
    requestAnimationFrame(function frame(now) {
      state.longest = Math.max(state.longest, now - state.last)
      state.last = now
      if (!state.isOver)
        requestAnimationFrame(frame)
    })
    return state
  })
  await act()
  await page.waitForTimeout(400)
  return recorder.evaluate((state) => {
    state.isOver = true
    return state.longest
  })
}
