/*
 * Follows the model matchmaker from the command palette through new weights, a saved preset, a
 * reload, and the preset's deletion, mostly by keyboard. The ranking is read from the table's row
 * headers, and rankings noted earlier serve as the measure for later ones. In the end it leaves
 * the page and checks that title and canonical link are restored.
 */
import { expect, it, onTestFinished } from 'vitest'
import { answerByEnter } from './answerByEnter.ts'
import { makeHome, startProgram } from './startProgram.ts'

it('ranks models by the weights that one sets, and keeps these under a name', async () => {
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  const { page, pageErrors, quit } = await startProgram({ home, env: { ZIDEZAREZI_ADDRESS_WEBSITE: 'https://maker.test/' } })
  onTestFinished(quit)
  await page.waitForURL(/\/c\/t\/new/)
  const title = 'New Conversation - Vorn Studio'
  await expect.poll(() => page.title()).toBe(title)

  await page.keyboard.press('Control+k')
  await page.getByRole('combobox', { name: 'Command Palette' }).waitFor()
  await page.keyboard.type('model matchmaker')
  await page.keyboard.press('Enter')
  await page.waitForURL(/\/model-matchmaker/)
  const names = () => page.getByRole('rowheader').allTextContents()
  // Waits until the table is filled; the ranking noted next is the baseline for the rest of the
  // test.
  await expect.poll(async () => (await names()).length).toBeGreaterThan(30)
  const general = await names()
  // A computed stroke of none would mean a dial whose arc is not drawn.
  const colors = await page.getByRole('meter').evaluateAll(dials => dials.map(dial => getComputedStyle(dial.lastElementChild!).stroke))
  expect(colors).not.toContain('none')

  // Nothing but costs: what is cheap comes first, however little it can do.
  const weight = (name: string) => page.getByRole('slider', { name })
  await page.getByRole('button', { name: 'Local', exact: true }).press('Space')
  // End moves a slider to its highest value, Home to its lowest.
  await weight('Input Tokens Savings').press('End')
  await weight('GOAT').press('Home')
  // The new order must have arrived before it is noted, or byCost would be a copy of the general
  // ranking.
  await expect.poll(async () => (await names())[0]).not.toBe(general[0])
  const byCost = await names()

  const more = page.getByRole('button', { name: 'More actions' })
  await more.click()
  await page.getByRole('menuitem', { name: 'Save As Preset...' }).click()
  await page.getByRole('textbox', { name: 'Name' }).fill('Cheap')
  await page.keyboard.press('Enter')
  await page.getByText('Strengths preset saved.', { exact: true }).waitFor()

  await page.reload()
  // The reload drops the weights that were set by hand. When the cheap model leads again below,
  // that is the work of the stored preset.
  await expect.poll(names).toEqual(general)
  await more.click()
  await page.getByRole('menuitem', { name: 'Presets' }).click()
  await page.getByRole('menuitem', { name: 'Cheap' }).click()
  await expect.poll(async () => (await names())[0]).toBe(byCost[0])

  // The question before a deletion closes the menu, and gives the focus back to the menu's button.
  const hasFocus = () => more.evaluate(button => button === document.activeElement)
  const openPresets = async () => {
    // While the previous menu is still open, Enter would only close it.
    await expect.poll(() => page.getByRole('menu').count()).toBe(0)
    await more.press('Enter')
    // Arrow keys work only once the focus is on an item, which happens a moment after the menu
    // opens.
    await expect.poll(() => page.evaluate(() => document.activeElement!.role)).toBe('menuitem')
    // End goes to the last item, so Presets has to stay last in this menu; ArrowRight opens its
    // submenu.
    await page.keyboard.press('End')
    await page.keyboard.press('ArrowRight')
    await page.getByRole('menuitem', { name: 'Cheap' }).waitFor()
  }
  await more.focus()
  await openPresets()
  await page.keyboard.press('Escape')
  await expect.poll(hasFocus).toBe(true)
  await openPresets()
  // Goes to the item that has the focus in the submenu, which is the preset.
  await page.keyboard.press('Delete')
  await page.getByRole('dialog', { name: 'Delete Preset' }).waitFor()
  // The menu must be gone while the question is still open, not just after the answer.
  await expect.poll(() => page.getByRole('menu').count()).toBe(0)
  await answerByEnter(page)
  await page.getByText('Strengths preset deleted.', { exact: true }).waitFor()
  await expect.poll(hasFocus).toBe(true)

  const canonical = page.locator('link[rel=canonical]')
  expect(await canonical.getAttribute('href')).toBe('https://maker.test/model-matchmaker')
  expect(await page.getByRole('link', { name: 'Test and compare' }).getAttribute('href')).toBe('https://maker.test?utm_source=matchmaker')
  await page.goBack()
  // The link belongs to the matchmaker page and has to disappear with it, and the title noted at
  // the start has to return.
  await expect.poll(() => canonical.count()).toBe(0)
  await expect.poll(() => page.title()).toBe(title)
  expect(pageErrors).toEqual([])
})
