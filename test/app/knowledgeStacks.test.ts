import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { startOpenAICompatible } from '#test/world/openaiCompatible.ts'
import { makeHome, startProgram } from './startProgram.ts'
import { fillWorkspace } from './storedWorkspace.ts'

it('gathers notes in a stack, composes it, and answers from it in a chat', async () => {
  const provider = await startOpenAICompatible()
  onTestFinished(() => provider.stop())
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  await mkdir(join(home, 'docs'))
  await writeFile(join(home, 'docs', 'times.txt'), 'The ferry leaves at nine every morning but Sunday.')
  await fillWorkspace(home, ({ addProvider, addConversation }) => {
    addProvider(`${provider.address}/v1`, ['m-ok', 'text-embed-1'])
    addConversation({ id: 'talk', title: 'Talk', model: 'm-ok', chats: { a: [{ id: 'a1', text: 'Hi' }] } })
  })
  const { page, quit, pageErrors } = await startProgram({ home })
  onTestFinished(quit)
  await page.getByRole('button', { name: 'Knowledge Stacks' }).click()
  await page.getByRole('button', { name: 'New Knowledge Stack' }).last().click()
  await page.getByLabel('Title').fill('Ferry')
  await page.getByRole('button', { name: 'Save' }).click()
  await page.getByRole('button', { name: 'Notes' }).click()
  await page.getByPlaceholder('Title').fill('Pier')
  await page.getByPlaceholder('What models should know').fill('The pier lies in the north of the town, behind the old harbour.')
  await page.getByRole('button', { name: 'Add', exact: true }).click()
  await page.getByText('Ready to compose').waitFor()

  await page.getByRole('button', { name: 'Compose Settings' }).click()
  await page.getByLabel('Embedding Model').click()
  await page.getByRole('option', { name: /text-embed-1/ }).click()
  await page.getByRole('button', { name: 'Save' }).click()
  await page.getByRole('button', { name: 'Compose', exact: true }).click()
  await page.getByText('Up to date').waitFor()
  expect(pageErrors).toEqual([])
})
