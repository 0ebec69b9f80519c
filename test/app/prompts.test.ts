import { expect, it, onTestFinished } from 'vitest'
import { makeHome, startProgram } from './startProgram.ts'

it('puts a prompt into whatever one writes, with its variables filled in', async () => {
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  const { page, quit } = await startProgram({ home })
  onTestFinished(quit)
  const { keyboard } = page
  const search = page.getByPlaceholder('Search prompts')
  const pick = async (words: string) => {
    await expect.poll(() => search.evaluate(field => field === document.activeElement)).toBe(true)
    await keyboard.type(words)
    await page.getByRole('option', { name: words, selected: true }).waitFor()
    await keyboard.press('Enter')
  }
  const typeIntoForm = async (value: string) => {
    await expect.poll(() => page.evaluate(() => document.activeElement?.closest('[role=dialog]') && document.activeElement.tagName)).toBe('TEXTAREA')
    await keyboard.type(value)
  }
  const fillIn = async (value: string) => {
    await typeIntoForm(value)
    await keyboard.press('Control+Enter')
  }

  const composer = page.getByPlaceholder('Write a message')
  const importDefaults = page.getByRole('button', { name: 'Import Default Prompts' })
  // The composer shows before "/" works in it, so this tries again.
  await expect.poll(async () => {
    await composer.fill('')
    await composer.press('/')
    return importDefaults.waitFor({ timeout: 5000 }).then(() => true, () => false)
  }, { timeout: 40_000 }).toBe(true)
  await importDefaults.click()
  await pick('Commit Message')
  await fillIn('const a = 1')
  await expect.poll(() => composer.inputValue()).toMatch(/^Write a commit message[^{]*\n\nconst a = 1$/)
  await expect.poll(() => composer.evaluate(field => field === document.activeElement)).toBe(true)

  // Text behind "/" that fits no prompt stays in the composer.
  await composer.fill('')
  await keyboard.type('/usr/local/bin')
  await expect.poll(() => composer.inputValue()).toBe('/usr/local/bin')

  // A word that an input method is putting together stays whole, though the picker opens meanwhile.
  const inputMethod = await page.context().newCDPSession(page)
  const compose = (text: string) => inputMethod.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  await composer.fill('')
  await keyboard.type('/')
  await compose('ㅎ')
  await search.waitFor()
  // Gives the picker time in which it might take the focus.
  await page.waitForTimeout(500)
  await compose('한')
  await inputMethod.send('Input.insertText', { text: '한' })
  await search.waitFor({ state: 'detached' })
  expect(await composer.inputValue()).toBe('/한')

  // The wide slash of an input method opens the picker, too, but only once it is confirmed.
  await composer.fill('')
  await compose('／')
  await page.waitForTimeout(500)
  expect(await search.count()).toBe(0)
  await inputMethod.send('Input.insertText', { text: '／' })
  await pick('Compare Sources')
  await fillIn('Who is right?')
  await expect.poll(() => composer.inputValue()).toMatch(/^Compare the attached sources/)

  // What was typed for the prompt is also sent without "Apply", and when the text asks for more by then. What is meant for another program stays, also after a reload. There is no model yet, so the text stays in the composer.
  await composer.fill('')
  await keyboard.type('/')
  await pick('Compare Sources')
  await page.getByRole('dialog').getByLabel('question').waitFor()
  await composer.click()
  await keyboard.press('Control+End')
  await keyboard.type(' Dear {{name}}')
  await page.waitForFunction(() => Object.entries(localStorage).some(([name, value]) => name.startsWith('draft:') && value.includes('{{name}}')))
  await page.reload()
  await page.getByRole('button', { name: '0/2' }).click()
  await typeIntoForm('Who is wrong?')
  await composer.click()
  await keyboard.press('Control+End')
  await keyboard.type(', {{date}}')
  await keyboard.press('Escape')
  await page.getByRole('button', { name: '0/3' }).click()
  await page.getByRole('dialog').getByLabel('date').waitFor()
  await composer.press('Enter')
  await expect.poll(() => composer.inputValue()).toMatch(/^Compare the attached sources on this question: Who is wrong\?[^{]* Dear \{\{name\}\}, \{\{date\}\}$/)

  // Backspace deletes the slash and closes the picker.
  await composer.fill('')
  await keyboard.type('/')
  await search.waitFor()
  await keyboard.press('Backspace')
  await search.waitFor({ state: 'detached' })
  expect(await composer.inputValue()).toBe('')

  // The button inserts a prompt at the caret, in the middle of a text.
  await composer.fill('before after')
  await composer.evaluate((field: HTMLTextAreaElement) => field.setSelectionRange(7, 7))
  await page.getByRole('button', { name: 'Show extra add-ons' }).click()
  await page.getByLabel('Prompts', { exact: true }).click()
  await pick('Compare Sources')
  await fillIn('Who is right?')
  await expect.poll(() => composer.inputValue()).toMatch(/^before Compare the attached sources on this question: Who is right\?[\s\S]*after$/)
  await keyboard.press('Control+z')
  await keyboard.press('Control+z')
  expect(await composer.inputValue()).toBe('before after')

  // The editor of the system prompt stays open while the picker has the focus.
  await page.getByText('No system prompt').or(page.getByText('Click to add System Prompt')).first().click()
  const systemPrompt = page.getByRole('textbox', { name: 'System Prompt' })
  await systemPrompt.press('/')
  await pick('Check a Claim')
  await fillIn('Cats can fly')
  await expect.poll(() => systemPrompt.inputValue()).toMatch(/^Claim: Cats can fly\n/)
  await page.getByRole('button', { name: 'Insert a prompt' }).click()
  await pick('Check a Claim')
  await fillIn('Dogs too')
  await expect.poll(() => systemPrompt.inputValue()).toContain('Claim: Dogs too\n')
  await page.getByRole('dialog', { name: 'Insert a prompt' }).waitFor({ state: 'detached' })
  expect(await systemPrompt.evaluate(field => field === document.activeElement)).toBe(true)
  await systemPrompt.fill('')
  await keyboard.type('/usr/local/bin')
  await expect.poll(() => systemPrompt.inputValue()).toBe('/usr/local/bin')
})
