import { mkdirSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { installAgent } from '#test/desktop/agentsClient.ts'
import { rememberAgentFolder } from './agentFolder.ts'
import { startProgram } from './startProgram.ts'

it('takes prompts for a coding agent, with its commands, files, and what has to wait', async () => {
  const folder = join(homedir(), 'project')
  mkdirSync(join(folder, 'src'), { recursive: true })
  writeFileSync(join(folder, 'src', 'legacy rule (old).ts'), '')
  installAgent('opencode')
  const { page, quit } = await startProgram({ home: homedir() })
  onTestFinished(quit)
  await rememberAgentFolder(page, folder)
  await page.evaluate(() => sessionStorage.setItem('vorn.featureChatHandoff.trial', JSON.stringify({ conversationKind: 'agentMode', slashCommandName: 'my-skill', promptText: 'in this folder' })))
  const { origin } = new URL(page.url())
  const composer = page.getByRole('textbox', { name: 'Message' })
  const write = (text: string) => composer.pressSequentially(text)
  const option = (name: string) => page.getByRole('option', { name })
  const input = await page.context().newCDPSession(page)
  /** Types like an input method for Japanese or Chinese. */
  async function compose(text: string): Promise<void> {
    for (let end = 1; end <= text.length; end++)
      await input.send('Input.imeSetComposition', { text: text.slice(0, end), selectionStart: end, selectionEnd: end })
    await input.send('Input.insertText', { text })
  }

  // The skills' page opens a chat by such an address.
  await page.goto(`${origin}/c/t/trial?t=cd`)
  await expect.poll(() => composer.textContent()).toMatch(/^my-skill\s*in this folder$/)

  await page.goto(`${origin}/c/t/new?t=cd`)
  await composer.click()
  await composer.press('ControlOrMeta+a')
  await write('／re')
  await option('review').waitFor()
  await composer.press('Enter')
  await write('see ')
  await compose('＠leg')
  await option('legacy rule').waitFor()
  await composer.press('Enter')
  await write('first')
  // After a reload, the draft still has its command and its file.
  await page.waitForFunction(() => Object.entries(localStorage).some(([name, value]) => name.startsWith('draft:') && value.includes('first')))
  await page.reload()
  await expect.poll(() => composer.textContent()).toMatch(/review\s*see\s*legacy rule \(old\)\.ts\s*first/)
  await write(' words')
  expect(await composer.textContent()).toMatch(/first words$/)

  await composer.press('ControlOrMeta+a')
  await write('@leg')
  await option('legacy rule').waitFor()
  await composer.press('Enter')
  await composer.press('Shift+Enter')
  await write('greet')
  await page.getByRole('button', { name: 'extra add-ons' }).click()
  await page.keyboard.press('Enter')
  await page.getByRole('article').getByText('Grüße').waitFor()
  expect(await page.getByRole('article', { name: 'You' }).textContent()).toContain('@src/legacy rule (old).ts')

  await write('work')
  await composer.press('Enter')
  await page.getByRole('button', { name: 'Stop' }).waitFor()
  await write('after that')
  await composer.press('Enter')
  await page.getByRole('listitem').filter({ hasText: 'after that' }).waitFor()
  await write('not that')
  await composer.press('Enter')
  const wrong = page.getByRole('listitem').filter({ hasText: 'not that' })
  await wrong.hover()
  await wrong.getByRole('button', { name: 'Remove' }).dblclick()
  await wrong.waitFor({ state: 'detached' })
  await write('unsent')
  // Stopping the agent puts the prompt that still waited back into the message box.
  await page.getByRole('button', { name: 'Stop' }).click()
  await page.getByRole('button', { name: 'Send', exact: true }).waitFor()
  expect(await composer.textContent()).toMatch(/^after that\s*unsent$/)
})
