import { expect, it } from 'vitest'
import { answerByEnter } from './answerByEnter.ts'
import { openWorkspace } from './storedWorkspace.ts'

it('reads replies aloud and never loses the keyboard, whatever is edited, deleted or opened', async () => {
  const { page, open } = await openWorkspace(({ addProvider, addConversation }, endpoint) => {
    addProvider(endpoint, ['m-ok'])
    addConversation({ id: 'talk', title: 'Long talk', model: 'm-ok', chats: { a: Array.from({ length: 60 }, (_, index) => ({
      id: `a${index}`,
      parent: index > 0 ? `a${index - 1}` : undefined,
      text: `Number ${index}. ${'Many words. '.repeat(60)}`,
    })) } })
  })
  const { keyboard } = page
  const focused = () => page.evaluate(() => {
    const { tagName, id, ariaLabel } = document.activeElement as HTMLElement
    return `${document.activeElement!.closest('[id^=message-]')?.id ?? ''} ${tagName === 'TEXTAREA' ? 'field' : tagName === 'BODY' ? 'nothing' : ariaLabel || id || tagName}`.trim()
  })
  await open('/c/t/talk')
  await page.locator('#message-a59 .prose').waitFor()

  // Messages far above the visible part are there for a screen reader, too, with their text.
  await expect.poll(() => page.getByRole('article').count()).toBe(60)
  await page.getByRole('article').first().filter({ hasText: 'Number 0.' }).waitFor()

  const composer = page.getByPlaceholder('Write a message')
  await page.getByRole('treeitem', { name: 'Long talk' }).first().click()
  await keyboard.type('Hello $x^2$')
  await keyboard.press('Enter')
  await page.getByRole('log').getByText('You said: Hello x^2').waitFor()
  await page.getByRole('status').getByText('Reply finished').waitFor()

  const last = page.locator('[id^=message-]').last()
  const lastId = (await last.getAttribute('id'))!
  await last.getByRole('button', { name: 'Message actions', exact: true }).focus()
  await last.getByRole('button', { name: 'Edit Raw Markdown' }).press('Enter')
  await expect.poll(focused).toBe(`${lastId} field`)
  await keyboard.press('Escape')
  await expect.poll(focused).toBe(`${lastId} Copy to Clipboard (Markdown)`)
  // The notice of a saved edit is gone once it is closed.
  await last.getByRole('button', { name: 'Edit Raw Markdown' }).press('Enter')
  await expect.poll(focused).toBe(`${lastId} field`)
  await keyboard.press('Control+Enter')
  await page.getByRole('region', { name: /^Notifications/ }).getByRole('button', { name: 'Close' }).press('Enter')
  await expect.poll(focused).toBe(`${lastId} Copy to Clipboard (Markdown)`)
  // From the notice the focus goes back to the prompt, where a second press must not send the draft.
  await last.getByRole('button', { name: 'Edit Raw Markdown' }).press('Enter')
  await expect.poll(focused).toBe(`${lastId} field`)
  await keyboard.press('Control+Enter')
  await composer.fill('Not yet')
  await page.getByRole('region', { name: /^Notifications/ }).getByRole('button', { name: 'Close' }).press('Enter')
  await expect.poll(focused).toBe('field')
  await keyboard.press('Enter')
  await page.waitForTimeout(500)
  expect(await composer.inputValue()).toBe('Not yet')
  await composer.fill('')
  await last.getByRole('button', { name: 'Message actions', exact: true }).focus()
  await last.getByRole('button', { name: /^Delete Message/ }).press('Enter')
  await answerByEnter(page)
  await page.locator(`[id="${lastId}"]`).waitFor({ state: 'detached' })
  await expect.poll(focused).toMatch(/^message-\S+ Copy to Clipboard/)

  await page.getByRole('button', { name: 'Settings' }).press('Enter')
  await expect.poll(focused).toBe('H1')
  await keyboard.press('Escape')
  await expect.poll(focused).toBe('field')

  // The focus stays in the composer while the user chooses a command above it.
  await keyboard.type('\\')
  await expect.poll(() => composer.evaluate(field => document.getElementById(field.getAttribute('aria-activedescendant') ?? '')?.textContent)).toContain('Copy')
  await keyboard.press('Backspace')

  // After a search, the focus is on the found message, and typed text still lands in the composer.
  await keyboard.press('ControlOrMeta+f')
  await keyboard.type('Number 20.')
  await page.locator('#message-a20 mark').waitFor()
  await keyboard.press('Escape')
  await expect.poll(focused).toBe('message-a20 You')
  await keyboard.type('Thanks')
  expect(await composer.inputValue()).toBe('Thanks')
})
