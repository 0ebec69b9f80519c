/*
 * Plays a first use of the program: setting up a provider, talking, branching, and finding
 * everything again after a restart. A local provider that repeats each prompt serves all tests,
 * while every test gets a home of its own. The helpers wait for the visible result of what they
 * do, so they can be called one after the other. The last test takes another way in, with a prompt
 * written before there is a provider.
 */
import type { Page } from 'playwright-core'
import type { StandIn } from '#test/world/standIn.ts'
import type { RunningProgram } from './startProgram.ts'
import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest'
import { startOpenAICompatible } from '#test/world/openaiCompatible.ts'
import { makeHome, startProgram } from './startProgram.ts'

let provider: StandIn
beforeAll(async () => provider = await startOpenAICompatible())
afterAll(() => provider.stop())

const promptBox = (page: Page) => page.getByPlaceholder('Write a message')

async function fillProviderForm(page: Page): Promise<void> {
  const form = page.getByRole('dialog')
  await form.getByRole('combobox').first().click()
  await page.getByRole('option', { name: 'OpenAI Compatible' }).click()
  await form.getByLabel('Inference Endpoint').fill(`${provider.address}/v1`)
  // The models are fetched from the endpoint, so it has to be filled in before, and there is
  // nothing to select until they have arrived.
  await form.getByRole('button', { name: 'Fetch Models' }).click()
  await form.getByText('Select all').click()
  await form.getByRole('button', { name: 'Save Provider' }).click()
}

async function addProvider(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'For work' }).click()
  await page.getByRole('button', { name: 'Or connect an AI provider' }).click()
  await fillProviderForm(page)
  await page.getByRole('button', { name: 'Get to work' }).click()
}

async function chooseModel(page: Page, name: string): Promise<void> {
  await page.locator('button[aria-haspopup="listbox"]').first().click()
  await page.getByRole('option', { name, exact: true }).click()
}

async function say(page: Page, prompt: string): Promise<void> {
  await promptBox(page).fill(prompt)
  await promptBox(page).press('Enter')
  await page.getByRole('article').getByText(`You said: ${prompt}`, { exact: true }).waitFor()
  // The text can be complete before the answer has ended; the returning Send button shows that the
  // next prompt can go out.
  await page.getByRole('button', { name: 'Send' }).waitFor()
}

async function branchPrompt(page: Page, before: string, after: string): Promise<void> {
  // The answer repeats the prompt and so matches the filter too. The first match is the prompt
  // itself, as it stands above its answer.
  const message = page.locator('[id^="message-"]').filter({ hasText: before }).first()
  await message.hover()
  await message.getByRole('button', { name: 'Extra Actions' }).click()
  await page.getByRole('menuitem', { name: 'Edit as Branch' }).click()
  await page.getByLabel('Edit Raw Markdown').fill(after)
  await page.getByRole('button', { name: 'Save as Branch' }).click()
  await page.getByRole('article').getByText(`You said: ${after}`, { exact: true }).waitFor()
}

it.each([{ width: 1440, height: 900 }, { width: 700, height: 900 }])('a newcomer adds a provider, talks, branches, and finds it all again tomorrow, $width px wide', async (viewport) => {
  // Created once, outside start, so that both runs of the program find the same stored data.
  const home = await makeHome()
  onTestFinished(home.remove)
  async function start(): Promise<RunningProgram> {
    const program = await startProgram({ home: home.home, viewport, isNewcomer: true })
    // The first run is also quit by hand below, so quit has to bear a second call.
    onTestFinished(program.quit)
    return program
  }

  const today = await start()
  await addProvider(today.page)
  await chooseModel(today.page, 'm-ok')
  await say(today.page, 'Hello there')
  await branchPrompt(today.page, 'Hello there', 'Good morning')
  const address = new URL(today.page.url()).pathname
  // The id has the 36 characters of a UUID, so the address of an unsaved chat, /c/t/new, would not
  // match.
  expect(address).toMatch(/^\/c\/t\/[\w-]{36}$/)
  expect(today.pageErrors).toEqual([])
  // The first program has to be gone before another one opens the same home.
  await today.quit()

  const { page, pageErrors } = await start()
  // Nothing was opened by hand: the program itself returns to the last conversation and to the
  // branch shown last.
  await page.getByRole('article').getByText('You said: Good morning', { exact: true }).waitFor()
  expect(new URL(page.url()).pathname).toBe(address)
  // This key switches to the neighbouring branch, which holds the original prompt; the next
  // message continues there.
  await page.keyboard.press('[')
  await page.getByRole('article').getByText('You said: Hello there', { exact: true }).waitFor()
  await say(page, 'Still there?')
  expect(pageErrors).toEqual([])
})

it('gives the focus to a prompt that waits for the first provider', async () => {
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  const { page, quit } = await startProgram({ home, isNewcomer: true })
  onTestFinished(quit)
  // Leaves the introduction without a provider, so the prompt written next cannot be answered yet.
  await page.getByRole('button', { name: 'Skip' }).click()
  await promptBox(page).fill('Hello there')
  await page.getByRole('button', { name: 'Configure Cloud Providers' }).click()
  await fillProviderForm(page)
  // Polled, because the focus moves to the prompt only after the form has been saved.
  await expect.poll(() => promptBox(page).evaluate(box => box === document.activeElement)).toBe(true)
})
