import type { AddressInfo } from 'node:net'
import { once } from 'node:events'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { answerUiRequest } from '#main/shell/uiFiles.ts'
import { launchBrowser } from '../launchBrowser.ts'

const uiFolder = join(import.meta.dirname, '../../dist/ui')

it('without a desktop process the program is used in one tab at a time', async () => {
  const server = createServer(async ({ url }, response) => {
    const { status, headers, body } = await answerUiRequest(uiFolder, new URL(url!, 'http://localhost').pathname)
    response.writeHead(status, headers).end(body)
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const browser = await launchBrowser()
  onTestFinished(async () => {
    await browser.close()
    server.close()
  })
  const context = await browser.newContext({ baseURL: `http://127.0.0.1:${(server.address() as AddressInfo).port}` })
  context.setDefaultTimeout(40_000)
  const [first, second] = [await context.newPage(), await context.newPage()]
  await first.goto('/')
  await first.getByText('Welcome to').waitFor()
  // A page that is loaded anew is no second one.
  await first.reload()
  await first.getByText('Welcome to').waitFor()

  // What is being written there is no reason to stay: both would store their work then.
  await first.goto('/toolbox')
  await first.getByRole('button', { name: 'Add New Tool' }).first().click()
  await first.getByLabel('Name').first().fill('My tool')
  const questions: string[] = []
  first.on('dialog', async (dialog) => {
    questions.push(dialog.type())
    await dialog.accept()
  })
  await second.goto('/')
  await second.getByRole('button', { name: 'Use It Here' }).click()
  await second.getByText('Welcome to').waitFor()
  await first.getByRole('button', { name: 'Use It Here' }).waitFor()
  expect(await first.getByText('Welcome to').count()).toBe(0)
  expect(questions).toEqual([])

  // It may not read the settings, but remembers the language. Nothing else writes it now: the second page has begun.
  await first.evaluate(() => localStorage.setItem('language.lastShown', 'de-DE'))
  await first.reload()
  await first.getByRole('button', { name: 'Hier verwenden' }).waitFor()
}, 120_000)
