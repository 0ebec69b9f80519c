/*
 * Runs the built user interface in a plain browser, served by a small HTTP server in place of the
 * desktop process. One test imports a tool server of the network and one that is a local program,
 * and checks that only the second brings a warning. The other opens two tabs and checks that using
 * the second closes off the first. The interface has to be built into dist/ui before, because
 * openBrowser only serves what is there.
 */
import type { AddressInfo } from 'node:net'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:http'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { answerUiRequest } from '#main/shell/uiFiles.ts'
import { getAvailablePort } from '#main/shell/whoAmI.ts'
import { launchBrowser } from '../launchBrowser.ts'

const uiFolder = join(import.meta.dirname, '../../dist/ui')

/**
 * Serves the interface on a port that the system picks and returns a context whose pages share one
 * storage, as tabs of one browser do. The port is known only once the server listens, so the base
 * address is made after that.
 */
async function openBrowser() {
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
  return context
}

it('without a desktop process tools of the network work, and only programs are missing', async () => {
  // The tool server is a process of its own and learns its port from its environment, so a free
  // one must be found before it starts.
  const port = (await getAvailablePort())!
  const everything = createRequire(import.meta.url).resolve('@modelcontextprotocol/server-everything/dist/index.js')
  const web = spawn(process.execPath, [everything, 'streamableHttp'], { env: { ...process.env, PORT: String(port) }, stdio: 'ignore' })
  onTestFinished(() => void web.kill())
  // Any answer will do, also one with an error status, because fetch fails only when no connection
  // comes about.
  await vi.waitUntil(() => fetch(`http://127.0.0.1:${port}/mcp`).then(() => true, () => false), { timeout: 20_000 })
  const context = await openBrowser()
  await context.grantPermissions(['clipboard-read', 'clipboard-write'])
  const page = await context.newPage()
  await page.goto('/toolbox')
  await page.getByText('No Tools found').waitFor()
  // One server has an address and the other a command. That difference decides which of them works
  // without a desktop process.
  const servers = { web: { type: 'http', url: `http://127.0.0.1:${port}/mcp` }, program: { command: 'npx', args: [] } }
  await page.evaluate(text => navigator.clipboard.writeText(text), JSON.stringify({ mcpServers: servers }))
  await page.keyboard.press('Control+V')
  await page.getByText('2 Tools imported').first().waitFor()
  await page.getByRole('button', { name: 'web', exact: true }).click()
  await page.getByRole('button', { name: 'List web\'s Features' }).click()
  await page.getByText(/^\d+ features\s*$/).waitFor()

  await page.goto('/c/t/new')
  await page.getByRole('button', { name: 'Toolsets and live contexts' }).click()
  await page.getByRole('option', { name: 'web' }).click()
  await page.getByText('1 Active Toolset').waitFor()
  // Looked up only after the toolset counts as active. Before that, a missing warning would prove
  // nothing.
  expect(await page.getByText('local tools will be skipped').count()).toBe(0)
  await page.getByRole('option', { name: 'program' }).click()
  await page.getByText('local tools will be skipped').waitFor()
}, 120_000)

it('without a desktop process the program is used in one tab at a time', async () => {
  const context = await openBrowser()
  const [first, second] = [await context.newPage(), await context.newPage()]
  await first.goto('/')
  await first.getByText('Welcome to').waitFor()
  await first.getByRole('button', { name: 'Remote Service' }).waitFor()
  // A reloaded page does not count as a second tab.
  await first.reload()
  await first.getByText('Welcome to').waitFor()

  // Unsaved text must not keep the first tab open beside the second: both would store their data.
  await first.goto('/toolbox')
  await first.getByRole('button', { name: 'Add New Tool' }).first().click()
  await first.getByLabel('Name').first().fill('My tool')
  const questions: string[] = []
  // Once a page has a listener for dialogs, each dialog must be answered or the page hangs. The
  // kinds are kept, so that the empty list at the end shows that no question came up.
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

  // The first tab may not read the settings now, and takes the language that was shown last.
  await first.evaluate(() => localStorage.setItem('language.lastShown', 'de-DE'))
  // Both tabs have one origin and so one localStorage. The first tab was in English until now, so
  // its German button must come from the entry just written.
  await first.reload()
  await first.getByRole('button', { name: 'Hier verwenden' }).waitFor()
}, 120_000)
