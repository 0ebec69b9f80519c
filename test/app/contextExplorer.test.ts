/*
 * Uses the context explorer in two ways: one test checks that its values and its address follow
 * each other, the other plays the lessons to their end. A lesson is a row of functions that take
 * the page, and the loop of the second test calls them in turn, looking at the button for the next
 * step before and after each. Both tests get a home and a program of their own from openExplorer,
 * which also registers the clean-up.
 */
import type { Page } from 'playwright-core'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, it, onTestFinished } from 'vitest'
import { makeHome, startProgram } from './startProgram.ts'

/**
 * Returns a function that takes the page, so that a press can stand in the list of lessons as a
 * step and can also be done at once, as in button('4K')(page).
 */
const button = (name: string) => (page: Page) => page.getByRole('button', { name, exact: true }).click()
const simulate = button('Simulate 1 turn')
const reset = button('Reset')
/**
 * Stands for a step in which one only reads. The lesson test compares each step with this very
 * function, so another empty function in its place would fail there.
 */
async function look() {}

/**
 * The options are looked for in the whole page, as their list need not be inside the element with
 * the anchor. A part of the name is enough, such as '32B', but it has to fit one option alone, or
 * Playwright refuses the click.
 */
function pick(anchor: string, option: string) {
  return async (page: Page) => {
    await page.locator(`[data-cl-anchor=${anchor}]`).click()
    await page.getByRole('option', { name: option }).click()
  }
}

/**
 * Presses the keys one after the other on the slider inside the anchor, which needs no positions
 * in pixels and makes the way to a value repeatable.
 */
function slide(anchor: string, ...keys: string[]) {
  return async (page: Page) => {
    for (const key of keys)
      await page.locator(`[data-cl-anchor=${anchor}] [role=slider]`).press(key)
  }
}

/** What the user has to do in each step of a lesson. */
const LESSONS: [title: string, steps: ((page: Page) => Promise<void>)[]][] = [
  ['Start with your own machine', [look, pick('cl-engine-select', 'Ollama')]],
  ['Your first context window', [simulate, look, simulate]],
  ['Why it forgets your rules', [simulate, simulate, slide('cl-engine-param-num_ctx', 'PageUp'), reset, async (page) => {
    // This step wants two whole turns, so the second press has to wait for the first turn, which a
    // single simulate would not do.
    await simulate(page)
    // Waits for the end of the turn: until then, the button does nothing.
    await page.getByText('OUT 4 chips').waitFor()
    await page.waitForTimeout(1000)
    await simulate(page)
  }]],
  ['Will a 32B model fit in 24 GB?', [pick('cl-model-select', '32B'), pick('cl-precision-select', 'FP16'), pick('cl-precision-select', 'Q4'), slide('cl-engine-param-num_ctx', 'End'), slide('cl-engine-param-num_ctx', 'Home')]],
  ['When nothing holds it back', [button('Auto-play'), look, reset]],
  ['What lower precision buys you', [pick('cl-precision-select', 'INT8'), pick('cl-precision-select', 'Q4'), slide('cl-engine-param-num_ctx', 'PageUp', 'PageUp', 'PageUp', 'PageUp', 'PageUp')]],
  ['When vLLM says no', [simulate, button('Trim prompt'), look, reset, simulate]],
  ['Twelve people, one GPU', [slide('cl-concurrency-slider', 'PageUp', 'ArrowRight'), slide('cl-concurrency-slider', 'End'), slide('cl-engine-param-max_model_len', 'Home'), slide('cl-engine-param-gpu_memory_utilization', 'ArrowLeft')]],
]

async function openExplorer(query = '') {
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  const { page, pageErrors, quit } = await startProgram({ home })
  onTestFinished(quit)
  // Confetti takes long to draw without a graphics card.
  await page.emulateMedia({ reducedMotion: 'reduce' })
  // Lets the program arrive at its own first page, so that this navigation cannot cut across the
  // one to the explorer.
  await page.waitForURL(/\/c\/t\/new/)
  await page.goto(new URL(`/context-explorer${query}`, page.url()).href)
  return { page, pageErrors }
}

it('shows what a link holds and keeps the address up to date', async () => {
  const { page, pageErrors } = await openExplorer('?engine=vllm&model=7b&ctx=8192&users=16&mode=explorer')
  // With the link's 8192 tokens for 16 users the model does not fit. Halving the context to 4K is
  // enough, and the address must take over 4096 while it keeps the 16 users.
  await page.getByText('Won\'t Fit').waitFor()
  await button('4K')(page)
  await page.getByText('Comfortable').waitFor()
  await page.waitForURL(/ctx=4096.*users=16/)

  // The explorer updates its address with a delay, which must not stop the next page while its script loads.
  await page.route('**/assets/*.js', async (route) => {
    await wait(1000)
    await route.continue()
  })
  await button('32K')(page)
  await page.getByRole('combobox', { name: 'Page' }).click()
  await page.getByRole('option', { name: 'Model Matchmaker' }).click()
  await page.waitForURL(/model-matchmaker$/)
  // waitForURL is content with the first moment at which the address fits. The second look, 400 ms
  // later, would show a late update from the press on 32K that leads away from the new page.
  await page.waitForTimeout(400)
  expect(page.url()).toMatch(/model-matchmaker$/)
  await page.goBack()
  await page.getByText('Fit Status').waitFor()
  expect(await page.getByRole('slider', { name: 'Concurrent Requests' }).getAttribute('aria-valuenow')).toBe('16')

  // A scenario can be chosen again after a change to its values.
  for (const engine of ['Ollama', 'MLX']) {
    // In the second round the scenario is the one picked before, but the engine was changed to
    // Ollama since. Picking it again has to bring vllm back into the address.
    await pick('cl-scenario-strip', 'Support desk')(page)
    await page.waitForURL(/engine=vllm/)
    await pick('cl-engine-select', engine)(page)
    // Without this wait, the next round could find the old engine=vllm still in the address and go
    // on too early.
    await page.waitForURL(url => !url.search.includes('engine=vllm'))
  }
  expect(pageErrors).toEqual([])
})

it('teaches every lesson to its end', { timeout: 180_000 }, async () => {
  const { page, pageErrors } = await openExplorer()
  // Only the first lesson is opened by its title. The others come up through the button at the end
  // of the one before, so LESSONS has to keep the order of the program.
  await page.getByRole('button', { name: LESSONS[0]![0] }).click()

  for (const [index, [title, steps]] of LESSONS.entries()) {
    await page.getByRole('dialog', { name: title }).waitFor()
    await button('Let\'s go')(page)
    for (const [number, act] of steps.entries()) {
      await page.getByText(`Lesson Step ${number + 1} / ${steps.length}`).waitFor()
      const next = page.getByRole('button', { name: number === steps.length - 1 ? 'Finish' : 'Next', exact: true }).last()
      // Before the act, the button may be enabled only in a step for reading. In the others it has
      // to be disabled, which shows that the lesson waits for the user.
      expect(await next.isEnabled(), `${title}, step ${number + 1}`).toBe(act === look)
      await act(page)
      // An act can start something that takes a while, such as a simulated turn, so the button
      // gets up to 15 seconds.
      await expect.poll(() => next.isEnabled(), { timeout: 15_000, message: `${title}, step ${number + 1}` }).toBe(true)
      await next.click()
    }
    await page.getByText('Lesson Complete').waitFor()
    // With 8 lessons, the indexes 0 to 6 lead on to the next lesson, and index 7 ends at the
    // choice of lessons.
    await button(index < LESSONS.length - 1 ? 'Next lesson' : 'Pick another lesson')(page)
  }
  expect(pageErrors).toEqual([])
})
