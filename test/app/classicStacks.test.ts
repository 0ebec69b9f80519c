/*
 * Starts the whole program on a prepared home and follows one knowledge stack from a classic store
 * through a chat, its migration and its composing, to a second chat. The test provider keeps each
 * request, and the assertions read the last chat prompt from there, so they see what the model
 * gets and not just what the page shows. The workspace, the vectors and the source files have to
 * be on disk before the program starts. Between the steps, the test also looks at the directories
 * to see what migrating and composing leave behind.
 */
import { mkdir, readdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { makeClassicStore } from '#test/world/classicStore.ts'
import { startOpenAICompatible, vectorOf } from '#test/world/openaiCompatible.ts'
import { makeHome, startProgram } from './startProgram.ts'
import { fillWorkspace } from './storedWorkspace.ts'

const FERRY = 'The ferry leaves at 06:40.'
const CAT = 'The cat is called Brimble.'

it('answers from a stack of an older version as it is, and from its sources once it was migrated', async () => {
  const provider = await startOpenAICompatible()
  onTestFinished(provider.stop)
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  const database = await fillWorkspace(home, ({ addProvider, addConversation, addKnowledgeStack }) => {
    addProvider(`${provider.address}/v1`, ['m-ok', 'text-embed-1'])
    addConversation({ id: 'talk', title: 'Talk', model: 'm-ok', chats: { a: [] } })
    addKnowledgeStack({
      id: 'harbour',
      title: 'Harbour',
      chunks: 2,
      embeddingModel: 'text-embed-1',
      querySettings: { similarityThreshold: 0 },
      // The paths still hold the workspace's earlier name.
      files: [
        { id: 'times', name: 'times.txt', path: '/away/times.txt', opfsPath: 'workspaces/earlier/knowledge-stack-items/times', processingStatus: 'completed' },
        { id: 'gone', name: 'gone.txt', path: join(home, 'gone.txt'), loadMode: 'dynamic', opfsPath: 'workspaces/earlier/knowledge-stack-items/gone', processingStatus: 'completed' },
      ],
      notes: [{ id: 'cat', type: 'note', title: 'Cat', content: CAT, processingStatus: 'lockedTemporary' }],
      extras: {},
    })
    // This stack shares the file times with Harbour, so that file has to outlive the composing of
    // Harbour. Its second file has no opfsPath and the test writes nothing for it, which makes it
    // the 1 source that cannot be read any more.
    addKnowledgeStack({ id: 'copy', title: 'Copy', chunks: 1, files: [{ id: 'times', name: 'times.txt', path: '/away/times.txt', opfsPath: 'workspaces/default/knowledge-stack-items/times', processingStatus: 'completed' }, { id: 'lost', name: 'lost.txt', path: '/away/lost.txt', processingStatus: 'completed' }], extras: {} })
  })
  const workspace = dirname(database)
  const dataPath = join(workspace, '..', '..', '..')
  // The stored chunk says 06:40 while the file written below says 07:15, so the time in a prompt
  // tells whether it came from the old vectors or from the source. One chunk for times and one for
  // cat make the 2 chunks that the page counts later.
  await makeClassicStore(dataPath, 'harbour', [{ id: 'times', chunks: [[FERRY, vectorOf(FERRY)]] }, { id: 'cat', documentType: 'note', metadata: { noteTitle: 'Cat' }, chunks: [[CAT, vectorOf(CAT)]] }])
  // Without the recursive option, mkdir needs the workspace directory to exist, so this has to
  // come after fillWorkspace.
  await mkdir(join(workspace, 'knowledge-stack-items'))
  await writeFile(join(workspace, 'knowledge-stack-items', 'times'), 'The ferry leaves at 07:15 now.')
  await writeFile(join(workspace, 'knowledge-stack-items', 'gone'), 'The pier has gone.')
  const { page, quit, pageErrors } = await startProgram({ home })
  // Vitest runs these hooks in reverse order: the program quits first, then its home is removed,
  // and the provider stops last.
  onTestFinished(quit)
  const origin = new URL(page.url()).origin
  // Searches the kept requests anew at each call, so that expect.poll can wait for a prompt still
  // to come. Requests to other paths, such as those for embeddings, are left out, and before the
  // first chat request the result is undefined.
  const lastPrompt = () => provider.requests.filter(({ path }) => path === '/v1/chat/completions').at(-1)?.body?.messages?.at(-1).content as string | undefined

  async function ask(question: string): Promise<void> {
    await page.getByPlaceholder('Write a message').fill(question)
    await page.getByPlaceholder('Write a message').press('Enter')
  }

  await page.goto(`${origin}/c/t/talk`)
  await page.locator('[id^="split-"]').getByRole('button', { name: /^Knowledge Stacks/ }).click()
  await page.getByRole('option', { name: /^Harbour/ }).click()
  await page.keyboard.press('Escape')
  await ask('When does the ferry leave?')
  await page.getByRole('button', { name: 'Knowledge', exact: true }).click()
  await page.getByRole('button', { name: 'times.txt' }).waitFor()
  await expect.poll(lastPrompt).toContain(FERRY)

  // Nothing is confirmed in this dialog, so Copy stays as it is and still needs the file times
  // when Harbour is composed.
  await page.goto(`${origin}/knowledge-stacks/copy`)
  await page.getByRole('button', { name: 'Migrate to Next Gen...' }).click()
  await page.getByText('1 source cannot be read any more').waitFor()
  await page.goto(`${origin}/knowledge-stacks/harbour`)
  await page.getByText('Chats can search 2 chunks').waitFor()
  await page.getByRole('button', { name: 'Migrate to Next Gen...' }).click()
  await page.getByRole('button', { name: 'Migrate', exact: true }).click()
  await page.getByText('Compose its 3 sources').waitFor()
  // Migrating alone leaves the old vectors where they are. They go when the 3 sources, two files
  // and a note, have been composed.
  expect(await readdir(join(dataPath, 'data.vectors'))).toEqual(['harbour'])
  await page.getByRole('button', { name: 'Compose', exact: true }).click()
  await page.getByText('Up to date').waitFor()
  // Composing deletes the old vectors and files, except for the file that the other stack still needs.
  expect(await readdir(join(dataPath, 'data.vectors'))).toEqual([])
  expect(await readdir(join(workspace, 'knowledge-stack-items'))).toEqual(['times'])

  await page.goto(`${origin}/c/t/talk`)
  await ask('And the ferry now?')
  await expect.poll(lastPrompt).toContain('07:15')
  expect(lastPrompt()).toContain(CAT)
  expect(pageErrors).toEqual([])
})
