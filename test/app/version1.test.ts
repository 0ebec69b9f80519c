/*
 * Builds a database and a zip of attachments as version 1 would have left them, feeds both to the
 * migration page of the settings, and then looks for the results in the chat, the sidebar, the
 * prompt studio and the provider settings. The files must be complete before the program reads
 * them, so the database is closed before the page opens.
 */
import type { Page } from 'playwright-core'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { strToU8, zipSync } from 'fflate'
import { expect, it, onTestFinished } from 'vitest'
import { openOldDatabase } from '#test/world/version1.ts'
import { makeHome, startProgram } from './startProgram.ts'

/** One pixel. */
const PICTURE = Buffer.from('iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==', 'base64')

/**
 * The exact name matters, as Playwright otherwise also accepts names that merely contain the text.
 */
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()

async function openMigration(home: string): Promise<{ page: Page, pageErrors: string[], choose: (kind: 'database' | 'attachments', path: string) => Promise<void> }> {
  const { page, quit, pageErrors } = await startProgram({ home })
  onTestFinished(quit)
  await page.goto(`${new URL(page.url()).origin}/settings/data#data.studio-migration`)
  // The section has two file inputs, told apart only by their order: the database first, the
  // attachments second.
  const inputs = page.locator('[data-settings-search-id="data.studio-migration"] input[type=file]')
  return { page, pageErrors, choose: (kind, path) => inputs.nth(kind === 'database' ? 0 : 1).setInputFiles(path) }
}

it('brings conversations, prompts, providers and files of version 1', async () => {
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  const old = openOldDatabase(join(home, 'vorn.db'))
  old.addFolder('f', 'Support')
  old.addSession('s', 'f', 'Refund rules', { c: [
    { id: '1', text: 'What do we refund?', more: { attachments: JSON.stringify({ images: [{ name: 'Übersicht.png', size: 70, type: 'image/png' }] }) } },
    { id: '2', parent: '1', text: 'Everything within 30 days.' },
  ] })
  old.addPrompt('Summarise', 'Summarise this text', true)
  old.addProvider('openai', 'Work account', '[{"id":"openai::gpt-4","label":"GPT-4"}]')
  old.db.close()
  // The last entry is the kind of companion file that macOS puts into archives. It must not count
  // as an attachment.
  writeFileSync(join(home, 'attachments.zip'), zipSync({ 'attachments/Übersicht.png': PICTURE, 'attachments/notes.txt': strToU8('Notes'), '__MACOSX/attachments/._notes.txt': strToU8('x') }))

  const { page, pageErrors, choose } = await openMigration(home)
  // The wrong file comes first on purpose. It is refused with a message and has to be removed
  // before the right one is chosen.
  await choose('database', join(home, 'attachments.zip'))
  await page.getByText('This is no database of Vorn App 1.x.').waitFor()
  await press(page, 'Remove attachments.zip')
  await choose('database', join(home, 'vorn.db'))
  await page.getByText('1 in 1 folder, since March 2023').waitFor()
  await choose('attachments', join(home, 'attachments.zip'))
  await press(page, 'Migrate')
  // The 75 bytes are the picture with 70 and "Notes" with 5.
  for (const text of ['1 conversation', '1 prompt', '1 provider', '2 files, 75.0 B'])
    await page.getByText(text, { exact: true }).waitFor()

  await press(page, 'Show Project')
  await page.getByText('Everything within 30 days.').waitFor()
  await page.locator('aside').getByText('Refund rules').first().waitFor()
  await page.locator('aside').getByText('Support').waitFor()
  // A width of 1 shows that the picture's bytes were found and decoded, since an image that fails
  // to load has a width of 0.
  await expect.poll(() => page.locator('main img[src^="blob:"]').evaluateAll(pictures => pictures.some(picture => (picture as HTMLImageElement).naturalWidth === 1)), { timeout: 20_000 }).toBe(true)
  await page.goto(new URL('/prompt-studio', page.url()).href)
  await page.getByText(/^Migrated Prompts - \d+$/).first().waitFor()
  await page.goto(new URL('/settings/model-providers', page.url()).href)
  await page.getByText('Work account').first().waitFor()
  expect(pageErrors).toEqual([])
})
