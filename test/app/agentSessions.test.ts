/*
 * Drives the running program through work with a coding agent named opencode, which installAgent
 * puts in place before each start. The first test follows one session through a permission
 * request, two reloads, the answer and the agent's death, and then resumes an older session in a
 * second split. The second test looks at the disk instead of the page: it counts the lines in the
 * notes files to see which folder each turn wrote to. Both work in the home folder and register
 * quit as soon as the program runs, so a failing step still closes it.
 */
import { globSync, mkdirSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { installAgent } from '#test/desktop/agentsClient.ts'
import { rememberAgentFolder } from './agentFolder.ts'
import { startProgram } from './startProgram.ts'

it('works with a coding agent: it asks, waits while one is elsewhere, goes on after a reload, and may die', async () => {
  const folder = join(homedir(), 'project')
  // Without the recursive option this throws if the folder exists, so the test needs a home folder
  // that has no project in it yet.
  mkdirSync(folder)
  installAgent('opencode')
  const { page, pageErrors, quit } = await startProgram({ home: homedir() })
  onTestFinished(quit)
  const composer = page.getByRole('textbox', { name: 'Message' })
  // Looks within articles only, because a prompt's text can also stand in the list of sessions, as
  // 'ask' does.
  const said = (text: string) => page.locator('article').getByText(text)
  const send = async (text: string) => {
    await composer.fill(text)
    await composer.press('Enter')
  }
  const open = async (kind: string) => {
    await page.getByRole('button', { name: 'More ways to start' }).click()
    await page.getByRole('menuitem', { name: kind }).click()
  }
  await rememberAgentFolder(page, folder)
  await open('New Agent Session')
  await page.getByText('project').first().waitFor()

  await send('ask')
  await page.getByText('rm -rf node_modules').first().waitFor()
  // Kept so that the click on the session's row can be shown to lead back to this same session and
  // not to a new one.
  const address = page.url()
  await open('New Conversation')
  await page.getByRole('treeitem', { name: 'ask' }).first().click()
  await expect.poll(() => page.url()).toBe(address)
  // After a reload, the agent still waits for the user's answer.
  await page.reload()
  await page.getByRole('button', { name: 'Allow Once' }).waitFor()
  // Both rows of the session show the request, also the row under the pointer.
  await expect.poll(() => page.getByRole('treeitem').getByRole('status', { name: 'Permission Request' }).count()).toBe(2)
  // No key allows a request that the changes hide.
  await page.setViewportSize({ width: 900, height: 900 })
  await page.getByRole('button', { name: 'Workspace Git Diff' }).click()
  // Waits out the reading time first. Otherwise Enter might be ignored for coming too early, and
  // the test would not show that a hidden request ignores it.
  await page.waitForTimeout(600)
  await page.keyboard.press('Enter')
  await page.getByRole('complementary', { name: 'Workspace Git Diff' }).getByRole('button', { name: 'Permission Request' }).click()
  // A click counts only once the user has had time to read the request.
  await page.waitForTimeout(600)
  await page.getByRole('button', { name: 'Allow Once' }).click()
  await said('yes').waitFor()
  await page.getByRole('button', { name: 'Send', exact: true }).waitFor()

  // The desktop process has kept the session.
  await page.reload()
  await said('yes').waitFor()
  await send('greet')
  await said('Grüße').waitFor()
  // Checked before the agent is made to die, so this covers the page errors up to here and none
  // that its death may bring.
  expect(pageErrors).toEqual([])

  await send('die')
  await said('Out of ideas').waitFor()
  await page.getByRole('button', { name: 'Send', exact: true }).waitFor()

  // A session that only the agent has stored opens in a second split.
  await page.getByRole('button', { name: 'Split Options' }).click()
  await page.getByRole('menuitem', { name: 'Resume a previous session' }).click()
  await page.getByRole('button', { name: 'Session old' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Trust folder' }).click()
  // The index counts from 0, so this is the second split. The match is exact because "no" is also
  // a part of many longer words.
  await page.locator('section[id^="split-"]').nth(1).locator('article').getByText('no', { exact: true }).waitFor()
})

it('writes into a folder of its own in a copy of the workspace', async () => {
  installAgent('opencode')
  const { page, quit } = await startProgram({ home: homedir() })
  onTestFinished(quit)
  const composer = page.getByRole('textbox', { name: 'Message' })
  const item = (name: string) => page.getByRole('menuitem', { name, exact: true })
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  /** The agent adds two lines to its notes. */
  async function edit(): Promise<void> {
    await composer.fill('edit')
    await composer.press('Enter')
    // Stop has to be seen first: Send is still there from before the turn, and waiting for it
    // alone could succeed before the agent has begun.
    await page.getByRole('button', { name: 'Stop' }).waitFor()
    await page.getByRole('button', { name: 'Send', exact: true }).waitFor()
  }
  // Gives one number for each session folder that has notes. A text that ends with a line break
  // splits into one part more than it has lines: "a\nb\n" gives three parts, so 2.
  const notes = () => globSync(join(homedir(), '.config/ZideZarezi/agents/sessions/opencode/*/notes.txt')).map(path => readFileSync(path, 'utf8').split('\n').length - 1)
  await page.goto(new URL('/c/t/new?t=cd', page.url()).href)
  await edit()
  expect(notes()).toEqual([2])
  const { pathname } = new URL(page.url())

  await press('Home')
  await item('Home').press('ArrowRight')
  // The wait for the download starts before the click, so a quick download cannot be missed.
  const [archive] = await Promise.all([page.waitForEvent('download'), item('Export Workspace').click()])
  const path = join(homedir(), 'home.zip')
  await archive.saveAs(path)
  await press('Home')
  await item('Import Workspace...').click()
  await page.locator('input[type=file]').last().setInputFiles(path)
  await press('Start Importing')
  await press('Switch to Workspace')
  await page.getByRole('button', { name: /^Home-\d+$/ }).waitFor()
  await page.goto(new URL(pathname, page.url()).href)
  await edit()
  // Two folders with two lines each. Had the copy gone on in the first folder, the result would be
  // [4].
  expect(notes()).toEqual([2, 2])
})
