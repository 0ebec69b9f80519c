import { mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { installAgent } from '#test/desktop/agentsClient.ts'
import { rememberAgentFolder } from './agentFolder.ts'
import { startProgram } from './startProgram.ts'

it('works with a coding agent: it asks, waits while one is elsewhere, goes on after a reload, and may die', async () => {
  const folder = join(homedir(), 'project')
  mkdirSync(folder)
  installAgent('opencode')
  const { page, pageErrors, quit } = await startProgram({ home: homedir() })
  onTestFinished(quit)
  const composer = page.getByRole('textbox', { name: 'Message' })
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
  const address = page.url()
  await open('New Conversation')
  await page.getByRole('treeitem', { name: 'ask' }).first().click()
  await expect.poll(() => page.url()).toBe(address)
  await page.getByRole('button', { name: 'Allow Once' }).waitFor()
  // Who clicks at once has not read the question.
  await page.waitForTimeout(600)
  await page.getByRole('button', { name: 'Allow Once' }).click()
  await said('yes').waitFor()
  await page.getByRole('button', { name: 'Send', exact: true }).waitFor()

  // The desktop process has kept the session.
  await page.reload()
  await said('yes').waitFor()
  await send('greet')
  await said('Grüße').waitFor()
  expect(pageErrors).toEqual([])

  await send('die')
  await said('Out of ideas').waitFor()
  await page.getByRole('button', { name: 'Send', exact: true }).waitFor()

  // What the agent remembers by itself opens beside it.
  await page.getByRole('button', { name: 'Split Options' }).click()
  await page.getByRole('menuitem', { name: 'Resume a previous session' }).click()
  await page.getByRole('button', { name: 'Session old' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Trust folder' }).click()
  await page.locator('section[id^="split-"]').nth(1).locator('article').getByText('no', { exact: true }).waitFor()
})
