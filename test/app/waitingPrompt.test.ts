/*
 * Checks what becomes of a first prompt that is written but not yet sent, when the user visits
 * other chats, studios or settings, opens a preset or reloads. Each test fills a new chat, leaves
 * it in some way, comes back and sends. The proof is mostly in the request that the provider
 * receives: its model, its system prompt and its last message. The three tests have workspaces of
 * their own, while the steps within a test build on one another.
 */
import { expect, it } from 'vitest'
import { openWorkspace } from './storedWorkspace.ts'

it('keeps a first prompt that waits with the model and the system prompt that were chosen for it, and a preset with its own', async () => {
  const { page, provider } = await openWorkspace(({ addProvider, addConversation, addPersona }, endpoint) => {
    addProvider(endpoint, ['m-ok', 'm-reason'])
    addPersona({ name: 'Ada', text: 'You are Ada.', model: 'm-reason' })
    addConversation({ id: 'talk', title: 'Talk', model: 'm-ok', chats: { a: [{ id: 'a1', text: 'Hi' }] } })
  }, { path: '/c/t/new' })
  const boxes = page.getByPlaceholder('Write a message')
  // Works only while a split still has no system prompt, as the button is found by that name. The
  // click into the composer leaves the field, after which the text shows on the page.
  const writeSystemPrompt = async (text: string) => {
    await page.getByRole('button', { name: 'No system prompt' }).first().click()
    await page.getByRole('textbox', { name: 'System Prompt' }).fill(text)
    await boxes.first().click()
    await page.getByText(text).first().waitFor()
  }
  const openPresets = async (name: string) => {
    await page.getByRole('button', { name: 'Conversation actions' }).click()
    await page.getByRole('menuitem', { name: 'Split Presets' }).click()
    await page.getByRole('menuitem', { name }).click()
  }
  const beginAnew = () => page.getByRole('button', { name: 'New Conversation' }).first().click()
  // Expects exactly one composer with exactly this text before it sends, so a leftover split or a
  // changed draft fails here. The request is then found by its last message, and its body is
  // polled for because it arrives some time after the key press.
  const sendAndFind = async (prompt: string) => {
    await expect.poll(() => boxes.evaluateAll(all => all.map(box => (box as HTMLTextAreaElement).value))).toEqual([prompt])
    await boxes.press('Enter')
    const find = () => provider.requests.find(({ body }) => body?.messages?.at(-1).content === prompt)?.body
    await expect.poll(find).toBeDefined()
    return find()
  }

  // A preset takes over the chat's model, which comes a moment after the page.
  await page.getByText('m-ok').first().waitFor()
  await writeSystemPrompt('Be brief.')
  await openPresets('Save Splits As Preset...')
  await page.getByRole('textbox', { name: 'Preset Name' }).fill('Brief')
  await page.keyboard.press('Enter')
  await page.getByText('Split Preset added', { exact: true }).waitFor()
  const hub = page.getByRole('dialog', { name: 'Split Presets' })
  await openPresets('Manage Split Presets...')
  await hub.getByRole('textbox', { name: 'User prompt' }).fill('With care:')
  await hub.getByRole('button', { name: 'Save', exact: true }).click()
  await page.getByText('Split preset updated', { exact: true }).waitFor()
  await hub.getByRole('button', { name: 'Close' }).click()
  // A visit to the settings builds the composers anew.
  await page.getByRole('link', { name: 'Settings' }).or(page.getByRole('button', { name: 'Settings' })).first().click()
  await page.getByRole('heading', { name: 'General' }).waitFor()
  await page.keyboard.press('Escape')

  await page.getByRole('button', { name: 'New Split Chat' }).click()
  await boxes.nth(1).waitFor()
  await page.locator('form').nth(1).getByRole('button').first().click()
  await page.getByRole('option', { name: 'm-reason' }).click()
  // Only the second split gets text. After the visit to another chat, this split alone is expected
  // back, with the model chosen for it.
  await boxes.nth(1).fill('For you alone')
  await page.getByRole('treeitem', { name: 'Talk', exact: true }).last().click()
  await page.locator('#message-a1').waitFor()
  await beginAnew()
  // The array must have two entries, the system prompt and the prompt itself; the empty object
  // accepts any content of the latter.
  expect(await sendAndFind('For you alone')).toMatchObject({ model: 'm-reason', messages: [{ content: 'Be brief.' }, {}] })

  await beginAnew()
  await writeSystemPrompt('Be kind.')
  await boxes.fill('Review this ')
  await openPresets('Brief')
  await page.getByText('Be brief.').first().waitFor()
  // The preset has opened with its own system prompt. A new conversation must bring back the
  // waiting prompt with "Be kind.", untouched by the preset.
  await beginAnew()
  await page.getByText('Be kind.').first().waitFor()
  // A look at the chat that a studio has begun changes nothing, either.
  await page.getByRole('navigation').getByRole('button', { name: 'Personas' }).click()
  await page.getByRole('treeitem', { name: 'Ada' }).click()
  await page.getByRole('button', { name: 'Use in chat' }).click()
  await page.getByText('Ada').first().waitFor()
  await page.getByRole('treeitem', { name: 'Talk', exact: true }).last().click()
  await page.locator('#message-a1').waitFor()
  await beginAnew()
  await page.getByText('Be kind.').first().waitFor()
  await openPresets('Brief')
  await page.getByText('Be brief.').first().waitFor()
  // The preset's user prompt goes before the waiting text with a blank line between them, and the
  // space at the end of "Review this " is gone. The system prompt is now the preset's.
  expect(await sendAndFind('With care:\n\nReview this')).toMatchObject({ messages: [{ content: 'Be brief.' }, {}] })
})

it('keeps the chat\'s model for members of a crew that have none of their own', async () => {
  const { page, provider } = await openWorkspace(({ addProvider, addPersona, addCrew }, endpoint) => {
    addProvider(endpoint, ['m-ok', 'm-reason', 'm-tool'])
    addPersona({ name: 'Dora', text: 'You are Dora.', model: 'm-reason' })
    addPersona({ name: 'Bob', text: 'You are Bob.' })
    addCrew({ name: 'Pair', members: ['Dora', 'Bob'] })
  }, { path: '/c/t/new?t=crew' })
  await page.getByText('Select a crew', { exact: true }).click()
  await page.getByRole('option', { name: 'Pair' }).click()
  const box = page.getByPlaceholder('Write a message')
  await box.fill('For the two of you')
  // Nothing on the page tells when the draft is stored, so the reload waits half a second for it.
  await page.waitForTimeout(500)
  await page.reload()
  await page.getByRole('button', { name: 'Bob', exact: true }).waitFor()
  await box.press('Enter')
  // Looks up each member's request by the words of its persona. A member that has not been asked
  // yet gives undefined, so the poll goes on until both have been. Dora brings m-reason; Bob has
  // no model and gets m-ok.
  const readers = () => ['Dora', 'Bob'].map(name => provider.requests.find(({ body }) => JSON.stringify(body)?.includes(`You are ${name}`))?.body.model)
  await expect.poll(readers).toEqual(['m-reason', 'm-ok'])
})

it('takes a prompt of the library into a first prompt that waits, and asks the persona that was chosen last', async () => {
  const { page, provider } = await openWorkspace(({ addProvider, addPrompt, addPersona }, endpoint) => {
    addProvider(endpoint, ['m-ok'])
    addPrompt('Letter', 'Write to {{name}} about {{attach:ferry.txt}}.')
    for (const name of ['Ada', 'Bob'])
      addPersona({ name, text: `You are ${name}.` })
  }, { path: '/c/t/new' })
  const box = page.getByPlaceholder('Write a message')
  const use = async (studio: string, name: string) => {
    await page.getByRole('navigation').getByRole('button', { name: studio }).click()
    await page.getByRole('treeitem', { name }).click()
    await page.getByRole('button', { name: 'Use in chat' }).click()
    await box.waitFor()
  }
  const sent = () => JSON.stringify(provider.requests.map(({ body }) => body))

  // A File cannot be handed over from Node, so the drop's data is made inside the page and passed
  // on as a handle.
  const dataTransfer = await page.evaluateHandle(() => {
    const data = new DataTransfer()
    data.items.add(new File(['It leaves at nine.'], 'ferry.txt'))
    return data
  })
  await box.dispatchEvent('drop', { dataTransfer })
  await page.getByText('ferry.txt').first().waitFor()
  await box.fill('Send it')
  await box.press('Enter')
  await expect.poll(sent).toContain('It leaves at nine.')
  // Forgets the first request, which already had the words of the file. Otherwise the later check
  // for them would pass without the library prompt attaching anything.
  provider.requests.length = 0

  await page.getByRole('button', { name: 'New Conversation' }).first().click()
  await page.getByRole('button', { name: 'No system prompt' }).click()
  await page.getByRole('textbox', { name: 'System Prompt' }).fill('Be kind.')
  await box.fill('Dear {{first_name}}')
  await use('Prompts', 'Letter')
  await page.getByRole('dialog').waitFor()
  // Escape gives up the first attempt. Had it changed the draft, the exact comparison below would
  // fail.
  await page.keyboard.press('Escape')
  await use('Prompts', 'Letter')
  await page.getByRole('dialog').waitFor()
  await page.waitForTimeout(300)
  await page.keyboard.type('Tom')
  await page.keyboard.press('Control+Enter')
  // The name typed in the dialog and the name of the file fill the library prompt, and the draft
  // follows after a blank line. Its own {{first_name}} stays as written.
  await expect.poll(() => box.inputValue()).toBe('Write to Tom about ferry.txt.\n\nDear {{first_name}}')
  await page.getByText('Be kind.').first().waitFor()
  await box.press('Enter')
  // The dot does not match line breaks, but JSON writes them as \n, so the pattern can reach
  // across the whole body.
  await expect.poll(sent).toMatch(/Be kind\..*It leaves at nine\./)

  await use('Personas', 'Ada')
  await page.getByText('Ada').first().waitFor()
  await box.fill('Who are you?')
  await use('Personas', 'Bob')
  await page.getByText('Bob').first().waitFor()
  // Gives the change from Ada to Bob time to be stored before the reload, which must keep both the
  // question and the later choice.
  await page.waitForTimeout(500)
  await page.reload()
  await expect.poll(() => box.inputValue()).toBe('Who are you?')
  await box.press('Enter')
  await expect.poll(sent).toContain('You are Bob.')
})
