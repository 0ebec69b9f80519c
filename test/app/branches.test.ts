/*
 * Compares the branches of a reply in the Branch Explorer and switches between them. The stored
 * conversation starts with two replies to one question. Sending the question again adds a third
 * that grows while it is compared, and finally the question itself is edited and gets a branch.
 * The counters such as 1/2 and 2/3 tell at each step which branch is open and how many there are.
 */
import { expect, it } from 'vitest'
import { openWorkspace } from './storedWorkspace.ts'

it('compares the branches of a reply, also one that still grows, and switches to one of them', async () => {
  const { page } = await openWorkspace(({ addProvider, addConversation }, endpoint) => {
    addProvider(endpoint, ['m-slow'])
    // Both replies name the question as their parent, which makes them branches of one place.
    addConversation({ id: 'talk', title: 'Talk', model: 'm-slow', chats: { a: [
      { id: 'question', text: 'How many?' },
      { id: 'first', parent: 'question', text: 'A bucket of **300** tokens' },
      { id: 'second', parent: 'question', text: 'A bucket of **400** tokens' },
    ] } })
  }, { path: '/c/t/talk' })

  const explorer = page.getByRole('dialog', { name: 'Branch Explorer' })
  async function openExplorer(place: string): Promise<void> {
    await page.getByRole('button', { name: place }).press('Enter')
    await page.getByRole('menuitem', { name: 'Branch Explorer...' }).press('Enter')
    await explorer.waitFor()
  }
  await openExplorer('1/2')
  // Branch 1 is open, so its 300 counts as added and the 400 of the other branch as removed.
  await expect.poll(() => explorer.locator('del, ins').allTextContents()).toEqual([' **400**', ' **300**'])
  await explorer.getByText('+1 word', { exact: true }).waitFor()
  await explorer.getByRole('button', { name: 'Side by Side' }).press('Enter')
  await explorer.getByRole('button', { name: 'Branch 2' }).press('Enter')
  await explorer.waitFor({ state: 'detached' })
  await page.locator('#message-second').getByText('2/2').waitFor()

  await page.locator('#message-question').hover()
  await page.getByRole('button', { name: 'Resend' }).click()
  await page.getByRole('article').getByText('One word').waitFor()
  // Resending has opened the third reply. This key goes one branch back, hence 2/3 in the next
  // step.
  await page.locator('body').press('[')
  await openExplorer('2/3')
  await explorer.getByRole('button', { name: 'Branches', exact: true }).click()
  await explorer.getByRole('listitem').filter({ hasText: 'One word' }).getByRole('button', { name: 'Compare branches' }).click()
  // The growing reply is on the removed side of the comparison. Its text is read once and must
  // then differ, which shows that the open comparison keeps up with the reply.
  const growing = explorer.locator('del').last()
  const before = await growing.textContent()
  await expect.poll(() => growing.textContent()).not.toBe(before)
  await explorer.getByRole('button', { name: 'Branches', exact: true }).click()
  await explorer.getByRole('button', { name: /^Branch 1/ }).click()
  await page.locator('#message-first').getByText('1/3').waitFor()

  // While an edited prompt is being answered, the user can go back to the old prompt.
  const stop = page.getByRole('button', { name: 'Stop', exact: true })
  await stop.click()
  await stop.waitFor({ state: 'hidden' })
  // Types a backslash and an e, which opens a list of commands. Enter must wait until an option is
  // selected, so that it picks the command.
  await page.getByPlaceholder('Write a message').fill('\\e')
  await page.getByRole('option', { selected: true }).waitFor()
  await page.keyboard.press('Enter')
  const editor = page.locator('[id^=message-] textarea')
  await editor.fill('How few?')
  await editor.press('Control+Enter')
  await page.getByRole('article').getByText('One word').waitFor()
  // The prompt stands above its reply, so the first of these buttons is the one that switches the
  // prompt.
  await page.getByRole('button', { name: 'Previous branch' }).first().click()
  await page.locator('#message-question').getByText('How many?').waitFor()
})
