/*
 * Saves the splits of a conversation as a preset, gives it a system prompt and begins a new
 * conversation with it while a slow reply is still running in the first. The provider's requests
 * show that the prompt is really sent, and the return to the first conversation shows that its
 * reply was not cut off.
 */
import { expect, it } from 'vitest'
import { openWorkspace } from './storedWorkspace.ts'

it('keeps the splits of a conversation under a name, and begins others with them while a reply goes on', async () => {
  const { page, pageErrors, provider } = await openWorkspace(({ addProvider, addConversation }, endpoint) => {
    addProvider(endpoint, ['m-ok', 'm-slow'])
    // Two empty chats make two splits, hence two message boxes.
    addConversation({ id: 'talk', title: 'Talk', model: 'm-slow', chats: { a: [], b: [] } })
  }, { path: '/c/t/talk' })
  const composers = page.getByPlaceholder('Write a message')
  const openMenu = async (name: string) => {
    await page.getByRole('button', { name: 'Conversation actions' }).click()
    await page.getByRole('menuitem', { name: 'Split Presets' }).click()
    await page.getByRole('menuitem', { name }).click()
  }

  // While the conversation loads, its menu has fewer rows.
  await composers.nth(1).waitFor()
  await openMenu('Save Splits As Preset...')
  await page.getByRole('textbox', { name: 'Preset Name' }).fill('Pair')
  await page.keyboard.press('Enter')
  await page.getByText('Split Preset added', { exact: true }).waitFor()

  const hub = page.getByRole('dialog', { name: 'Split Presets' })
  await openMenu('Manage Split Presets...')
  // A press beside the hub does not close it.
  await hub.getByRole('button', { name: 'Restore size' }).click()
  await page.waitForTimeout(600)
  // A point near the left edge, outside the hub at its restored size.
  await page.mouse.click(30, 400)
  // Gives a hub that wrongly closes the time to vanish; otherwise the next step might still reach
  // it.
  await page.waitForTimeout(300)
  await hub.getByRole('textbox', { name: 'System prompt' }).fill('Be brief.')
  await hub.getByRole('button', { name: 'Save', exact: true }).click()
  await page.getByText('Split preset updated', { exact: true }).waitFor()
  await hub.getByRole('button', { name: 'Close' }).click()

  await composers.first().fill('Tell me slowly')
  await page.keyboard.press('Enter')
  // The Stop button proves that the reply is under way before the conversation is left.
  await page.getByRole('button', { name: 'Stop', exact: true }).waitFor()
  await openMenu('Pair')
  await page.getByText('Be brief.').first().waitFor()
  // The preset 'Pair' must bring both splits along.
  await expect.poll(() => composers.count()).toBe(2)
  await composers.first().fill('And now?')
  await page.keyboard.press('Enter')
  // Both texts must be in the same request: the prompt of the preset and the new message.
  await expect.poll(() => provider.requests.filter(({ body }) => JSON.stringify(body).includes('Be brief.') && JSON.stringify(body).includes('And now?')).length).toBeGreaterThan(0)
  // The first conversation has received its reply in the meantime.
  await page.getByText('Talk', { exact: true }).first().click()
  // These words end the slow reply.
  await page.getByText('so that there is time to stop.').waitFor()
  expect(pageErrors).toEqual([])
})
