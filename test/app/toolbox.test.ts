/*
 * Follows two pasted MCP servers through the toolbox and into a chat, in a browser against the
 * running program. The steps share one page and build on each other: the import makes the tools
 * and toolsets that later steps drag, open, run and edit, and the chat picks the toolset made for
 * the first server. After most actions the test waits for a visible text, so that the next action
 * does not run ahead of the program. In the end, the requests that the provider received show
 * whether the tool's answer reached the model.
 */
import { createRequire } from 'node:module'
import { expect, it } from 'vitest'
import { answerByEnter } from './answerByEnter.ts'
import { openWorkspace } from './storedWorkspace.ts'

/**
 * Resolves the package to an absolute path, so the server starts whatever folder the program runs
 * its commands in.
 */
const everything = createRequire(import.meta.url).resolve('@modelcontextprotocol/server-everything/dist/index.js')

it('takes pasted servers, tries them by keyboard alone, and lends them to every chat', async () => {
  const { page, provider, open } = await openWorkspace(({ addProvider, addConversation }, endpoint) => {
    addProvider(endpoint, ['m-call'])
    addConversation({ id: 'talk', title: 'Tools talk', model: 'm-call', chats: { a: [{ id: 'a1', text: 'Hi' }, { id: 'a2', parent: 'a1', text: 'Hello' }] } })
  })
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])

  await open('/toolbox')
  await page.getByText('No Tools found').waitFor()
  // One server works and the other names a command that does not exist, so that both outcomes of
  // starting a tool can be tried below. REGION comes back later as an entry in the menu of
  // environment variables.
  const servers = { mcpServers: { samples: { command: process.execPath, args: [everything, 'stdio'], env: { REGION: 'eu' } }, broken: { command: 'no-such-program', args: [] } } }
  await page.evaluate(text => navigator.clipboard.writeText(text), JSON.stringify(servers))
  // The paste goes to the page without a field being chosen first. The summary has to show before
  // Enter is pressed, or the key would have nothing to confirm.
  await page.keyboard.press('Control+V')
  await page.getByText(`samples: ${process.execPath} ${everything} stdio REGION=eu`).waitFor()
  await answerByEnter(page)
  await page.getByText('2 Tools imported successfully and corresponding toolsets auto-created.').first().waitFor()

  // The folder that is open is selected, too, but does not keep its tools from being dragged elsewhere.
  const [samples, broken, folder] = ['samples', 'broken', 'Default Tools'].map(name => page.getByRole('treeitem', { name }))
  // Both tools are selected, so dragging one has to carry the other along: the folder they came
  // from is empty only if both have left it.
  await samples!.click({ modifiers: ['Control'] })
  await broken!.click({ modifiers: ['Control'] })
  await broken!.dragTo(folder!)
  await page.getByText('This folder is empty').waitFor()
  // A drop onto a tool means its folder.
  await broken!.click({ modifiers: ['Control'] })
  // The Control-click before this takes "broken" out of the selection, so "samples" moves alone.
  // If "broken" came along to Misc, the next drop onto it would stay in Misc, and the folder would
  // not become empty again.
  await samples!.dragTo(page.getByRole('treeitem', { name: 'Misc' }))
  await page.getByText('This folder is empty').waitFor({ state: 'detached' })
  await samples!.dragTo(broken!)
  await page.getByText('This folder is empty').waitFor()
  // After a reload, the toolbox opens the folder that has tools, not the empty one.
  await page.reload()

  // The drawer of a tool opens over the list, and keeps unsaved values when the tab changes.
  await page.getByRole('button', { name: 'samples', exact: true }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Set Default Parameters' }).click()
  const drawer = page.getByRole('dialog', { name: 'samples' })
  await drawer.getByRole('button', { name: 'Add Environment Variable' }).click()
  await page.getByRole('menuitem', { name: 'REGION' }).click()
  await drawer.getByRole('button', { name: 'Add Environment Variable' }).click()
  // Types without choosing a field: the new entry has to take the focus by itself. HALF gets a
  // name but no value, which makes it a half-filled entry that must survive the change of tabs,
  // too.
  await page.keyboard.type('HALF')
  await drawer.getByText('Tool', { exact: true }).click()
  await drawer.getByText('Default Parameters').click()
  expect(await drawer.getByRole('textbox', { name: 'Name' }).evaluateAll(fields => fields.map(field => (field as HTMLInputElement).value))).toEqual(['REGION', 'HALF'])
  await drawer.getByRole('button', { name: 'Cancel' }).click()
  await page.getByRole('button', { name: 'Discard' }).click()

  // Pressing a key on an element focuses it first, so this part needs no mouse.
  await page.getByRole('button', { name: 'broken', exact: true }).press('Enter')
  await page.getByRole('button', { name: 'List broken\'s Features' }).press('Enter')
  await page.getByText('The command "no-such-program" was not found').waitFor()

  await page.getByRole('treeitem', { name: 'samples' }).press('Enter')
  await page.getByRole('button', { name: 'List samples\'s Features' }).press('Enter')
  await page.getByRole('textbox', { name: 'message' }).fill('from the console')
  await page.keyboard.press('Enter')
  // The prefix "Echo: " was not typed, so this text has to come from the tool's answer.
  await page.getByText('Echo: from the console').waitFor()

  // Leaving the tool or the page asks before it discards unsaved notes.
  await page.getByRole('textbox', { name: 'Notes' }).fill('Mine')
  await page.getByRole('treeitem', { name: 'broken' }).click()
  await page.getByRole('button', { name: 'Cancel' }).click()
  expect(await page.getByRole('textbox', { name: 'Notes' }).inputValue()).toBe('Mine')
  // A cancelled change must also leave the selection in the tree where it was, not just the text.
  await page.getByRole('treeitem', { name: 'samples', selected: true }).waitFor()
  // Listens before the reload is triggered, because Playwright dismisses dialogs by itself while
  // nobody listens. The timeout in the page lets the evaluation return before the dialog blocks
  // the page. Dismissing the dialog means staying.
  const asked = page.waitForEvent('dialog')
  await page.evaluate(() => void setTimeout(() => location.reload()))
  await (await asked).dismiss()
  expect(await page.getByRole('textbox', { name: 'Notes' }).inputValue()).toBe('Mine')
  await page.getByRole('button', { name: 'Save' }).click()
  // The save has to be finished before the next edit, since discarding goes back to the last saved
  // notes: "Not mine" becomes "Mine" again, not an empty field.
  await page.getByText('Tool updated').first().waitFor()
  await page.getByRole('textbox', { name: 'Notes' }).fill('Not mine')
  await page.getByRole('button', { name: 'Discard Changes' }).click()
  await page.getByRole('dialog', { name: 'Unsaved Changes' }).getByRole('button', { name: 'Discard' }).click()
  await expect.poll(() => page.getByRole('textbox', { name: 'Notes' }).inputValue()).toBe('Mine')
  await page.getByRole('main').getByRole('button', { name: 'More actions' }).click()
  await page.getByRole('menuitem', { name: 'Set Default Parameters' }).click()
  await page.getByRole('textbox', { name: 'Custom Arguments' }).waitFor()

  // After "Save", the page of a new live context can be left at once.
  await open('/toolbox/live-contexts/new')
  await page.getByRole('textbox', { name: 'Name' }).fill('Left')
  await page.getByPlaceholder('https://').fill('https://a.org')
  // A click by script on a disabled button does nothing, so Save must be enabled first.
  await page.getByRole('button', { name: 'Save', disabled: false }).waitFor()
  // Both clicks happen in one task of the page, with no round trip between them. Back is thus
  // pressed before an answer to the save can arrive, and a question about unsaved changes would
  // keep the address from changing.
  await page.getByRole('button', { name: 'Back', exact: true }).evaluate((back: HTMLElement) => {
    [...document.querySelectorAll('button')].find(({ textContent }) => textContent.trim() === 'Save')!.click()
    back.click()
  })
  await expect.poll(() => page.url()).toContain('/c/t/')

  await open('/c/t/talk')
  await page.getByRole('button', { name: 'Toolsets and live contexts' }).click()
  await page.getByRole('option', { name: 'samples' }).click()
  await page.keyboard.press('Escape')
  await page.getByPlaceholder('Write a message').fill('echo {"message":"from the chat"}')
  await page.keyboard.press('Enter')
  await page.getByText('Used Echo from samples').waitFor()
  // The prompt holds the words without "Echo: ", so a match means that the tool's result was sent
  // back to the model.
  expect(JSON.stringify(provider.requests.map(({ body }) => body))).toContain('Echo: from the chat')
})
