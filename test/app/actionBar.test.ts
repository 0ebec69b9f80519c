import { expect, it, onTestFinished } from 'vitest'
import { makeHome, startProgram } from './startProgram.ts'
import { fillWorkspace } from './storedWorkspace.ts'

it('an add-on that is dragged out of the hidden well stays where it was put', async () => {
  const home = await makeHome()
  onTestFinished(home.remove)
  const { page, quit } = await startProgram({ home: home.home })
  onTestFinished(quit)
  const form = page.locator('form', { has: page.getByPlaceholder('Write a message') })
  const order = ['Model Parameters', 'Sticky Prompt', 'Hide extra add-ons', 'System Prompt']
  const shown = async () => (await form.getByRole('button').evaluateAll(buttons => buttons.map(button => button.getAttribute('aria-label')!))).filter(name => order.includes(name))

  await form.getByRole('button', { name: 'Show extra add-ons' }).click()
  // The model button moves the other add-ons until its text shows.
  await form.getByText('Select Model').waitFor()
  const from = (await form.getByRole('button', { name: 'Sticky Prompt' }).boundingBox())!
  const to = (await form.getByRole('button', { name: 'Model Parameters' }).boundingBox())!
  await page.mouse.move(from.x + 10, from.y + 10)
  await page.mouse.down()
  await page.mouse.move(from.x - 10, from.y + 10, { steps: 5 })
  // While the other add-ons move aside, dragging changes nothing: drag on until the order is right.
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

it('offers the models where a picture needs another one, also in zen mode, which shows no add-ons', async () => {
  const home = await makeHome()
  onTestFinished(home.remove)
  await fillWorkspace(home.home, ({ addProvider }) => addProvider('http://127.0.0.1:9/v1', ['m-ok']))
  const { page, quit } = await startProgram({ home: home.home })
  onTestFinished(quit)
  const box = page.getByPlaceholder('Write a message')
  await box.waitFor()
  await page.keyboard.press('Control+Shift+d')
  await page.getByRole('button', { name: 'Exit Zen' }).waitFor()
  const dataTransfer = await page.evaluateHandle(() => {
    const data = new DataTransfer()
    data.items.add(new File([Uint8Array.fromBase64('iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAQAAAC1HAwCAAAAC0lEQVR42mP8/x8AAwMCAO+ip1sAAAAASUVORK5CYII=')], 'point.png', { type: 'image/png' }))
    return data
  })
  await box.dispatchEvent('drop', { dataTransfer })
  await page.getByRole('button', { name: 'may not be able to see pictures' }).click()
  await page.getByRole('option', { name: 'm-ok' }).waitFor()
})
