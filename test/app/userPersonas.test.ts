/*
 * Drives one long session in which a user persona is made, given memories, chosen for chats,
 * renamed and set as the default. The first part checks what reaches the provider: the model
 * learns of a memory by its title and gets its text by a tool call. The later parts look at the
 * page, often after a reload, to see which persona a chat has kept. Each part needs the persona
 * and the default that the parts before it left behind.
 */
import { expect, it } from 'vitest'
import { openWorkspace } from './storedWorkspace.ts'

it('lets the user be somebody in a chat, whose memories models can read and messages can add to', async () => {
  const { page, provider, open } = await openWorkspace(({ addProvider, addConversation }, endpoint) => {
    addProvider(endpoint, ['m-call', 'm-ok'])
    addConversation({ id: 'calls', title: 'Calls', model: 'm-call', chats: { a: [{ id: 'a1', text: 'Hi' }] } })
    // The model stand-in repeats the message, which is therefore the draft of the memory.
    addConversation({ id: 'echo', title: 'Echo', model: 'm-ok', chats: { b: [{ id: 'b1', text: '{"type":"note","title":"Tea","summary":"Green, without milk"}' }] } })
  })
  // Joins the bodies of all requests so far, so a text that is missing here has not been sent at
  // any time, rather than just not in the last request.
  const sent = () => provider.requests.map(({ body }) => JSON.stringify(body)).join('\n')
  const name = page.getByPlaceholder('What should personas call you?')

  await open('/c/t/calls')
  await page.getByRole('button', { name: 'No User Persona' }).press('Enter')
  await page.getByRole('button', { name: 'New User Persona' }).press('Enter')
  await name.fill('Mara')
  await page.getByRole('button', { name: 'Add note' }).press('Enter')
  await page.getByPlaceholder('Memory title').fill('On call')
  await page.getByPlaceholder('Detailed memory text').fill('The rota turns on Tuesdays.')
  // After "Save", the page can be left at once.
  await page.getByRole('button', { name: 'Back' }).evaluate((back: HTMLElement) => {
    // Both clicks happen in one call inside the page, which leaves no time between them for the
    // saving to finish. Two separate Playwright clicks would give it that time and prove less.
    [...document.querySelectorAll('button')].find(({ textContent }) => textContent.trim() === 'Save')!.click()
    back.click()
  })

  await page.getByRole('button', { name: 'No User Persona' }).press('Enter')
  await page.getByRole('option', { name: 'Mara' }).waitFor()
  // The list hears keys once its search has the focus.
  await page.getByPlaceholder('Search user personas').press('Enter')
  await page.getByRole('button', { name: 'User Persona: Mara' }).waitFor()
  const composer = page.getByPlaceholder('Write a message')
  await composer.fill('Hello')
  await composer.press('Enter')
  await page.getByText('I know get_user_persona_memory.').waitFor()
  expect(sent()).not.toContain('Tuesdays')
  // Takes the id out of the list of memories in the request: "id=abc | title=On call" would give
  // "abc". Without a match, the destructuring of null throws and ends the test.
  const [, memoryId] = /id=(\S+) \| title=On call/.exec(sent())!
  // The message spells out the call: the name of the tool, then its arguments as JSON.
  await composer.fill(`get_user_persona_memory {"memoryId":"${memoryId}"}`)
  await composer.press('Enter')
  await page.getByRole('article').getByText('The tool has answered.').waitFor()
  expect(sent()).toContain('Tuesdays')

  await open('/c/t/echo')
  await page.getByRole('button', { name: 'No User Persona' }).click()
  await page.getByRole('option', { name: 'Mara' }).click()
  const dialog = page.getByRole('dialog')
  // The chat has a single message, so the bare role finds one article. With more of them,
  // Playwright would refuse to hover.
  const remember = async () => {
    await page.getByRole('article').hover()
    await page.getByRole('button', { name: 'Extra Actions' }).click()
    await page.getByRole('menuitem', { name: 'Add to User Persona Memory...' }).click()
  }
  await remember()
  await dialog.getByRole('textbox', { name: /^Title/ }).fill('Green tea')
  // A click beside the dialog closes it, but keeps what was written.
  await page.mouse.click(5, 5)
  await dialog.waitFor({ state: 'detached' })
  await remember()
  // A fresh draft from the message would have the title "Tea", so "Green tea" can only be what was
  // typed before the dialog closed.
  expect(await dialog.getByRole('textbox', { name: /^Title/ }).inputValue()).toBe('Green tea')
  await dialog.getByRole('button', { name: 'Save' }).click()
  await page.getByText('Memory added.').first().waitFor()

  await page.getByRole('button', { name: 'User Persona: Mara' }).click()
  await page.getByRole('button', { name: 'New User Persona' }).click()
  await page.getByRole('treeitem', { name: 'Mara' }).click()
  await expect.poll(() => page.getByPlaceholder('Memory title').evaluateAll(fields => fields.map(field => (field as HTMLInputElement).value))).toEqual(['On call', 'Green tea'])
  await name.fill('Mara B.')
  await page.getByRole('button', { name: 'Back' }).click()
  // Leaving with an unsaved name brings up a question. Cancel stays on the page, which is why Save
  // can still be clicked next.
  await page.getByRole('button', { name: 'Cancel' }).click()
  await page.getByRole('button', { name: 'Save', exact: true }).click()
  await page.getByRole('treeitem', { name: 'Mara B.' }).waitFor()
  await page.getByRole('button', { name: 'Back' }).click()
  await page.getByRole('button', { name: 'User Persona: Mara B.' }).waitFor()

  // An open new chat follows the default, also after a restart.
  await open('/c/t/new')
  await page.getByRole('button', { name: 'No User Persona' }).click()
  await page.getByRole('button', { name: 'Default for new chats' }).first().click()
  await page.getByRole('button', { name: 'User Persona: Mara B.' }).waitFor()
  await page.reload()
  await page.getByRole('button', { name: 'User Persona: Mara B.' }).click()
  // The same button takes the default away again, and the open new chat follows back to no
  // persona.
  await page.getByRole('button', { name: 'Default for new chats' }).first().click()
  await page.getByRole('button', { name: 'No User Persona' }).waitFor()

  // A choice made for a prompt that waits stays with it, also against a default.
  await composer.fill('Half a th')
  await page.reload()
  await page.getByRole('button', { name: 'No User Persona' }).click()
  await page.getByRole('option', { name: 'Mara B.' }).click()
  await page.getByRole('button', { name: 'User Persona: Mara B.' }).waitFor()
  await page.reload()
  await page.getByRole('button', { name: 'User Persona: Mara B.' }).click()
  // Mara B. becomes the default again while she is also the chat's choice. The next click then
  // chooses nobody, which has to outlast the reload although the default says otherwise.
  await page.getByRole('button', { name: 'Default for new chats' }).first().click()
  await page.getByRole('button', { name: 'No User Persona' }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await page.reload()
  await page.getByRole('button', { name: 'No User Persona' }).waitFor()

  // A further split gets the default, and leaves alone what was chosen in the first.
  await composer.fill('')
  await page.getByRole('treeitem', { name: 'Calls' }).first().click()
  await page.getByText('Hi', { exact: true }).waitFor()
  await page.getByRole('button', { name: 'New Conversation' }).first().click()
  const mara = page.getByRole('button', { name: 'User Persona: Mara B.' })
  await mara.waitFor()
  await page.getByRole('button', { name: 'No system prompt' }).click()
  await page.getByRole('textbox', { name: 'System Prompt' }).fill('Be kind.')
  await composer.click()
  await page.getByRole('button', { name: 'New Split Chat' }).click()
  // The index counts from 0, so this waits for the second such button: both splits have the
  // persona.
  await mara.nth(1).waitFor()
  await page.reload()
  await page.getByText('Be kind.').first().waitFor()
})
