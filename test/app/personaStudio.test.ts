/*
 * Takes one persona through its whole life in a real browser page: written, left unsaved,
 * versioned and put into a crew. The order of the start matters: the stored workspace needs the
 * provider's address, and the program opens the home that was filled before. The persona's
 * address, taken after the first save, later leads back to its first version.
 */
import { expect, it, onTestFinished } from 'vitest'
import { startOpenAICompatible } from '#test/world/openaiCompatible.ts'
import { makeHome, startProgram } from './startProgram.ts'
import { fillWorkspace } from './storedWorkspace.ts'

it('writes a persona with its model, tools and versions, keeps what was not saved while one is elsewhere, and puts it into a crew', async () => {
  const provider = await startOpenAICompatible()
  // Vitest runs these hooks in reverse order, so the program quits before its home is removed and
  // the provider stops.
  onTestFinished(() => provider.stop())
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  await fillWorkspace(home, ({ addProvider, addToolset }) => {
    addProvider(`${provider.address}/v1`, ['m-ok'])
    addToolset('Desk', {})
  })
  const { page, quit, pageErrors } = await startProgram({ home })
  onTestFinished(quit)
  const { origin } = new URL(page.url())
  const tree = page.getByRole('tree', { name: 'Assistant personas' })
  const prompt = page.getByRole('textbox', { name: 'System Prompt' })
  // Without "exact", the name would also match "More ways to save". The locator is looked up anew
  // at each use, so it serves the crew page, too.
  const save = page.getByRole('button', { name: 'Save', exact: true })

  await page.goto(`${origin}/persona-studio/new`)
  await page.getByRole('textbox', { name: 'Name' }).fill('Careful editor')
  await prompt.fill('Cut what repeats.')
  await page.getByRole('button', { name: 'Add Example' }).click()
  // Goes to whatever has the focus, so adding an example must move the focus into its user field.
  await page.keyboard.type('We are thrilled')
  await page.getByRole('button', { name: 'Tools', exact: true }).click()
  await page.getByRole('option', { name: 'Desk' }).click()
  await page.keyboard.press('Escape')
  await save.click()
  await tree.getByRole('treeitem', { name: 'Careful editor' }).waitFor()
  // Does not match while the page is still at ".../new", so the address read next is that of the
  // saved persona.
  await page.waitForURL(/persona-studio\/(?!new)/)
  const address = page.url()

  // What waits is there again after another page, and after a new start of the page.
  await prompt.fill('Cut what praises.')
  await page.getByRole('switch', { name: 'Isolate responses' }).click()
  await page.getByRole('button', { name: 'Discover', exact: true }).click()
  await tree.getByRole('treeitem', { name: 'Careful editor' }).click()
  expect(await prompt.inputValue()).toBe('Cut what praises.')
  // The reload drops what the page holds in memory; the pause leaves time for the changes to be
  // stored.
  await page.waitForTimeout(500)
  await page.reload()
  await expect.poll(() => prompt.inputValue()).toBe('Cut what praises.')
  expect(await page.getByRole('switch', { name: 'Isolate responses' }).isChecked()).toBe(true)
  await page.getByRole('button', { name: 'Tools Desk' }).waitFor()

  // A new version leaves the first one as it was, which chats go on using.
  await page.getByRole('button', { name: 'More ways to save' }).click()
  await page.getByRole('menuitem', { name: 'Save as Version' }).click()
  await page.getByRole('textbox', { name: 'Changelog' }).fill('Stricter')
  await page.keyboard.press('Enter')
  await page.getByText('Saved as version 2').first().waitFor()
  await page.goto(address)
  await expect.poll(() => prompt.inputValue()).toBe('Cut what repeats.')
  // A disabled button shows that the stricter text went into version 2 and no longer waits here as
  // unsaved.
  expect(await save.isDisabled()).toBe(true)
  expect(await page.getByRole('textbox', { name: 'Example 1: user' }).inputValue()).toBe('We are thrilled')

  await page.getByRole('button', { name: 'Crew', exact: true }).click()
  await page.getByRole('button', { name: 'New Crew', exact: true }).click()
  await page.getByRole('textbox', { name: 'Name' }).fill('Desk')
  await page.getByRole('button', { name: 'Add Persona' }).click()
  await page.getByRole('option', { name: 'Careful editor' }).click()
  await save.click()
  await page.getByRole('tree', { name: 'Crews' }).getByRole('treeitem', { name: 'Desk' }).waitFor()
  await page.waitForURL(/crews\/(?!new)/)
  await page.getByRole('listitem').filter({ hasText: 'Careful editor' }).waitFor()
  expect(pageErrors).toEqual([])
})
