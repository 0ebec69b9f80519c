/*
 * Lets a chat of two splits search the web, with result pages that the test serves itself, and
 * follows the sources into the requests to the provider. With the search on, sources stand in the
 * prompt before the question; with it off, earlier ones move to the system message. The second
 * part needs the first, which finds the sources and leaves one out.
 */
import { expect, it, onTestFinished } from 'vitest'
import { startResultPages } from '#test/world/resultPages.ts'
import { openWorkspace } from './storedWorkspace.ts'

it('answers from result pages, and leaves out what the user has left out', async () => {
  const google = await startResultPages('google')
  onTestFinished(() => google.stop())
  const { page, provider } = await openWorkspace(({ addProvider, addConversation }, endpoint) => {
    addProvider(endpoint, ['m-ok'])
    addConversation({ id: 'talk', title: 'Talk', model: 'm-ok', chats: { a: [], b: [] } })
  }, { path: '/c/t/talk', env: { ZIDEZAREZI_ADDRESS_GOOGLE_SEARCH: google.address } })
  // Both splits are switched to syncing, so that one click on a globe is expected to show in both.
  for (const index of [0, 1])
    await page.getByRole('button', { name: 'Sync with other splits' }).nth(index).click()

  const globes = page.getByRole('button', { name: 'Real Time Data', exact: true })
  const areOn = () => globes.evaluateAll(all => all.map(globe => globe.getAttribute('aria-pressed')))
  await globes.first().click()
  const form = page.getByRole('form', { name: 'Real Time Data' })
  await form.getByText('Advanced Options').click()
  await form.getByLabel('Custom Search Query').fill('quokkas')
  await form.getByRole('button', { name: 'Use Google' }).click()
  await expect.poll(areOn).toEqual(['true', 'true'])
  // A double click leaves the web search on, and opens its settings again.
  await globes.first().dblclick()
  await form.waitFor()
  await page.keyboard.press('Escape')
  await form.waitFor({ state: 'detached' })
  await expect.poll(areOn).toEqual(['true', 'true'])

  const box = page.getByPlaceholder('Write a message').first()
  // Compares only the end of the message, because the sources come before the question.
  const promptWith = (text: string) => provider.requests.map(({ body }) => body?.messages?.at(-1).content as string | undefined).find(content => content?.endsWith(text))
  await box.fill('What do they eat?')
  await box.press('Enter')
  await expect.poll(() => promptWith('What do they eat?')).toContain('## SOURCE 1:\nWhat the first page says of quokkas.')
  const search = page.getByRole('button', { name: 'Web results' })
  await search.first().click()
  const source = page.getByRole('button', { name: 'first site: The first page on quokkas', exact: true })
  await source.click()
  await expect.poll(() => source.getAttribute('aria-pressed')).toBe('false')

  // With the web search off, the next prompt still brings the earlier sources that are not left out.
  await globes.first().click()
  await expect.poll(areOn).toEqual(['false', 'false'])
  // The button stays as long as an answer is running, so the next prompt waits for its end.
  await page.getByRole('button', { name: 'Stop' }).first().waitFor({ state: 'detached' })
  await box.fill('And where?')
  await box.press('Enter')
  await expect.poll(() => promptWith('And where?')).toBe('And where?')
  // The other split has a search of its own, with all sources, and either request may be first.
  const earlier = () => provider.requests.map(({ body }) => body?.messages).filter(messages => messages?.at(-1).content === 'And where?').map(([system]) => system.content as string)
  // Only the first split has left out the first source, so its request is the one without "first
  // page". The remaining source keeps its number 2 and does not move up to 1.
  await expect.poll(() => earlier().find(text => !text.includes('first page'))).toContain('## SOURCE 2:\nWhat the second page says of quokkas.')
})
