import { expect, it } from 'vitest'
import { openWorkspace } from './storedWorkspace.ts'

it('leads by keys alone to commands, settings and messages, and shows a choice before it is made', async () => {
  const { page, pageErrors } = await openWorkspace(({ addProvider, addConversation }, endpoint) => {
    addProvider(endpoint, ['m-ok'])
    addConversation({ id: 'animals', title: 'Animals', model: 'm-ok', chats: { a: [{ id: 'question', text: 'Where do quokkas live?' }, { id: 'answer', parent: 'question', text: 'On Rottnest.' }] } })
    addConversation({ id: 'diggers', title: 'Diggers', model: 'm-ok', chats: { c: [{ id: 'moles', text: 'Moles dig.' }], d: [{ id: 'wombats', text: 'Wombats dig.' }] } })
    addConversation({ id: 'weather', title: 'Weather', model: 'm-ok', chats: { b: [] } })
  }, { path: '/c/t/weather' })

  const palette = page.getByRole('dialog', { name: 'Command Palette' })
  const box = page.getByRole('combobox', { name: 'Command Palette' })
  const open = async (text: string) => {
    // Holds the keys a little too long, which must not close the palette again.
    await page.keyboard.down('Control')
    await page.keyboard.down('k')
    await box.waitFor()
    await page.keyboard.down('k')
    await page.keyboard.up('k')
    await page.keyboard.up('Control')
    await page.keyboard.type(text)
  }
  const write = page.getByPlaceholder('Write a message').first()
  const hasFocus = (field: typeof write) => field.evaluate(element => element === document.activeElement)
  // The second click of a double click lands beside the palette, and must not close it.
  await page.getByRole('button', { name: /^Search \(/ }).dblclick({ delay: 50 })
  await box.waitFor()
  await page.waitForTimeout(200)
  expect(await hasFocus(box)).toBe(true)
  await page.mouse.click(700, 800)
  await palette.waitFor({ state: 'detached' })

  // What is typed while the page stands still also belongs to the palette.
  const input = await page.context().newCDPSession(page)
  await write.click()
  await page.evaluate(() => void setTimeout(() => {
    const end = performance.now() + 500
    while (performance.now() < end);
  }))
  await Promise.all([
    input.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'k', code: 'KeyK', windowsVirtualKeyCode: 75, modifiers: 2 }),
    ...[...'moles'].map(letter => input.send('Input.dispatchKeyEvent', { type: 'keyDown', key: letter, text: letter })),
  ])
  await expect.poll(() => box.inputValue()).toBe('moles')
  await page.keyboard.press('Escape')
  await palette.waitFor({ state: 'detached' })

  await write.click()
  await open('quokk')
  await palette.getByRole('option', { name: 'Animals' }).waitFor()
  await page.keyboard.press('Enter')
  await page.locator('#message-question mark', { hasText: 'quokk' }).waitFor()
  await expect.poll(() => new URL(page.url()).pathname).toBe('/c/t/animals')
  await palette.waitFor({ state: 'detached' })

  // Zen mode shows the last message alone, but a search still leads to an earlier one.
  await page.keyboard.press('Control+Shift+D')
  await page.getByRole('button', { name: 'Exit Zen' }).waitFor()
  await open('quokkas live')
  await palette.getByRole('option', { name: 'Animals' }).waitFor()
  await page.keyboard.press('Enter')
  await page.locator('#message-question mark', { hasText: 'quokkas live' }).waitFor()
  await palette.waitFor({ state: 'detached' })

  await open('edit conversation title')
  await page.keyboard.press('Enter')
  const title = page.getByRole('textbox', { name: 'Title' })
  await expect.poll(() => hasFocus(title)).toBe(true)
  await page.keyboard.type('Marsupials')
  await page.keyboard.press('Enter')
  await page.getByRole('treeitem', { name: 'Marsupials', selected: true }).waitFor()
  await title.waitFor({ state: 'detached' })

  // A dialog that the palette opens has the focus, and gives it back to the composer.
  await write.click()
  await open('new workspace')
  await page.keyboard.press('Enter')
  await expect.poll(() => hasFocus(page.getByLabel('Workspace Name'))).toBe(true)
  await palette.waitFor({ state: 'detached' })
  await page.keyboard.press('Escape')
  await expect.poll(() => hasFocus(write)).toBe(true)

  // The window previews a selected colour preference until Escape leaves the choice.
  const isDark = () => page.evaluate(() => document.documentElement.classList.contains('dark'))
  const wasDark = await isDark()
  await open('set color pref')
  await page.keyboard.press('Enter')
  await page.keyboard.type(wasDark ? 'light' : 'dark')
  await expect.poll(isDark).toBe(!wasDark)
  await page.keyboard.press('Escape')
  await expect.poll(isDark).toBe(wasDark)
  expect(await box.inputValue()).toBe('set color pref')
  await page.keyboard.press('Escape')
  await palette.waitFor({ state: 'detached' })

  // While the user types, the best result is selected, unless an arrow key has selected another.
  const selected = palette.getByRole('option', { selected: true })
  await open('works')
  await selected.filter({ hasText: 'New Workspace' }).waitFor()
  await page.keyboard.press('ArrowDown')
  await page.keyboard.type('pace')
  await selected.filter({ hasText: 'New Conversation' }).waitFor()
  await page.keyboard.press('Escape')
  await palette.waitFor({ state: 'detached' })

  // Insights closes when a search result is chosen or a shortcut begins a conversation.
  const insights = page.getByRole('dialog', { name: 'Insights' })
  for (const leave of [() => open('moles').then(() => palette.getByRole('option', { name: 'Diggers' }).first().click()), () => page.keyboard.press('Control+Shift+O')]) {
    await open('open insights')
    await page.keyboard.press('Enter')
    await insights.waitFor()
    await leave()
    await insights.waitFor({ state: 'detached' })
  }
  await page.waitForURL('**/c/t/new?project=talks')

  await open('font size')
  await palette.getByRole('option', { name: 'Font Size' }).first().click()
  await expect.poll(() => new URL(page.url()).pathname).toBe('/settings/appearance')
  // Waits for the settings, which have a sidebar of their own.
  await page.getByRole('heading', { name: 'Interface Mood' }).waitFor()
  await palette.waitFor({ state: 'detached' })
  await open('toggle sidebar')
  await page.keyboard.press('Enter')
  await page.locator('aside').waitFor({ state: 'detached' })
  await palette.waitFor({ state: 'detached' })
  // The settings belong to no project: the one of the last conversation still counts.
  await open('new conversation')
  await page.keyboard.press('Enter')
  await page.waitForURL('**/c/t/new?project=talks')
  await palette.waitFor({ state: 'detached' })

  // A narrow window shows one chat at a time: the one with the found message.
  await page.setViewportSize({ width: 700, height: 900 })
  await open('wombats')
  await palette.getByRole('option', { name: 'Diggers' }).waitFor()
  await page.keyboard.press('Enter')
  await page.locator('#message-wombats').waitFor()
  expect(pageErrors).toEqual([])
})
