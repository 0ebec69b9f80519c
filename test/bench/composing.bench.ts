import type { BenchRow } from './benchRow.ts'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as wait } from 'node:timers/promises'
import { chromium } from 'playwright-core'
import { findBrowser } from '#main/host/browserLookup.ts'
import { makeHome, readAddress, spawnProgram } from '#test/app/startProgram.ts'
import { fillWorkspace } from '#test/app/storedWorkspace.ts'
import { startStandIn } from '#test/world/standIn.ts'

const FILES = 1000
const CHUNKS_EACH = 50
/** What a chunk adds to the one before it. */
const CHUNK_STEP = 850
const SENTENCE = 'The keeper of the lighthouse told a story about the ferry while rain fell over the harbour.\n'

const VECTOR = JSON.stringify(Array.from({ length: 384 }, () => Number((Math.random() - 0.5).toFixed(8))))

/** A browser that goes on without its test driver, which would read all that the page's socket carries. */
async function startBrowser(profile: string) {
  // Port 0 lets the browser choose a free port. It names the address on stderr, which is why that
  // stream alone is piped.
  const browser = spawn(findBrowser()!, ['--headless=new', '--no-sandbox', '--remote-debugging-port=0', `--user-data-dir=${profile}`, '--window-size=1440,900'], { stdio: ['ignore', 'ignore', 'pipe'] })
  for await (const line of createInterface({ input: browser.stderr })) {
    const address = /^DevTools listening on (\S+)/.exec(line)?.[1]
    if (address)
      return { browser, driver: await chromium.connectOverCDP(address) }
  }
  throw new Error('The browser did not start')
}

/** Composes a folder in the program, with a model that answers at once. */
export default async function (): Promise<BenchRow[]> {
  const model = await startStandIn(({ body }, response) => {
    response.writeHead(200, { 'Content-Type': 'application/json' })
    // The request for the list of models has no input.
    const texts: string[] = body.input ?? []
    response.end(`{"data":[${texts.map((_, index) => `{"index":${index},"embedding":${VECTOR}}`).join()}]}`)
  })
  const { home, remove } = await makeHome()
  const docs = join(home, 'docs')
  mkdirSync(docs)
  // 50 × 850 is 42,500 characters; the sentence has 92, so it is repeated 461 times, for 42,412
  // characters a file.
  const text = SENTENCE.repeat(Math.floor(CHUNKS_EACH * CHUNK_STEP / SENTENCE.length))
  for (let file = 0; file < FILES; file++)
    writeFileSync(join(docs, `${file}.txt`), text)
  const path = await fillWorkspace(home, ({ addProvider, addKnowledgeStack }) => {
    addProvider(model.address, ['e'])
    addKnowledgeStack({ id: 'stack', title: 'Lighthouse', chunks: 0 })
  })
  const database = new DatabaseSync(path)
  // Makes the stack a draft with one pending folder and no vectors, so that the whole folder is
  // still to be composed.
  database.prepare(`UPDATE knowledgeStacks SET status = 'draft', vectorInfo = NULL, folders = ?`).run(JSON.stringify([{ id: 'docs', name: 'docs', path: docs, processingStatus: 'pending' }]))
  const state = database.prepare(`SELECT status, vectorInfo ->> 'totalChunks' AS chunks FROM knowledgeStacks`)

  const program = spawnProgram({ home })
  const address = await readAddress(program)
  const { browser, driver } = await startBrowser(join(home, 'browser'))
  const page = await driver.contexts()[0]!.newPage()
  await page.goto(address)
  await page.getByRole('button', { name: 'Knowledge Stacks' }).first().click()
  await page.getByRole('treeitem', { name: 'Lighthouse' }).click()
  const begin = performance.now()
  await page.getByRole('button', { name: 'Compose', exact: true }).click()
  while (state.get()!.status === 'draft')
    await wait(20)
  await driver.close()
  while (state.get()!.status === 'processing')
    await wait(20)
  const taken = performance.now() - begin
  const { status, chunks } = state.get()!
  if (status !== 'completed')
    throw new Error(`Composing ended as ${status}`)

  database.close()
  for (const process of [browser, program]) {
    // Listens before the kill, so that the exit can't be missed. Both processes must be gone
    // before the home is removed, as the browser keeps its profile there.
    const ended = once(process, 'exit')
    process.kill()
    await ended
  }
  await model.stop()
  await remove()
  // Scales by the chunks that the stack reports, not by the number planned: 8,000 ms for 50,000
  // chunks give 800 ms.
  return [{ name: `knowledge: compose ${FILES} files, for each 5,000 chunks`, value: taken / Number(chunks) * 5000, unit: 'ms', limit: 1000 }]
}
