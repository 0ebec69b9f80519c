/*
 * Pins and renames a model in the model list by key presses alone, with the focus left by one step
 * as the start of the next.
 */
import { expect, it } from 'vitest'
import { openWorkspace } from './storedWorkspace.ts'

it('a model is pinned and renamed by keyboard alone', async () => {
  const { page } = await openWorkspace(({ addProvider }) => addProvider('http://127.0.0.1:9/v1', ['first', 'second', 'third']))
  const press = async (...keys: string[]) => {
    for (const key of keys)
      await page.keyboard.press(key)
  }
  const focused = () => page.evaluate(() => document.activeElement?.getAttribute('aria-label'))

  await page.getByRole('button', { name: 'first' }).press('Enter')
  await page.getByRole('option').first().waitFor()
  // Past the button for the display, to those of the highlighted model.
  await press('ArrowDown', 'Tab', 'Tab', 'Tab', 'Enter')
  await page.getByText('Pinned Models').waitFor()
  // The pressed button keeps the focus and now offers the opposite. The next step relies on this,
  // as Shift+Tab counts from here.
  expect(await focused()).toBe('Unpin Model')

  await press('Shift+Tab', 'Enter')
  const dialog = page.getByRole('dialog', { name: 'Update Model' })
  await expect.poll(() => dialog.getByLabel('Label').inputValue()).toBe('second')
  await dialog.getByLabel('Label').fill('Renamed')
  await press('Enter')
  await dialog.waitFor({ state: 'detached' })
  // Four options for three models: the pinned one is listed first and again in its usual place,
  // renamed in both.
  await expect.poll(() => page.getByRole('option').locator('[title]').allTextContents()).toEqual(['Renamed', 'first', 'Renamed', 'third'])
})
