/*
 * Opens a workspace with a chat of two splits and a chat of one, types ordinary sentences while
 * the app waits for a choice or an answer, and checks that the words land as text and that no
 * split or prompt is lost. The parts share one page, so their order counts: text and focus carry
 * over from one to the next until another address is opened.
 */
import { expect, it } from 'vitest'
import { openWorkspace } from './storedWorkspace.ts'

it('deletes and discards nothing by what is typed on', async () => {
  const { page, open } = await openWorkspace(({ addProvider, addConversation }, endpoint) => {
    addProvider(endpoint, ['m-ok'])
    addConversation({ id: 'pair', title: 'Pair', model: 'm-ok', chats: { a: [{ id: 'a0', text: 'Left' }], b: [{ id: 'b0', text: 'Right' }] } })
    addConversation({ id: 'single', title: 'Single', model: 'm-ok', chats: { c: [{ id: 'c0', text: 'Alone' }] } })
  }, { path: '/c/t/pair' })
  const { keyboard } = page
  const composer = page.getByPlaceholder('Write a message').first()
  const dialog = page.getByRole('dialog')
  const picking = page.getByRole('button', { name: 'Delete split 2' })

  // After the shortcut, a digit picks the split to delete, unless it is part of text typed elsewhere or into the palette.
  async function startPicking(): Promise<void> {
    // The click puts the focus into the composer, so that what is typed after the shortcut has a
    // place to go.
    await composer.click()
    await keyboard.press('ControlOrMeta+Shift+X')
    await picking.waitFor()
  }
  await startPicking()
  await keyboard.type('In 1 hour')
  // The 1 would pick the first split if it were taken as an answer. The whole sentence has to
  // arrive instead, digit included.
  expect(await composer.inputValue()).toBe('In 1 hour')
  await startPicking()
  await keyboard.press('ControlOrMeta+K')
  await dialog.getByRole('combobox').or(dialog.getByRole('textbox')).first().waitFor()
  await keyboard.type('2 things')
  await keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })
  await startPicking()
  await page.getByRole('treeitem', { name: 'Single' }).first().click()
  await page.locator('#message-c0').waitFor()
  await composer.fill('')
  await keyboard.type('1 thing')
  expect(await composer.inputValue()).toBe('1 thing')

  // A space does not confirm a question that appears while the user types.
  await open('/c/t/pair')
  await page.getByRole('button', { name: 'No system prompt' }).first().click()
  await page.getByRole('textbox', { name: 'System Prompt' }).press('ControlOrMeta+Shift+X')
  await picking.waitFor()
  await keyboard.press('2')
  const deletion = page.getByRole('button', { name: 'Delete', exact: true })
  await deletion.waitFor()
  // Either of the two spaces would press a focused Delete button. The question has to go away
  // without that, and two composers afterwards show that both splits are still there.
  await keyboard.type('questions to you')
  await deletion.waitFor({ state: 'detached' })
  expect(await page.getByPlaceholder('Write a message').count()).toBe(2)

  await open('/prompt-studio/new')
  const text = page.getByRole('textbox', { name: 'Prompt', exact: true })
  await text.fill('My own words')
  await keyboard.press('ControlOrMeta+Shift+O')
  await dialog.waitFor()
  await keyboard.type('What does the law say')
  await dialog.waitFor({ state: 'detached' })
  expect(await text.inputValue()).toContain('My own words')
})
