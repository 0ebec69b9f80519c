import { expect, it } from 'vitest'
import { openWorkspace } from './storedWorkspace.ts'

it('lets a crew answer in turn, those who are named with "@", and a persona in every split that follows', async () => {
  const { page, provider } = await openWorkspace(({ addProvider, addPersona, addCrew }, endpoint) => {
    addProvider(endpoint, ['m-ok', 'm-slow', 'm-error'])
    addPersona({ name: 'Ada', text: 'You are slow.', model: 'm-slow' })
    addPersona({ name: 'Bob', text: 'You fail.', model: 'm-error' })
    addPersona({ name: 'Eve', text: 'You are quick.', model: 'm-ok' })
    addCrew({ name: 'Trio', members: ['Ada', 'Bob', 'Eve'] })
  })
  const box = page.getByPlaceholder('Write a message')
  const authors = async () => (await page.locator('article h2').allTextContents()).map(text => text.trim())
  const untilIdle = () => page.getByRole('button', { name: 'Stop', exact: true }).waitFor({ state: 'detached' })
  const asked = () => provider.requests.filter(({ path, body }) => path.includes('/chat/completions') && !JSON.stringify(body).includes('one-line title')).map(({ body }) => body)

  await page.getByRole('button', { name: 'More ways to start' }).click()
  await page.getByRole('menuitem', { name: 'New Crew Conversation' }).click()
  await page.getByText('Select a crew', { exact: true }).click()
  await page.getByRole('option', { name: 'Trio' }).click()
  await box.fill('Who are you?')
  await page.keyboard.press('Enter')
  // The slow persona answers first, and the failure of the second does not end the round.
  await page.getByRole('article').getByText('You said: Respond as "Eve"').waitFor()
  await untilIdle()
  expect(await authors()).toEqual([expect.stringContaining('Ada'), expect.stringContaining('Bob'), expect.stringContaining('Eve')])
  await page.getByText('The model has run out of memory').waitFor()
  expect(JSON.stringify(asked().at(-1))).toContain('One word after the other')

  // With "Independent", no persona reads the answers of the others. A named persona answers alone.
  await page.getByRole('button', { name: 'Expand controls' }).click()
  await page.getByRole('button', { name: 'Independent' }).click()
  await box.pressSequentially('And you, @')
  await page.getByRole('option', { name: 'Eve' }).waitFor()
  await page.keyboard.type('bo')
  // Escape closes the picker and keeps what was typed.
  await page.keyboard.press('Escape')
  await expect.poll(() => box.inputValue()).toBe('And you, @bo')
  // A click into the composer closes the picker and keeps the text, too.
  await box.fill('And you, ')
  await page.keyboard.type('@')
  await page.getByRole('option', { name: 'Eve' }).waitFor()
  await page.keyboard.type('bo')
  await box.click()
  await page.getByRole('option', { name: 'Bob' }).waitFor({ state: 'detached' })
  expect(await box.inputValue()).toBe('And you, @bo')
  await box.fill('And you, ')
  await page.keyboard.type('@')
  await page.getByRole('option', { name: 'Eve' }).waitFor()
  await page.keyboard.press('Backspace')
  await expect.poll(() => box.inputValue()).toBe('And you, ')
  // Enter belongs to the picker, and does not send the message when no persona fits.
  await box.evaluate(async (field) => {
    const press = (key: string) => field.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
    const write = (text: string) => document.execCommand('insertText', false, text)
    press('@')
    write('@')
    await new Promise(resolve => setTimeout(resolve))
    press('Enter')
    write('zz')
  })
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await expect.poll(() => box.inputValue()).toBe('And you, @zz')
  await box.fill('And you, ')
  // Enter chooses a persona even before the picker has the focus.
  await page.keyboard.type('@ev\n')
  await expect.poll(() => box.inputValue()).toBe('And you, @Eve ')
  await page.keyboard.type('dear?')
  await page.keyboard.press('Enter')
  await page.getByRole('article').getByText('You said: And you, @Eve dear?').waitFor()
  await untilIdle()
  expect(await authors()).toHaveLength(4)
  expect(JSON.stringify(asked().at(-1))).not.toContain('One word after the other')
  expect(await page.locator('.vorn-crew-mention').allTextContents()).toEqual(['@Eve'])

  // Stopping one answer ends the round. Text typed behind a name goes into the prompt, not into the search
  // for a persona.
  await page.keyboard.type(' go on')
  await page.keyboard.press('Home')
  await page.keyboard.type('@Ada and @Eve,', { delay: 20 })
  await expect.poll(() => box.inputValue()).toBe('@Ada and @Eve, go on')
  await page.keyboard.press('Enter')
  await expect.poll(authors).toHaveLength(5)
  await page.getByRole('button', { name: 'Stop', exact: true }).click()
  await untilIdle()
  expect(asked()).toHaveLength(5)
  // The remaining personas can still answer, also after a reload.
  await page.reload()
  await page.getByRole('button', { name: 'Let one more answer' }).click()
  await expect.poll(authors).toHaveLength(6)
  await untilIdle()
  expect([asked().length, (await authors()).at(-1)]).toEqual([6, expect.stringContaining('Eve')])
  expect(await page.getByRole('button', { name: 'Let one more answer' }).count()).toBe(0)

  await page.getByRole('button', { name: 'More ways to start' }).click()
  await page.getByRole('menuitem', { name: 'New Persona Conversation' }).click()
  await page.getByText('Persona Mode').waitFor()
  await page.getByRole('button', { name: 'New Split Chat' }).click()
  await expect.poll(() => box.count()).toBe(2)
  await page.getByText('Select a persona', { exact: true }).first().click()
  await page.getByRole('option', { name: 'Eve' }).click()
  await expect.poll(() => page.getByRole('heading', { name: 'Eve' }).count()).toBe(2)
  await box.first().fill('Hello')
  const askedBefore = asked().length
  // Enter held for a second sends once, and does not make the persona speak again without a prompt.
  for (let repeats = 0; repeats < 30; repeats++) {
    await page.keyboard.down('Enter')
    await page.waitForTimeout(30)
  }
  await page.keyboard.up('Enter')
  await expect.poll(() => page.getByRole('article').getByText('You said: Hello').count()).toBe(2)
  expect(asked().slice(askedBefore).map(({ model, messages }) => [model, messages[0].content])).toEqual([['m-ok', 'You are quick.'], ['m-ok', 'You are quick.']])

  // Removing the persona removes its system prompt, too, also after a reload.
  const noPrompt = page.getByText('No system prompt')
  await expect.poll(() => noPrompt.count()).toBe(0)
  await page.reload()
  await page.getByRole('button', { name: 'Close', exact: true }).first().click()
  await expect.poll(() => noPrompt.count()).toBe(2)

  // An unsent prompt for a persona keeps that persona's model, also when a new conversation brings it back.
  const begin = async (name: string) => {
    await page.getByRole('button', { name: 'More ways to start' }).click()
    await page.getByRole('menuitem', { name, exact: true }).click()
  }
  await begin('New Persona Conversation')
  await page.getByText('Select a persona', { exact: true }).click()
  await page.getByRole('option', { name: 'Ada' }).click()
  await page.getByRole('heading', { name: 'Ada' }).waitFor()
  await box.fill('For you alone')
  await page.getByRole('treeitem', { name: 'Hello' }).first().click()
  await page.getByRole('article').first().waitFor()
  await begin('New Conversation')
  await page.getByRole('button', { name: 'm-slow' }).waitFor()
  expect(await box.inputValue()).toBe('For you alone')
})
