/*
 * Leads a knowledge stack through its whole life: notes, web pages and a file are gathered,
 * composed into chunks, cloned, exported, deleted, imported and at last used in a chat. The
 * sources are taken away on the way, the web site after its page was read and the file after it
 * was copied, so the later steps can only work from what the stack itself keeps. Each part builds
 * on the stacks that the part before has left.
 */
import { mkdir, readdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { startOpenAICompatible } from '#test/world/openaiCompatible.ts'
import { startWebPages } from '#test/world/webPages.ts'
import { makeHome, startProgram } from './startProgram.ts'
import { fillWorkspace } from './storedWorkspace.ts'

it('gathers sources in a stack, composes it, and finds them again after a way through an archive', async () => {
  const provider = await startOpenAICompatible()
  onTestFinished(() => provider.stop())
  const site = await startWebPages()
  // The site is also stopped midway, so its stop is called a second time here.
  onTestFinished(() => site.stop())
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  await mkdir(join(home, 'docs'))
  // The script stands for text that must not become knowledge: the last look into the chunks
  // searches for "track(" and must find nothing.
  await writeFile(join(home, 'docs', 'times.html'), `<script>track("page")</script><p>The ferry leaves at nine every morning but Sunday. ${'It takes the mail along. '.repeat(20)}</p>`)
  await fillWorkspace(home, ({ addProvider, addConversation }) => {
    addProvider(`${provider.address}/v1`, ['m-ok', 'text-embed-1'])
    addConversation({ id: 'talk', title: 'Talk about piers', model: 'm-ok', chats: { a: [{ id: 'a1', text: 'Hi' }] } })
  })
  const { page, quit, pageErrors } = await startProgram({ home })
  onTestFinished(quit)
  const chooseFromMenu = async (menu: string, entry: string) => {
    await page.getByRole('button', { name: menu }).click()
    await page.getByRole('menuitem', { name: entry }).click()
  }
  // Without a display the places are typed.
  const typePath = async (path: string, save = 'Save') => {
    await page.getByLabel('Paths').fill(path)
    await page.getByRole('dialog').getByRole('button', { name: save }).click()
  }

  await page.getByRole('navigation').getByRole('button', { name: 'Knowledge Stacks' }).click()
  const create = () => page.getByRole('button', { name: 'New Knowledge Stack' }).last().click()
  const noteField = page.getByPlaceholder('What models should know')
  await create()
  // This first stack exists to be thrown away. Its note must not turn up in the next new stack,
  // whose note field is checked for that.
  await page.getByRole('button', { name: 'Add Note' }).click()
  await noteField.fill('For a stack that is dropped')
  await page.getByRole('button', { name: 'Discard Changes' }).click()
  await page.getByRole('dialog', { name: 'Unsaved Changes' }).getByRole('button', { name: 'Discard' }).click()
  await create()
  await page.getByLabel('Title').fill('Ferry')
  await page.getByRole('button', { name: 'Notes' }).click()
  expect(await noteField.inputValue()).toBe('')
  await page.getByPlaceholder('Title').fill('Pier')
  await page.getByPlaceholder('What models should know').fill('The pier lies in the north of the town, behind the old harbour.')
  await page.getByRole('button', { name: 'Add', exact: true }).click()
  await page.getByText('Pier', { exact: true }).waitFor()
  // An unsaved stack survives a reload.
  await page.reload()
  await page.getByText('Pier', { exact: true }).waitFor()
  // A note that was typed but not added is saved with the stack, too.
  await page.getByRole('button', { name: 'Add Note' }).click()
  await page.getByPlaceholder('What models should know').fill('Typed and not added')
  await page.getByRole('button', { name: 'Add Web Pages' }).click()
  await page.getByPlaceholder('https://').fill('nowhere')
  await page.getByRole('button', { name: 'Save' }).click()
  await page.getByRole('alert').waitFor()
  // Each dropped link that cannot be read stays in the field, with its reason.
  const dataTransfer = await page.evaluateHandle(() => new DataTransfer())
  // The two links stand in a sentence, so the page must pick them out of the text. Both fail,
  // which makes two alerts.
  await dataTransfer.evaluate((data, text) => data.setData('text/plain', text), `${site.address}/refused and ${site.address}/nowhere`)
  await page.locator('section', { has: page.getByRole('button', { name: 'Add Web Pages' }) }).last().dispatchEvent('drop', { dataTransfer })
  await expect.poll(() => page.getByRole('alert').count()).toBe(2)
  // Filling replaces the whole field, so the two refused links are gone before saving.
  await page.getByPlaceholder('https://').fill(`${site.address}/diet/article`)
  await page.getByRole('button', { name: 'Save' }).click()
  await page.getByText('Ready to compose').waitFor()
  await page.getByText('Quokka diet').waitFor()
  // From here the article can no longer be fetched; composing has to use what was read before.
  await site.stop()
  await page.getByText('Typed and not added').first().waitFor()
  await page.getByText('The pier lies in the north').click()
  await noteField.fill('The pier has moved.')
  // Leaving with Escape keeps the edit as a draft. The list goes on showing the old text, which is
  // why the same words find the note again, and opening it brings back the new text. Only Cancel
  // drops the draft.
  await page.keyboard.press('Escape')
  await page.getByText('Not saved yet').waitFor()
  await page.getByText('The pier lies in the north').click()
  expect(await noteField.inputValue()).toBe('The pier has moved.')
  await page.getByRole('button', { name: 'Cancel' }).click()
  await expect.poll(() => page.getByText('Not saved yet').count()).toBe(0)

  await page.getByRole('button', { name: 'Browse Files' }).click()
  await typePath(join(home, 'docs', 'times.html'))
  await page.getByText('times.html').first().hover()
  await chooseFromMenu('Actions for times.html', 'Follow Changes...')
  await page.getByRole('radio', { name: /^Static/ }).click()
  await page.getByRole('button', { name: 'Apply' }).click()
  // The dialog must be closed, and the settings with it, before the copy is looked for.
  await expect.poll(() => page.getByRole('dialog').count()).toBe(0)
  // Waits until the stack has its own copy of the file.
  await expect.poll(async () => (await readdir(home, { recursive: true })).filter(path => path.endsWith('_times.html'))).toHaveLength(1)
  // The original may only go once the copy is there. The search for "_times.html" cannot be met by
  // the original, whose path ends in "docs/times.html".
  await rm(join(home, 'docs'), { recursive: true })

  await page.getByRole('button', { name: 'Compose Settings' }).click()
  await page.getByLabel('Embedding Model').click()
  await page.getByRole('option', { name: /text-embed-1/ }).click()
  await page.getByRole('button', { name: 'Save' }).click()
  // The second click must neither begin another run nor bring up the message that one is under
  // way.
  await page.getByRole('button', { name: 'Compose', exact: true }).dblclick()
  // Four sources are in the stack by now, two notes, the article and the file; the links that
  // failed add nothing.
  await page.getByText('Chats can search 4 chunks').waitFor()
  expect(await page.getByText('is being composed already').count()).toBe(0)

  await chooseFromMenu('Stack actions', 'Clone Knowledge Stack...')
  await page.getByRole('button', { name: 'Clone', exact: true }).click()
  // The clone must be the selected stack, because the actions that follow work on the selection.
  // It has its chunks without being composed again.
  await page.getByRole('treeitem', { name: 'Copy of Ferry' }).and(page.locator('[aria-selected=true]')).waitFor()
  await page.getByText('Chats can search 4 chunks').waitFor()

  const archive = join(home, 'ferry.vornks')
  await chooseFromMenu('Stack actions', 'Export...')
  await typePath(archive)
  await page.getByText(`Exported to ${archive}`).last().waitFor()
  // This deletes the clone, not the first stack. When "Copy of Ferry" is clicked after the import,
  // it can only have come from the archive.
  await chooseFromMenu('Stack actions', 'Delete Knowledge Stack...')
  await page.getByRole('button', { name: 'Delete', exact: true }).click()
  await page.getByRole('button', { name: 'Discard' }).click()
  await chooseFromMenu('More actions', 'Import Knowledge Stacks...')
  await typePath(archive)
  await page.getByText('One stack imported').last().waitFor()
  await page.getByRole('treeitem', { name: 'Copy of Ferry' }).click()
  await chooseFromMenu('Stack actions', 'Chunks Console...')
  // The sentence searched for stood in the file that was removed from the disk, so finding it
  // shows that the text itself went through the archive.
  await page.getByPlaceholder('Ask this stack...').fill('When does the ferry leave?')
  await page.keyboard.press('Enter')
  await page.getByText('The ferry leaves at nine every morning but Sunday.').waitFor()
  expect(await page.getByText('track(').count()).toBe(0)

  await page.getByRole('button', { name: 'Back', exact: true }).click()
  await page.getByRole('treeitem', { name: 'Talk about piers' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Add to Knowledge Stack...' }).click()
  await page.getByLabel('New Knowledge Stack').fill('Talks')
  await page.getByRole('button', { name: 'Create' }).click()
  await page.getByRole('button', { name: 'Add', exact: true }).click()
  await page.getByText('"Talk about piers" is now in "Talks".').last().waitFor()

  // The user may leave right after saving, and the next new stack begins empty.
  await page.getByRole('navigation').getByRole('button', { name: 'Knowledge Stacks' }).click()
  await create()
  await page.getByLabel('Title').fill('Boats')
  // Both clicks happen in one go inside the page. Two clicks from the test would leave a pause
  // between them in which the saving might finish, and leaving too early would go untested.
  // Playwright's locators do not exist there, hence the search by text.
  await page.getByRole('button', { name: 'Back', exact: true }).evaluate((back: HTMLElement) => {
    [...document.querySelectorAll('button')].find(({ textContent }) => textContent.trim() === 'Save')!.click()
    back.click()
  })
  await page.getByText('Knowledge Stack changes saved.').last().waitFor()
  await page.getByRole('treeitem', { name: 'Talk about piers' }).waitFor()
  await page.getByRole('navigation').getByRole('button', { name: 'Knowledge Stacks' }).click()
  await create()
  // The title just saved as "Boats" must not be left over in the form.
  expect(await page.getByLabel('Title').inputValue()).toBe('')

  // A chat that the stack has begun keeps it with a question that waits.
  await page.getByRole('treeitem', { name: 'Copy of Ferry' }).click()
  // Nothing is sent yet: the chat exists with its stack and an unsent question, and both must
  // outlast the reload.
  await page.getByRole('button', { name: 'Use in chat' }).click()
  const composer = page.getByPlaceholder('Write a message')
  await composer.fill('When does the ferry leave?')
  await page.reload()
  await expect.poll(() => composer.inputValue()).toBe('When does the ferry leave?')
  await composer.press('Enter')
  // Requests without messages, such as those for embeddings, are passed over. The newest of the
  // others must hold text from the file, which shows that the stack is still attached after the
  // reload.
  await expect.poll(() => JSON.stringify(provider.requests.findLast(({ body }) => body?.messages)?.body)).toContain('nine every morning')
  expect(pageErrors).toEqual([])
})
