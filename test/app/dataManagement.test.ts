import type { Page } from 'playwright-core'
import { cpSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { makeHome, startProgram } from './startProgram.ts'
import { fillWorkspace } from './storedWorkspace.ts'

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()
/** What the page keeps outside the database. */
const storage = (page: Page) => page.evaluate(() => JSON.stringify({ ...localStorage, ...sessionStorage }))
const composer = (page: Page) => page.getByPlaceholder('Write a message')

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

  // Data copied from an older version may still name the original's workspace folders, so clearing names these before it deletes them.
  const data = join(home, '.config/ZideZarezi/data')
  cpSync(join(data, 'workspaces/default'), join(home, 'disk/work'), { recursive: true })
  writeFileSync(join(data, 'workspace-locations.json'), JSON.stringify({ work: { parentPath: join(home, 'disk') } }))
  const page = await open(home, '/')
  await composer(page).fill('Not sent yet')
  await page.goto(new URL('/settings/data', page.url()).href)
  const restartDialog = page.getByRole('dialog', { name: 'Restart Required' })
  const backup = await download(page, home, () => press(page, 'Export Data'))
  expect(backup).toMatch(/vorn-backup_\d{4}-\d\d-\d\d\.zip$/)
  await page.evaluate(() => localStorage.setItem('agentMode.recentFolders', '["/clients/anna"]'))
  await press(page, 'Clear Data')
  await page.getByText(`These workspace folders will be deleted, too: ${join(home, 'disk/work')}.`).waitFor()
  await page.getByPlaceholder(`Enter 'CLEAR' here`).fill('CLEAR')
  await press(page, 'Delete')
  await restartDialog.getByRole('button', { name: 'Close' }).click()
  // The page from before the clearing must not write into the new data.
  await press(page, 'Export Data')

  await page.goto(new URL('/', page.url()).href)
  expect(await composer(page).inputValue()).toBe('')
  expect(await storage(page)).not.toMatch(/anna|Not sent/)
  expect(await page.getByText('Talk of the town').count()).toBe(0)
  await page.goto(new URL('/settings/data', page.url()).href)
  await page.locator('input[type=file]').first().setInputFiles(backup)
  await press(page, 'Restore Data')
  await page.getByPlaceholder(`Enter 'RESTORE' here`).fill('RESTORE')
  await press(page, 'Restore')
  await restartDialog.waitFor()
  await page.goto(new URL('/c/t/talk', page.url()).href)
  await page.getByText('Hello').first().waitFor()
})

it('takes a workspace to an archive and back, and finds a database that was lost', async () => {
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  await fillWorkspace(home, ({ addConversation }) => addConversation({ id: 'talk', title: 'Talk', model: 'm', chats: { a: [{ id: 'm1', text: 'Hello' }] } }))
  const data = join(home, '.config/ZideZarezi/data')
  cpSync(join(data, 'workspaces/default/vorn.cloud.db'), join(data, 'old.db'))
  cpSync(join(data, 'old.db'), join(home, 'disk/older.db'))
  const page = await open(home, '/c/t/talk')
  await composer(page).fill('For Home alone')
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
  expect(await composer(page).inputValue()).toBe('')

  await page.goto(`${new URL(page.url()).origin}/settings/data`)
  await press(page, 'Scan app data')
  const row = page.getByRole('row').filter({ hasText: 'old.db' })
  await row.getByText('Linked').waitFor()
  // Without a display there is no dialog: the folder is typed.
  await press(page, 'Scan a folder...')
  await page.getByRole('textbox', { name: 'Paths' }).fill(join(home, 'disk'))
  await press(page, 'Save')
  await page.getByRole('row').filter({ hasText: 'older.db' }).waitFor()
  await press(page, 'Scan app data')
  // The found database may be the Home of an older computer, and must not replace today's Home.
  await row.getByRole('button', { name: 'Import as new workspace' }).click()
  await page.getByText('Workspace imported', { exact: true }).first().waitFor()

  await page.goto(`${new URL(page.url()).origin}/c/t/talk`)
  await composer(page).fill('The son is disinherited')
  await expect.poll(() => storage(page)).toContain('disinherited')
  const opened = page.getByRole('button', { name: /^Home-\d+$/ })
  const name = (await opened.textContent())!.trim()
  await opened.click()
  await item(name).press('ArrowRight')
  await item('Delete Workspace...').click()
  await press(page, 'Delete')
  await page.getByText('Home is now the active workspace').first().waitFor()
  expect(await storage(page)).not.toContain('disinherited')
})
