import { expect, it, onTestFinished } from 'vitest'
import { makeHome, startProgram } from './startProgram.ts'

it('an add-on that is dragged out of the hidden well stays where it was put', async () => {
  const home = await makeHome()
  onTestFinished(home.remove)
  const { page, quit } = await startProgram({ home: home.home })
  onTestFinished(quit)
  const form = page.locator('form', { has: page.getByPlaceholder('Write a message') })
  const order = ['Model Parameters', 'Sticky Prompt', 'Hide extra add-ons', 'System Prompt']
  const shown = async () => (await form.getByRole('button').evaluateAll(buttons => buttons.map(button => button.getAttribute('aria-label')!))).filter(name => order.includes(name))

  await form.getByRole('button', { name: 'Show extra add-ons' }).click()
  const from = (await form.getByRole('button', { name: 'Sticky Prompt' }).boundingBox())!
  const to = (await form.getByRole('button', { name: 'Model Parameters' }).boundingBox())!
  await page.mouse.move(from.x + 10, from.y + 10)
  await page.mouse.down()
  await page.mouse.move(from.x - 10, from.y + 10, { steps: 5 })
  // The others make room with a short motion, in which nothing is put anywhere: hold it there until it lies in its place.
  await expect.poll(async () => {
    await page.mouse.move(to.x + 15, to.y + 10)
    await page.mouse.move(to.x + 12, to.y + 10)
    return shown()
  }).toEqual(order)
  await page.mouse.up()
  await form.locator('.opacity-40').waitFor({ state: 'detached' })
  expect(await shown()).toEqual(order)
  await page.reload()
  await expect.poll(shown).toEqual(order)
})
