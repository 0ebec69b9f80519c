/*
 * Asks two linked OpenCode agents one question and checks that the provider of ordinary chats
 * never gets to see it, apart from the request for a title. The agent is installed and its folder
 * made before the program starts. Afterwards the window is narrowed, to see how the program tells
 * of the split that is out of sight.
 */
import { mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { installAgent } from '#test/desktop/agentsClient.ts'
import { startOpenAICompatible } from '../world/openaiCompatible.ts'
import { rememberAgentFolder } from './agentFolder.ts'
import { startProgram } from './startProgram.ts'
import { fillWorkspace } from './storedWorkspace.ts'

it('gives what two linked agents are asked to nobody else', async () => {
  const provider = await startOpenAICompatible()
  onTestFinished(provider.stop)
  const folder = join(homedir(), 'project')
  // Throws if the folder exists, so the home must be a fresh one for this test.
  mkdirSync(folder)
  installAgent('opencode')
  await fillWorkspace(homedir(), ({ addProvider }) => addProvider(`${provider.address}/v1`, ['m-ok']))
  const { page, quit } = await startProgram({ home: homedir() })
  onTestFinished(quit)
  await rememberAgentFolder(page, folder)
  await page.goto(`${new URL(page.url()).origin}/c/t/new?t=cd`)
  await page.getByRole('button', { name: 'New Split Chat' }).click()
  const links = page.getByRole('button', { name: 'Sync with other splits' })
  await links.nth(1).click()
  await links.first().click()

  const composer = page.getByRole('textbox', { name: 'Message' }).first()
  await composer.fill('greet')
  await composer.press('Enter')
  // The match at index 1 is the second answer, so both agents have replied.
  await page.getByRole('article').getByText('Grüße').nth(1).waitFor()
  // The model names the conversation; that is all it is asked.
  const asked = () => provider.requests.filter(({ path }) => path.includes('/chat/completions')).map(({ body }) => JSON.stringify(body))
  await expect.poll(() => asked().some(text => text.includes('one-line title'))).toBe(true)
  // Checked only after the request for the title has arrived; an earlier look could pass just
  // because nothing had been sent.
  expect(asked().filter(text => !text.includes('one-line title'))).toEqual([])
  // One question and one answer in each of the two splits.
  await expect.poll(() => page.locator('article').count()).toBe(4)

  // Where only one split has room, its bar names the other one's agent.
  await page.setViewportSize({ width: 700, height: 800 })
  await page.getByText('+ OpenCode').filter({ visible: true }).waitFor()
  // The tab of the one out of sight tells that its agent asks for permission.
  await composer.fill('ask')
  await composer.press('Enter')
  await page.getByRole('tab', { name: '2' }).locator('.text-warning').waitFor()
})
