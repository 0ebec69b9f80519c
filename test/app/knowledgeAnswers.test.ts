/*
 * Follows a question from the choice of a knowledge stack to the prompt that reaches the model.
 * The stack's record is written before the program starts, but its chunks are put in through the
 * running program's own calls. Two linked splits share the choice, and the provider's list of
 * requests shows what the model was given.
 */
import { expect, it, onTestFinished } from 'vitest'
import { startOpenAICompatible } from '#test/world/openaiCompatible.ts'
import { makeHome, startProgram } from './startProgram.ts'
import { fillWorkspace } from './storedWorkspace.ts'

it('looks things up in the stacks that were picked, and shows where it read them', async () => {
  const provider = await startOpenAICompatible()
  onTestFinished(provider.stop)
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  await fillWorkspace(home, ({ addProvider, addConversation, addKnowledgeStack }) => {
    addProvider(`${provider.address}/v1`, ['m-ok'])
    // Two empty chats give the two splits that are linked below.
    addConversation({ id: 'talk', title: 'Talk', model: 'm-ok', chats: { a: [], b: [] } })
    addKnowledgeStack({ id: 'harbour', title: 'Harbour', chunks: 2, querySettings: { searchType: 'keyword' } })
    addKnowledgeStack({ id: 'draft', title: 'Draft', chunks: 0 })
  })
  const { page, quit } = await startProgram({ home, viewport: { width: 2200, height: 900 } })
  onTestFinished(quit)
  // The order matters: the database must exist before the document, and the chunks need the id
  // that the document got. They carry no vectors, so only a keyword search can find them, as the
  // stack's settings ask. Two chunks go in, as many as the stack's record claims.
  await page.evaluate(async () => {
    const ofStack = { knowledgeStackId: 'harbour', workspaceSlug: 'default' }
    const { sendAndReceive: ask } = desktopApi!
    await ask('knowledgeStackV2SqliteVec:createDb', { ...ofStack, vectorDimensions: 2 })
    const documentId = await ask('knowledgeStackV2SqliteVec:upsertDocument', { ...ofStack, document: { itemId: 'times', documentType: 'file', documentMetadata: { fileName: 'times.md' } } })
    await ask('knowledgeStackV2SqliteVec:batchInsertChunks', { ...ofStack, documentId, chunks: ['The ferry leaves at 06:40.', 'The cat is called Brimble.'].map((chunkText, chunkOrder) => ({ id: `c${chunkOrder}`, chunkText, chunkOrder })) })
  })
  await page.goto(`${new URL(page.url()).origin}/c/t/talk`)
  for (const index of [0, 1])
    await page.getByRole('button', { name: 'Sync with other splits' }).nth(index).click()

  // By the keyboard alone. The stack that is not ready is passed over.
  const buttons = page.locator('[id^="split-"]').getByRole('button', { name: /^Knowledge Stacks/ })
  await buttons.first().press('Enter')
  await page.getByRole('option', { name: /^Draft/ }).waitFor()
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await page.getByText('Keyword search, 15 chunks, as set in Harbour').waitFor()
  await page.keyboard.press('Escape')
  // The stack was picked in the first split only; the link must carry it to the second, so both
  // buttons count 1.
  await expect.poll(() => buttons.allInnerTexts()).toEqual(['1', '1'])

  const box = page.getByPlaceholder('Write a message').first()
  // The word occurs in one of the two chunks, the one with the time that the prompt must hold.
  await box.fill('ferry')
  await box.press('Enter')
  await page.getByRole('button', { name: 'Knowledge', exact: true }).first().click()
  await page.getByRole('button', { name: 'times.md' }).waitFor()
  await page.getByText('Searched for “ferry”').waitFor()
  // The sources show before the model is asked.
  const prompts = () => provider.requests.map(({ body }) => body?.messages?.at(-1).content as string | undefined)
  // The chunk has to come before the question, and the question must end the message. The list is
  // read anew on each try, because the request arrives some time after the sources show.
  await expect.poll(prompts, { timeout: 20_000 }).toContainEqual(expect.stringMatching(/<CHUNK source="Harbour"[\s\S]+06:40[\s\S]+ferry$/))
})
