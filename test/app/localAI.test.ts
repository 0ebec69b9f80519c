/*
 * Tries the management of Ollama's models in two settings: an engine that the program installs and
 * runs itself, and a server that it only reaches by address. Both tests get their program from
 * open, which first starts local sources for the engine, the models and the library and hands over
 * their addresses. Files are picked through choose, which replaces one answer of the page's
 * desktop API. The tests share nothing but these helpers.
 */
import type { Page } from 'playwright-core'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { getAvailablePort } from '#main/shell/whoAmI.ts'
import { startEngineReleases } from '../world/engineReleases.ts'
import { startModelHub } from '../world/modelHub.ts'
import { ollamaBuild } from '../world/ollamaBuild.ts'
import { startOllamaLibrary } from '../world/ollamaLibrary.ts'
import { makeHome, startProgram } from './startProgram.ts'

/**
 * Each cleanup is registered as soon as its part runs, so a failure further on still ends the
 * earlier parts. Vitest calls them in reverse order: the program quits before its home is removed
 * and before the servers stop.
 */
async function open() {
  const releases = await startEngineReleases({ 'ollama/ollama': [ollamaBuild()] })
  onTestFinished(releases.stop)
  // The size matters for the paused download: at the 50,000 bytes per second set there, 400,000
  // bytes take about 8 seconds, time enough to press Pause.
  const hub = await startModelHub({ repositories: { 'acme/Granny-GGUF': { 'Granny-Q4_K_M.gguf': Buffer.alloc(400_000, 'GGUF') } } })
  onTestFinished(hub.stop)
  const library = await startOllamaLibrary()
  onTestFinished(library.stop)
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  const { page, quit } = await startProgram({ home, env: { ZIDEZAREZI_ADDRESS_GIT_HUB_API: releases.address, ZIDEZAREZI_ADDRESS_MODEL_HUB: hub.address, ZIDEZAREZI_ADDRESS_OLLAMA_LIBRARY: library.address } })
  onTestFinished(quit)
  return { page, home, hub, dialog: page.getByRole('dialog'), go: (path: string) => page.goto(new URL(path, page.url()).href) }
}

/** Answers the system's file dialog, which needs a display. */
function choose(page: Page, path: string) {
  // Runs inside the page. Only "openDialog" gets the prepared answer, and other requests go on to
  // the real function. Calling it again wraps the wrapper, and the newest path wins. A page load
  // brings back the original, so call this after the last navigation and before the click that
  // opens the dialog.
  return page.evaluate((path) => {
    const real = globalThis.desktopApi!
    const send = real.sendAndReceive as (...request: unknown[]) => Promise<unknown>
    const answer = async (...request: unknown[]) => request[0] === 'openDialog' ? { canceled: false, filePaths: [path] } : send(...request)
    globalThis.desktopApi = { ...real, sendAndReceive: answer as typeof real.sendAndReceive }
  }, path)
}

it.runIf(process.platform === 'linux')('ollama comes with its first model, takes models from the hub and from the disk, and answers in chats', async () => {
  const { page, home, hub, dialog, go } = await open()
  const button = (name: string) => page.getByRole('button', { name, exact: true }).first()
  // Another program on this machine may use the engine's usual port.
  const port = (await getAvailablePort())!
  // Has to be set before the first install, which also starts the engine.
  await page.evaluate(port => globalThis.desktopApi!.sendAndReceive('localAIService:updateServiceConfigs', { port }), port)
  await go('/settings/local-models')
  // Ollama is not there yet, so this one click must lead to the offer to install it together with
  // the model. The longer wait below covers both.
  await button('Install Gemma 3 1B').click()
  await dialog.getByText('Ollama is required to run Gemma 3 1B').waitFor()
  await dialog.getByRole('button', { name: 'Install' }).click()
  await button('More options: Gemma 3 1B').waitFor({ timeout: 60_000 })

  // A paused download is there again after a reload.
  hub.line.bytesPerSecond = 50_000
  await page.getByRole('tab', { name: 'Search' }).click()
  await page.getByRole('main').getByRole('textbox', { name: 'Search' }).fill('granny')
  await button('View details for acme/Granny-GGUF').click()
  await dialog.getByRole('button', { name: 'Install with Ollama' }).click()
  await dialog.waitFor({ state: 'detached' })
  await button('1 Active Download').click()
  await button('Pause Granny Q4_K_M').click()
  await button('Resume Granny Q4_K_M').waitFor()
  await page.reload()
  await button('1 Active Download').click()
  // Without the limit the rest arrives at full speed after Resume; it is lifted before that click
  // so that it holds for the new request.
  delete hub.line.bytesPerSecond
  await button('Resume Granny Q4_K_M').click()
  await page.getByRole('tab', { name: 'Installed' }).click()
  // The name comes from the file's name without its ending, and the tag is "latest".
  await button('Manage: Granny-Q4_K_M:latest').waitFor()

  const letter = join(home, 'letter.gguf')
  // A GGUF file begins with those four letters and this one does not, so the import must fail and
  // name the file.
  writeFileSync(letter, 'Dear granny')
  await choose(page, letter)
  await button('Import').click()
  await dialog.getByRole('button', { name: 'Select GGUF File' }).click()
  await page.getByText('Failed to import letter.gguf: unknown model architecture').first().waitFor()
  const folder = join(home, 'Knitting')
  // The folder's name becomes the model's name in small letters: "Knitting" is listed as
  // "knitting:latest".
  mkdirSync(folder)
  writeFileSync(join(folder, 'config.json'), '{}')
  writeFileSync(join(folder, 'model.safetensors'), 'weights')
  await choose(page, folder)
  await dialog.getByRole('button', { name: 'Select Directory' }).click()
  await button('Manage: knitting:latest').waitFor()

  await go('/c/t/new')
  await page.getByRole('textbox').last().fill('Hello')
  await page.keyboard.press('Enter')
  await page.getByText(/says Hello/).first().waitFor()

  // Ollama's models are listed while Ollama is stopped, too.
  await page.evaluate(() => globalThis.desktopApi!.sendAndReceive('localAIService:performServiceAction', { action: 'stop' }))
  // The new page load empties what the page remembers, so the list cannot be a leftover from the
  // time when the engine ran.
  await go('/settings/local-models')
  await page.getByRole('tab', { name: 'Installed' }).click()
  await button('Manage: knitting:latest').waitFor()
}, 240_000)

it('the models of a server elsewhere are managed from here, until it goes away', async () => {
  const { page, home, dialog, go } = await open()
  const port = (await getAvailablePort())!
  // The engine's program is run directly by Node, outside the program under test. Its own port and
  // its own models folder keep it apart from an engine on this machine.
  const server = spawn(process.execPath, [join(import.meta.dirname, '../world/ollamaBuildServer.ts'), 'serve'], { env: { ...process.env, OLLAMA_HOST: `127.0.0.1:${port}`, OLLAMA_MODELS: join(home, 'rack') }, stdio: 'ignore' })
  onTestFinished(() => void server.kill())
  // Until the server listens, fetch is refused; that counts as false, so the poll tries again
  // instead of failing.
  await expect.poll(() => fetch(`http://127.0.0.1:${port}/api/version`).then(({ ok }) => ok, () => false), { timeout: 20_000 }).toBe(true)

  await go('/settings/model-providers')
  await page.getByRole('button', { name: 'Add Provider' }).click()
  await dialog.getByRole('combobox').first().click()
  await page.getByRole('option', { name: 'Ollama', exact: true }).click()
  await dialog.getByLabel('Inference Endpoint').fill(`http://127.0.0.1:${port}/v1`)
  await dialog.getByLabel('Provider Name').fill('Rack')
  await dialog.getByRole('button', { name: 'Save Provider' }).click()
  await dialog.waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Provider actions' }).click()
  await page.getByRole('menuitem', { name: 'Manage Remote Models' }).click()
  // The button opens a menu whose entry has the same name, and that entry leads to a field with
  // this name again. Only the role tells the three apart.
  const installTag = async (tag: string) => {
    await dialog.getByRole('button', { name: 'Install Ollama Tag' }).click()
    await page.getByRole('menuitem', { name: 'Install Ollama Tag' }).click()
    await page.getByRole('textbox', { name: 'Install Ollama Tag' }).fill(tag)
    await page.keyboard.press('Enter')
  }
  // The blanks around the tag must be cut off, since the model is expected as "tiny:1b".
  await installTag(' tiny:1b ')
  await dialog.getByRole('button', { name: 'Manage: tiny:1b' }).waitFor()
  const file = join(home, 'own.gguf')
  // These four letters are all the file holds, and here they are enough for the import to succeed.
  writeFileSync(file, 'GGUF')
  await choose(page, file)
  await dialog.getByRole('button', { name: 'Import', exact: true }).click()
  await page.getByRole('button', { name: 'Select GGUF File' }).click()
  await dialog.getByRole('button', { name: 'Manage: own:latest' }).waitFor()
  await dialog.getByRole('button', { name: 'More options: own:latest' }).click()
  await page.getByRole('menuitem', { name: 'Delete' }).click()
  await page.getByRole('button', { name: 'Delete', exact: true }).click()
  await dialog.getByRole('button', { name: 'Manage: own:latest' }).waitFor({ state: 'detached' })

  // This download must still be under way when the server dies, so that the loss strikes an
  // unfinished task.
  await installTag('slow:1b')
  await dialog.getByRole('button', { name: '1 Active Download' }).waitFor()
  server.kill('SIGKILL')
  // The exit is reported in a later turn of the event loop, so listening after the kill is early
  // enough. Past this point the port no longer answers.
  await once(server, 'exit')
  await page.getByText('The Ollama server cannot be reached').first().waitFor()
  await go('/settings/model-providers')
  // After a fresh page load the provider is still listed, and opening it must say that the server
  // is silent.
  await page.getByRole('button', { name: /^Rack/ }).click()
  await page.getByText('Rack does not answer.').waitFor()
}, 120_000)
