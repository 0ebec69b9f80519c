import type { Page } from 'playwright-core'
import { cpSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { makeHome, startProgram } from './startProgram.ts'
import { fillWorkspace } from './storedWorkspace.ts'

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()

async function open(home: string, path: string): Promise<Page> {
  const { page, quit } = await startProgram({ home })
  onTestFinished(quit)
  await page.goto(`${new URL(page.url()).origin}${path}`)
  return page
}

async function download(page: Page, home: string, start: () => Promise<unknown>): Promise<string> {
  const [file] = await Promise.all([page.waitForEvent('download'), start()])
  const path = join(home, file.suggestedFilename())
  await file.saveAs(path)
  return path
}

it('backs up all data, clears them, and has them again after a restore', async () => {
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  await fillWorkspace(home, ({ addConversation }) => addConversation({ id: 'talk', title: 'Talk of the town', model: 'm', chats: { a: [{ id: 'm1', text: 'Hello' }] } }))

  const before = await startProgram({ home })
  onTestFinished(before.quit)
  await before.page.goto(`${new URL(before.page.url()).origin}/settings/data`)
  const backup = await download(before.page, home, () => press(before.page, 'Export Data'))
  expect(backup).toMatch(/vorn-backup_\d{4}-\d\d-\d\d\.zip$/)
  await press(before.page, 'Clear Data')
  await before.page.getByPlaceholder(`Enter 'CLEAR' here`).fill('CLEAR')
  await press(before.page, 'Delete')
  await before.page.getByRole('dialog', { name: 'Restart Required' }).getByRole('button', { name: 'Close' }).click()
  // Nothing of the old page may reach the new data.
  await press(before.page, 'Export Data')
  await before.quit()

  const empty = await startProgram({ home })
  onTestFinished(empty.quit)
  await empty.page.waitForSelector('aside')
  expect(await empty.page.getByText('Talk of the town').count()).toBe(0)
  await empty.page.goto(`${new URL(empty.page.url()).origin}/settings/data`)
  await empty.page.locator('input[type=file]').first().setInputFiles(backup)
  await press(empty.page, 'Restore Data')
  await empty.page.getByPlaceholder(`Enter 'RESTORE' here`).fill('RESTORE')
  await press(empty.page, 'Restore')
  await empty.page.getByRole('dialog', { name: 'Restart Required' }).waitFor()
  await empty.quit()

  const page = await open(home, '/c/t/talk')
  await page.getByText('Hello').first().waitFor()
})

it('takes a workspace to an archive and back, and finds a database that was lost', async () => {
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  await fillWorkspace(home, ({ addConversation }) => addConversation({ id: 'talk', title: 'Talk', model: 'm', chats: { a: [{ id: 'm1', text: 'Hello' }] } }))
  const data = join(home, '.config/ZideZarezi/data')
  cpSync(join(data, 'workspaces/default/vorn.cloud.db'), join(data, 'old.db'))
  const page = await open(home, '/c/t/talk')
  const menu = page.getByRole('button', { name: 'Home', exact: true })
  const item = (name: string) => page.getByRole('menuitem', { name, exact: true })
  await menu.click()
  await item('Home').press('ArrowRight')
  const archive = await download(page, home, () => item('Export Workspace').click())
  expect(archive).toMatch(/default\.workspace\.zip$/)

  await menu.click()
  await item('Import Workspace...').click()
  await page.locator('input[type=file]').last().setInputFiles(archive)
  await press(page, 'Start Importing')
  await press(page, 'Switch to Workspace')
  await page.getByRole('button', { name: /^Home-\d+$/ }).waitFor()
  await page.goto(`${new URL(page.url()).origin}/c/t/talk`)
  await page.getByText('Hello').first().waitFor()

  await page.goto(`${new URL(page.url()).origin}/settings/data`)
  await press(page, 'Scan app data')
  const row = page.getByRole('row').filter({ hasText: 'old.db' })
  await row.getByText('Linked').waitFor()
})
