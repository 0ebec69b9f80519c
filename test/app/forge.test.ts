import type { Page } from 'playwright-core'
import { DatabaseSync } from 'node:sqlite'
import { expect, it, onTestFinished } from 'vitest'
import { startOpenAICompatible } from '#test/world/openaiCompatible.ts'
import { makeHome, startProgram } from './startProgram.ts'
import { fillWorkspace } from './storedWorkspace.ts'

const REPLY = `# Guide

Wear **closed** shoes. See $a^2$.
They are called <ruby>靴<rt>くつ</rt></ruby> and cost 90 €*.

- Badge
- Radio

| Shift | Start |
| --- | --: |
| early | 8:30 |

- [x] done
- [ ] open

\`\`\`js
const a = 1
\`\`\`

![Boat](https://example.org/boat.png)`

async function openForge(model: string) {
  const provider = await startOpenAICompatible()
  onTestFinished(() => provider.stop())
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  const path = await fillWorkspace(home, ({ addProvider, addConversation }) => {
    addProvider(`${provider.address}/v1`, ['m-ok', 'm-slow'])
    addConversation({ id: 'guide', title: 'Guide', model, chats: { a: [
      { id: 'a1', text: 'Write a guide' },
      { id: 'a2', parent: 'a1', text: REPLY },
      { id: 'a3', parent: 'a2', text: 'Name one weak point.' },
      { id: 'a4', parent: 'a3', text: 'It is too short.', extras: { personaContext: { id: 'critic', name: 'Critic', runAsAutoResponder: true } } },
    ] } })
  })
  const program = await startProgram({ home })
  onTestFinished(program.quit)
  await program.page.goto(`${new URL(program.page.url()).origin}/c/t/guide`)
  const stored = () => {
    const db = new DatabaseSync(path, { readOnly: true })
    const { content } = db.prepare('SELECT content FROM conversationTextMessages WHERE id = ?').get('a2') as { content: string }
    db.close()
    return (JSON.parse(content) as { text: string }[])[0]!.text
  }
  return { ...program, provider, path, stored }
}

const documentOf = (page: Page) => page.getByRole('textbox', { name: 'Document', exact: true })

/** The editor takes the place of the message. */
async function openReplyInForge(page: Page): Promise<void> {
  const reply = page.getByRole('article').filter({ hasText: 'Badge' })
  await reply.hover()
  await reply.getByRole('button', { name: 'Extra Actions' }).click()
  await page.getByRole('menuitem', { name: 'Forge Content' }).click()
}

async function rewriteWord(page: Page, word: string): Promise<void> {
  await documentOf(page).getByText(word, { exact: true }).dblclick()
  await page.getByRole('toolbar', { name: 'Selected text' }).getByRole('button', { name: 'Forge' }).click()
  await page.getByRole('menuitem', { name: 'Simplify' }).click()
}

it('turns a chat into a canvas whose document is written by hand and by a model, and answered as it stands', async () => {
  const { page, pageErrors, provider, stored } = await openForge('m-ok')
  await page.getByRole('article').filter({ hasText: 'Write a guide' }).waitFor()
  await page.getByRole('treeitem', { name: 'Guide' }).first().click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Convert to Forge Canvas' }).click()
  const document = documentOf(page)
  await document.waitFor()

  await rewriteWord(page, 'closed')
  await document.getByText('You said: Simplify the following').waitFor()
  expect(await document.textContent()).not.toContain('here it is')
  const question = (provider.requests.at(-1)!.body as { messages: { content: string }[] }).messages.at(-1)!.content
  expect(question).toMatch(/^Simplify the following selected content .*\nSelected text:\n(\*\*)?closed(\*\*)?$/)
  // A rewrite can still be undone after a look at another conversation.
  await page.keyboard.press('Control+Shift+O')
  await page.waitForURL('**/c/t/new*')
  // Searches, exports and copies read what is stored.
  await expect.poll(stored).toContain('You said: Simplify')
  await page.getByRole('treeitem', { name: 'Guide' }).first().click()
  await page.getByRole('button', { name: 'Undo' }).click()
  await document.getByText('closed', { exact: true }).waitFor()

  await document.getByText('Radio', { exact: true }).click()
  await page.keyboard.press('End')
  await page.keyboard.type(' on channel')
  await page.getByRole('button', { name: 'Save Changes' }).click()
  await page.keyboard.type(' 4')
  // Unsaved text survives a reload, down to the last letter.
  await page.reload()
  await document.getByText('Radio on channel 4').waitFor()
  await page.getByRole('textbox', { name: 'Message' }).fill('Shorter, please')
  await page.keyboard.press('Enter')
  await document.getByText('You said: Shorter, please').waitFor()
  expect(JSON.stringify(provider.requests.map(({ body }) => body))).toContain('Radio on channel 4')
  expect(stored()).toBe(REPLY.replace('Radio', 'Radio on channel 4'))

  // The earlier version is still there after the reply and a persona's comment, and the next question is about what is written into it.
  await page.getByRole('button', { name: 'Previous Version' }).click()
  await document.getByText('It is too short.').waitFor()
  await page.getByRole('button', { name: 'Previous Version' }).click()
  await document.getByText('Radio on channel 4').click()
  await page.keyboard.press('End')
  await page.keyboard.type(' or 5')
  await page.getByRole('textbox', { name: 'Message' }).fill('A synonym, please')
  await page.keyboard.press('Enter')
  await document.getByText('You said: A synonym, please').waitFor()
  const { messages } = provider.requests.findLast(({ body }) => JSON.stringify(body).includes('A synonym, please'))!.body as { messages: { content: string }[] }
  expect(messages.at(messages.findIndex(({ content }) => content === 'A synonym, please') - 1)!.content).toContain('channel 4 or 5')
  expect(pageErrors).toEqual([])
})

it('keeps the document of a canvas when the next reply breaks off, which can go on', async () => {
  const { page } = await openForge('m-slow')
  await page.getByRole('article').filter({ hasText: 'Write a guide' }).waitFor()
  await page.getByRole('treeitem', { name: 'Guide' }).first().click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Convert to Forge Canvas' }).click()
  const document = documentOf(page)
  await document.getByText('Badge').waitFor()
  await page.getByRole('textbox', { name: 'Message' }).fill('Shorter, please')
  await page.keyboard.press('Enter')
  await page.getByText('One word').waitFor()
  await page.getByRole('button', { name: 'Stop', exact: true }).click()
  await document.getByText('Badge').waitFor()
  await page.getByText('Shorter, please').waitFor()
  await page.getByRole('button', { name: 'Continue', exact: true }).click()
  await document.getByText('there is time to stop.').waitFor()
})

it('leaves the text to whoever writes while a model rewrites it, and as it was when that is stopped', async () => {
  const { page, provider, stored } = await openForge('m-slow')
  await openReplyInForge(page)
  const document = documentOf(page)

  await page.getByRole('button', { name: 'Forge', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Make Shorter' }).click()
  await page.getByRole('article').getByText('One word after').waitFor()
  await page.getByRole('button', { name: 'Forging Content' }).click()
  await document.getByText('Badge').waitFor()
  await expect.poll(() => provider.requests.at(-1)!.wasCutOff).toBe(true)

  await rewriteWord(page, 'closed')
  await document.getByText('closed', { exact: true }).click()
  await page.keyboard.type('-toe-')
  await page.getByText('The text was changed meanwhile').last().waitFor()
  expect(await document.getByRole('paragraph').first().textContent()).toContain('-toe-')
  await page.getByRole('button', { name: 'Save Changes' }).click()
  await document.waitFor({ state: 'detached' })
  await page.getByRole('article').filter({ hasText: '-toe-' }).waitFor()
  expect(stored()).toContain('-toe-')
})

it('copies and sends a reply as it stands in its open document', async () => {
  const { page, provider, stored } = await openForge('m-ok')
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await openReplyInForge(page)
  const document = documentOf(page)
  await document.getByText('Radio', { exact: true }).click()
  await page.keyboard.press('End')
  await page.keyboard.type(' on channel 4')
  const corrected = REPLY.replace('Radio', 'Radio on channel 4')
  await page.getByRole('toolbar', { name: 'Document controls' }).getByRole('button', { name: /^Copy/ }).click()
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe(corrected)

  const replySentWith = (text: string) =>
    (provider.requests.findLast(({ body }) => JSON.stringify(body).includes(text))!.body as { messages: { content: string }[] }).messages[1]!.content
  await rewriteWord(page, 'closed')
  await document.getByText('You said: Simplify').waitFor()
  expect(replySentWith('Simplify')).toBe(corrected)
  await page.keyboard.press('Control+z')
  await document.getByText('closed', { exact: true }).waitFor()

  const ask = async (text: string) => {
    await page.getByPlaceholder('Write a message').fill(text)
    await page.keyboard.press('Enter')
    // Screen readers get the reply once more.
    await page.getByText(`You said: ${text}`).first().waitFor()
    return replySentWith(text)
  }
  expect(await ask('Shorter, please')).toBe(corrected)
  expect(stored()).toBe(corrected)
  // Who empties a document has not given up the reply.
  await document.click()
  await page.keyboard.press('Control+a')
  await page.keyboard.press('Delete')
  expect(await ask('Longer, please')).toBe(corrected)
})

it('goes on at the keyboard after a rewrite, with the caret where one writes', async () => {
  const { page, pageErrors, stored } = await openForge('m-ok')
  const document = documentOf(page)
  const hasFocus = () => document.evaluate(element => element === element.ownerDocument.activeElement)
  // Who writes a prompt while the editor is still being loaded goes on there.
  const prompt = page.getByPlaceholder('Write a message')
  await page.route('**/ForgeMessageEditor*.js', async (route) => {
    await prompt.click()
    await route.continue()
  })
  await openReplyInForge(page)
  await document.waitFor()
  await page.keyboard.type('Next', { delay: 100 })
  expect(await prompt.inputValue()).toBe('Next')
  await prompt.fill('')
  await page.getByRole('button', { name: 'Close', exact: true }).click()
  await openReplyInForge(page)
  await expect.poll(hasFocus).toBe(true)
  await document.getByText('Radio', { exact: true }).click()
  await page.keyboard.press('Control+End')
  await page.keyboard.press('Enter')

  await page.getByRole('button', { name: 'Forge', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Make Shorter' }).click()
  await document.getByText('You said: Make the previous').waitFor()
  expect(await document.textContent()).not.toContain('here it is')
  await expect.poll(hasFocus).toBe(true)
  await page.keyboard.press('Control+z')
  await document.getByText('Badge').waitFor()

  await page.keyboard.press('Control+End')
  await page.keyboard.press('Enter')
  // A Japanese keyboard writes this slash.
  await page.keyboard.type('／table')
  await page.keyboard.press('Enter')
  await page.keyboard.type('abc')
  expect(await document.getByRole('table').last().getByRole('cell').or(document.getByRole('table').last().getByRole('columnheader')).allTextContents()).toEqual(['abc', '', '', '', '', ''])

  // Undoing an insertion brings back the writer with the model's text.
  await page.keyboard.press('Control+End')
  await page.keyboard.press('Enter')
  await page.keyboard.type('/writer')
  await page.keyboard.press('Enter')
  const writer = page.getByRole('form', { name: 'Forge Writer' })
  await writer.getByRole('textbox').fill('A greeting')
  await page.keyboard.press('Enter')
  await writer.getByRole('button', { name: 'Insert' }).click()
  await writer.getByRole('group').waitFor({ state: 'detached' })
  await page.keyboard.press('Control+z')
  await writer.getByRole('group').getByText('You said').waitFor()
  await writer.getByRole('button', { name: 'Discard' }).click()

  // A list that an empty line has split is whole again without it.
  await document.getByText('Badge', { exact: true }).click()
  for (const key of ['End', 'Enter', 'Enter', 'Backspace'])
    await page.keyboard.press(key)
  expect(await document.getByRole('list').first().getByRole('listitem').allTextContents()).toEqual(['Badge', 'Radio'])

  // Outside of the document these keys fold the sidebar and open a split.
  await document.getByText('Badge', { exact: true }).dblclick()
  await page.keyboard.press('Control+b')
  await page.keyboard.press('Control+Shift+S')
  await expect.poll(() => document.locator('li').locator('strong, s').allTextContents()).toEqual(['Badge', 'Badge'])

  // Leaving right after saving loses nothing.
  await page.keyboard.press('Control+s')
  await page.keyboard.press('Control+Shift+O')
  await page.waitForURL('**/c/t/new*')
  await expect.poll(stored).toMatch(/~~.*Badge/)
  expect(pageErrors).toEqual([])
})

it('attaches pasted pictures, colours code by the theme, and is copied as it stands on the page', async () => {
  const { page, path } = await openForge('m-ok')
  await page.getByRole('article').filter({ hasText: 'Write a guide' }).waitFor()
  await page.getByRole('treeitem', { name: 'Guide' }).first().click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Convert to Forge Canvas' }).click()
  const document = documentOf(page)
  await document.getByText('Radio', { exact: true }).click()
  await page.keyboard.press('End')
  await page.keyboard.type(' on channel 4')

  const paste = (html: string) => document.evaluate(async (element, html) => {
    const clipboardData = new DataTransfer()
    if (html)
      clipboardData.setData('text/html', html)
    const canvas = new OffscreenCanvas(20, 20)
    canvas.getContext('2d')
    clipboardData.items.add(new File([await canvas.convertToBlob()], 'photo.png', { type: 'image/png' }))
    element.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  }, html)
  // Spreadsheets add a picture of what was copied.
  await paste('<table><tr><td>Copied cell</td></tr></table>')
  await document.getByText('Copied cell').waitFor()
  await paste('')
  await page.getByRole('button', { name: '1 selected' }).waitFor()
  expect(await document.locator('img:not(.ProseMirror-separator)').count()).toBe(0)

  const colour = () => document.locator('pre span[style]').first().getAttribute('style')
  const before = await colour()
  await page.emulateMedia({ colorScheme: 'dark' })
  await expect.poll(colour).not.toBe(before)

  await page.getByRole('treeitem', { name: 'Guide' }).first().click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Clone' }).click()
  await expect.poll(() => {
    const db = new DatabaseSync(path, { readOnly: true })
    const { count } = db.prepare(`SELECT count(*) AS count FROM conversationTextMessages WHERE content LIKE '%Radio on channel 4%'`).get() as { count: number }
    db.close()
    return count
  }).toBe(2)
})
