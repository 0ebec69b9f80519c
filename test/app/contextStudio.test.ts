/*
 * Takes a document through its whole stay in the library: it is uploaded beside a second one,
 * attached to a chat with an unsent draft, sent, looked up with its use, and deleted. The requests
 * kept by the test provider show which of the two files reached the model. The draft is typed
 * before the first visit to the studio, because it has to outlast that visit as well as the choice
 * of the file.
 */
import { expect, it, onTestFinished } from 'vitest'
import { startOpenAICompatible } from '#test/world/openaiCompatible.ts'
import { makeHome, startProgram } from './startProgram.ts'
import { fillWorkspace } from './storedWorkspace.ts'

it('gives a chat that waits what is picked from the library, tells who uses it, and takes it away everywhere', async () => {
  const provider = await startOpenAICompatible()
  onTestFinished(() => provider.stop())
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  await fillWorkspace(home, ({ addProvider, addConversation }) => {
    addProvider(`${provider.address}/v1`, ['m-ok'])
    addConversation({ id: 'talk', title: 'Talk', model: 'm-ok', chats: { a: [{ id: 'a1', text: 'Hi' }] } })
  })
  const { page, quit, pageErrors } = await startProgram({ home })
  onTestFinished(quit)
  await page.goto(`${new URL(page.url()).origin}/c/t/talk`)
  const box = page.getByPlaceholder('Write a message')
  await box.fill('Who eats what?')

  const openStudio = () => page.locator('aside').getByRole('button', { name: 'Context Studio' }).click()
  await openStudio()
  // The wait begins before the click and is awaited after it. The event comes with the click and
  // could be missed otherwise.
  const chooser = page.waitForEvent('filechooser')
  await page.getByRole('button', { name: 'Add Files' }).click()
  // The two files differ only in their first word, which later tells in the prompts whose text was
  // sent.
  await (await chooser).setFiles(['notes', 'other'].map(name => ({ name: `${name}.txt`, mimeType: 'text/plain', buffer: Buffer.from(`${name}: parrots eat seeds`) })))
  const item = page.getByRole('list', { name: 'Context' }).getByRole('button', { name: 'notes.txt' })
  await item.waitFor()
  await page.getByRole('button', { name: 'Back', exact: true }).click()

  // On the ancestor axis, [1] is the nearest section, so this presses the button of the chat
  // around the field and not the one in the sidebar.
  await box.locator('xpath=ancestor::section[1]').getByRole('button', { name: 'Context Studio' }).click()
  await page.getByRole('button', { name: 'Browse Existing' }).click()
  await item.click()
  await page.getByRole('button', { name: 'Attach (1)' }).click()
  expect(await box.inputValue()).toBe('Who eats what?')
  await box.press('Enter')
  await page.getByText('You said:').first().waitFor()
  // Puts all requests so far into one string, so that the text of the other file must be missing
  // from each of them, not just from the last.
  const prompts = JSON.stringify(provider.requests.map(({ body }) => body))
  expect(prompts).toContain('notes: parrots eat seeds')
  expect(prompts).not.toContain('other: parrots')

  await openStudio()
  await item.click()
  const details = page.getByRole('complementary', { name: 'Document' })
  // The details name the prompt that uses the document, which is why it had to be sent before.
  await details.getByText('Who eats what?').waitFor()
  await details.getByRole('button', { name: 'More attachment options' }).click()
  await page.getByRole('menuitem', { name: 'Delete context' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click()
  await item.waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Back', exact: true }).click()
  const sent = page.getByRole('article', { name: 'You' }).filter({ hasText: 'Who eats what?' })
  // The message has to be there first: its attachment also counts as detached while the chat is
  // not drawn yet.
  await sent.waitFor()
  await sent.getByText('notes.txt').waitFor({ state: 'detached' })
  expect(pageErrors).toEqual([])
})
