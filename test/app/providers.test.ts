/*
 * Drives the settings for model providers through the program's own pages, with a local server
 * standing in for an OpenAI-compatible one. The first test starts from a new home folder, sets a
 * passphrase, saves a provider, then locks and unlocks the workspace. Its steps build on each
 * other, so their order matters. The second opens a workspace that already holds a provider and
 * changes its address.
 */
import type { Page } from 'playwright-core'
import type { StandIn } from '#test/world/standIn.ts'
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { startOpenAICompatible } from '#test/world/openaiCompatible.ts'
import { makeHome, startProgram } from './startProgram.ts'
import { openWorkspace } from './storedWorkspace.ts'

const KEY = 'sk-never-on-disk'
const PASSPHRASE = 'correct horse battery'

let server: StandIn
beforeAll(async () => server = await startOpenAICompatible())
afterAll(() => server.stop())

const open = (page: Page, section: string) => page.getByText(section, { exact: true }).first().click()
async function editProvider(page: Page) {
  await page.getByRole('button', { name: 'Provider actions' }).click()
  await page.getByRole('menuitem', { name: 'Edit' }).click()
}

/**
 * Reads buffers instead of strings, so binary files are searched as well. A buffer looks for the
 * UTF-8 bytes of the text, so a compressed or otherwise encoded copy does not count as a match.
 */
async function filesWith(text: string, folder: string): Promise<string[]> {
  const files = (await readdir(folder, { recursive: true, withFileTypes: true })).filter(entry => entry.isFile()).map(entry => join(entry.parentPath, entry.name))
  const contents = await Promise.all(files.map(file => readFile(file)))
  return files.filter((_, index) => contents[index]!.includes(text))
}

it('keeps the key of a provider from the disk, and from a screen that is locked', async () => {
  const { home, remove } = await makeHome()
  const { page, quit } = await startProgram({ home })
  try {
    await open(page, 'Settings')
    await page.getByRole('button', { name: 'Set up' }).click()
    // The inputs get the same passphrase, so a field that asks for it again agrees with the first.
    for (const field of await page.getByRole('dialog').locator('input').all())
      await field.fill(PASSPHRASE)
    await page.getByRole('dialog').getByRole('button', { name: 'Set Passphrase' }).click()
    await page.getByRole('dialog').waitFor({ state: 'detached' })

    await open(page, 'Model Providers')
    await page.getByRole('button', { name: 'Add Provider' }).click()
    const form = page.getByRole('dialog')
    await form.getByRole('combobox').first().click()
    await page.getByRole('option', { name: 'OpenAI Compatible' }).click()
    await form.getByLabel('API Key').fill(KEY)
    // Saved without an address on purpose: the form has to refuse, stay open and keep the key for
    // the steps below.
    await form.getByRole('button', { name: 'Save Provider' }).click()
    await form.getByText('Enter a full address that starts with http').waitFor()
    await form.getByLabel('Inference Endpoint').fill(`${server.address}/v1`)
    await form.getByRole('checkbox', { name: 'm-ok' }).click()
    // A model that was typed in but not added is saved all the same.
    await form.getByRole('button', { name: 'Add Custom Model' }).first().click()
    await form.getByLabel('Model ID').fill('hand-made')
    // Runs inside the page because a click by Playwright waits until the button stops moving,
    // which would miss the moment this is about.
    await form.getByRole('button', { name: 'Save Provider' }).evaluate(async (button: HTMLElement) => {
      button.click()
      // The second click of a double click lands while the drawer slides away.
      while (button.closest<HTMLElement>('[role="dialog"]')?.dataset.state === 'open')
        await new Promise(requestAnimationFrame)
      button.click()
    })
    await form.waitFor({ state: 'detached' })
    // Two are the ticked m-ok and the typed hand-made. The single actions button below shows that
    // the second click saved no second provider.
    await page.getByText('2 Models', { exact: true }).waitFor()
    expect(await page.getByRole('button', { name: 'Provider actions' }).count()).toBe(1)
    expect(await filesWith(KEY, home)).toEqual([])

    await open(page, 'General')
    await page.locator('[data-settings-search-id="general.workspace-lock"] button').click()
    await page.getByRole('menuitem', { name: /^Lock/ }).click()
    await page.getByText('Home is locked').waitFor()
    // Counts once without waiting, so it has to follow the wait for the lock notice.
    expect(await page.getByText('Model Providers').count()).toBe(0)

    await page.getByPlaceholder('Passphrase').fill(PASSPHRASE)
    await page.keyboard.press('Enter')
    await open(page, 'Model Providers')
    await editProvider(page)
    // A locator searches anew at each use, so `form` now means the drawer just opened, not the one
    // that was closed.
    await expect.poll(() => form.getByLabel('API Key').inputValue()).toBe(KEY)
    expect(await form.getByLabel('Provider Name').inputValue()).toBe('OpenAI Compatible')
  }
  finally {
    // Quits first, so the program no longer uses the folder while it is removed.
    await quit()
    await remove()
  }
})

it('lets a provider follow its server that is no longer offered for new ones', async () => {
  const { page } = await openWorkspace(writer => writer.addProvider('http://127.0.0.1:9?token=old', ['m'], 'vornPelloreProxy'), { path: '/settings/model-providers' })
  const form = page.getByRole('dialog')
  await editProvider(page)
  await form.getByLabel('Inference Endpoint').fill('http://127.0.0.1:10?token=new')
  await form.getByRole('button', { name: 'Save Provider' }).click()
  await form.waitFor({ state: 'detached' })
  await editProvider(page)
  await expect.poll(() => form.getByLabel('Inference Endpoint').inputValue()).toBe('http://127.0.0.1:10?token=new')
})
