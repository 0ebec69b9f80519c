import { mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { installAgent } from '#test/desktop/agentsClient.ts'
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
  await page.evaluate(path => localStorage.setItem('agentMode.recentFolders', JSON.stringify([path])), folder)
  await open('New Agent Session')
  await page.getByText('project').first().waitFor()

  await send('ask')
  await page.getByText('rm -rf node_modules').first().waitFor()
  const address = page.url()
  await open('New Conversation')
  await page.getByRole('treeitem', { name: 'ask' }).first().click()
  await expect.poll(() => page.url()).toBe(address)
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
})
