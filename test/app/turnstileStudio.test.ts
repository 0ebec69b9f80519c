import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { openWorkspace } from './storedWorkspace.ts'

it('keeps turnstiles in folders, shares them and runs them in a chat', async () => {
  const { page, pageErrors, home, open } = await openWorkspace(({ addProvider }, endpoint) => addProvider(endpoint, ['m-ok']))
  const { origin } = new URL(page.url())
  const item = (name: string) => page.getByRole('treeitem', { name })
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  const choose = async (row: string, entry: string) => {
    await item(row).click({ button: 'right' })
    await page.getByRole('menuitem', { name: entry, exact: true }).click()
  }

  // The address of a turnstile that does not exist leads to a new one.
  await open('/turnstiles/gone')
  await page.waitForURL(`${origin}/turnstiles/new`)
  const name = page.getByRole('textbox', { name: 'Name', exact: true })
  await name.fill('Review')
  // What is typed behind "Add Entry" is the new step's prompt.
  await press('Add Entry')
  await page.getByRole('menuitem', { name: 'New Entry' }).click()
  await page.keyboard.type('Then shorten it')
  await page.getByRole('list', { name: 'Entries' }).getByRole('button', { name: 'Then shorten it' }).waitFor()
  // Saving leads to the prompt that is still empty.
  await page.keyboard.press('Control+s')
  await page.getByText('Invalid Entries').first().waitFor()
  await page.keyboard.type('Review this')
  await page.keyboard.press('Control+s')
  await item('Review').waitFor()
  expect(new URL(page.url()).pathname).toMatch(/^\/turnstiles\/(?!new)/)

  // Tab leads from a step to the step's buttons.
  await page.getByRole('list', { name: 'Entries' }).getByRole('button', { name: 'Review this' }).focus()
  await page.keyboard.press('Tab')
  expect(await page.evaluate(() => document.activeElement?.ariaLabel)).toBe('Move down')

  // An emptied number of iterations goes back to its first value.
  await press('Add Entry')
  await page.getByRole('menuitem', { name: 'Add Loop' }).click()
  // Typing must not overwrite the loop's ID, which the end of the loop has, too.
  await page.keyboard.type('Draft')
  await page.getByRole('spinbutton', { name: 'Max Iterations' }).fill('')
  await page.keyboard.press('Tab')
  await page.getByText('loop-1 (3×)').waitFor()

  // Renaming a folder keeps the page and its unsaved text.
  await name.fill('Review twice')
  await choose('Misc', 'Edit Folder')
  await page.getByRole('dialog').getByRole('textbox').fill('Work')
  await page.keyboard.press('Enter')
  await item('Work').waitFor()
  expect(await name.inputValue()).toBe('Review twice')
  await press('Discover')
  await page.getByRole('dialog', { name: 'Unsaved Changes' }).getByRole('button', { name: 'Cancel' }).click()
  await press('Save')
  await item('Review twice').waitFor()

  // An exported archive can be imported, a damaged one is refused.
  const download = page.waitForEvent('download')
  await choose('Review twice', 'Export')
  const archive = join(home, 'shared.zip')
  await (await download).saveAs(archive)
  await writeFile(join(home, 'damaged.zip'), (await readFile(archive)).subarray(0, 200))
  await choose('Work', 'Import File')
  const files = page.getByRole('dialog').locator('input[type=file]')
  await files.setInputFiles(join(home, 'damaged.zip'))
  await press('Start Importing')
  await page.getByText('Failed to import turnstiles').first().waitFor()
  await files.setInputFiles(archive)
  await press('Start Importing')
  await item('Review twice-').waitFor()

  await press('Discover')
  await page.getByRole('listitem').filter({ hasText: 'Three Views, One Answer' }).getByRole('button', { name: 'Install' }).click()
  await page.getByRole('listitem').filter({ hasText: 'Three Views, One Answer' }).getByRole('button', { name: 'Use in chat' }).click()
  await page.getByRole('group', { name: 'Turnstile' }).getByText('0/3').waitFor()
  expect(pageErrors.filter(error => !error.includes('End of central directory not found'))).toEqual([])
})
