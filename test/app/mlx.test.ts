/*
 * Takes the MLX engine through its life in a running program: installation with a first model, a
 * chat, the import of a model from disk, a crash, and removal. open starts a local engine server
 * and model hub, and hands their addresses to the program through its environment. The first test
 * also preloads a module into the program; the second goes without it and expects no mention of
 * MLX. Both run on Linux only.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { getAvailablePort } from '#main/shell/whoAmI.ts'
import { startMLXServer } from '../world/mlxServer.ts'
import { startModelHub } from '../world/modelHub.ts'
import { makeHome, startProgram } from './startProgram.ts'

/**
 * Used twice: the hub serves these files with larger weights, and the first test writes them to a
 * directory for the import.
 */
const files = { 'config.json': '{"quantization":{"bits":4,"group_size":64}}', 'model.safetensors': 'weights', 'tokenizer_config.json': '{"chat_template":"theirs"}' }

async function open(env: Record<string, string> = {}) {
  const server = await startMLXServer()
  const hub = await startModelHub({ repositories: { 'mlx-community/Qwen3-4B-4bit': { ...files, 'model.safetensors': 'x'.repeat(200_000) } } })
  onTestFinished(server.stop)
  onTestFinished(hub.stop)
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  const { page, quit } = await startProgram({ home, env: { ZIDEZAREZI_ADDRESS_MLX_ENGINE: server.address, ZIDEZAREZI_ADDRESS_MODEL_HUB: hub.address, ...env } })
  // These hooks run in reverse order, so the program quits before its home is removed and the
  // servers stop.
  onTestFinished(quit)
  await page.getByRole('button', { name: 'New Conversation' }).first().waitFor()
  // Resolved against the current address, so that no test needs to know the program's port.
  return { page, hub, home, visit: (path: string) => page.goto(new URL(path, page.url()).href) }
}

it.runIf(process.platform === 'linux')('the engine MLX comes with its first model on Apple Silicon, and answers until it is removed', async () => {
  // Node loads the module given by --import before the program's own code.
  const { page, hub, home, visit } = await open({ NODE_OPTIONS: `--import ${join(import.meta.dirname, '../world/appleMachine.ts')}` })
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).first()
  const dialog = page.getByRole('dialog')
  await visit('/settings/local-models')
  await button('Install Qwen3 4B').waitFor()
  // Another program on this machine may use the engine's usual port.
  const port = (await getAvailablePort())!
  // The function runs in the browser, where the test's variables do not exist, so the port is
  // passed as an argument.
  await page.evaluate(port => globalThis.desktopApi!.sendAndReceive('mlxService:updateServiceConfigs', { port }), port)

  // At this rate the 200,000 bytes of weights take about four seconds, which leaves time to press
  // Pause. At full speed the download might be over first.
  hub.line.bytesPerSecond = 50_000
  await button('Install Qwen3 4B').click()
  await dialog.getByText('MLX is required to run Qwen3 4B').waitFor()
  await dialog.getByRole('button', { name: 'Install' }).click()
  await button('Pause Qwen3 4B').click()
  // Lifts the limit before resuming, so the rest does not have to trickle in.
  delete hub.line.bytesPerSecond
  await button('Resume Qwen3 4B').click()
  await button('More options: Qwen3 4B').waitFor()

  await visit('/c/t/new')
  await button(/Qwen3 4B/).waitFor({ timeout: 30_000 })
  await page.getByPlaceholder('Write a message').fill('Hello')
  await page.keyboard.press('Enter')
  await page.getByRole('article').getByText('You said: Hello').waitFor()

  // The spaces and the ampersand are deliberate: the list below has to show this directory as
  // mine-yours.
  const own = join(home, 'Mine & yours')
  mkdirSync(own)
  for (const [name, content] of Object.entries(files))
    writeFileSync(join(own, name), content)
  await visit('/settings/local-models')
  await button('Import').waitFor()
  await button('Import').click()
  await dialog.getByRole('button', { name: 'Select Directory' }).click()
  // The system's file dialog needs a display, so the path is typed.
  await dialog.getByRole('textbox', { name: 'Paths' }).fill(own)
  await dialog.getByRole('button', { name: 'Save' }).click()
  await page.getByRole('button', { name: /^Manage: mine-yours/ }).waitFor()

  await visit('/settings/local-engines')
  await page.getByRole('tab', { name: 'MLX' }).click()
  await page.getByText(`http://localhost:${port}`).waitFor()
  // The request may fail as the engine goes down, so its error is dropped. What counts is that the
  // service can be started again afterwards.
  await fetch(`http://127.0.0.1:${port}/crash`).catch(() => {})
  await button('Start Service').click()
  await page.getByText('Running', { exact: true }).waitFor()
  await button('Service actions').click()
  await page.getByRole('menuitem', { name: 'Remove MLX Service...' }).click()
  await dialog.getByRole('button', { name: 'Remove' }).click()
  await button('Install').waitFor()
  await visit('/c/t/new')
  // The model is still offered for a new conversation after the engine was removed.
  await button(/Qwen3 4B/).waitFor({ timeout: 30_000 })
}, 240_000)

it.runIf(process.platform === 'linux')('nothing of MLX shows on other machines', async () => {
  const { page, visit } = await open()
  await visit('/settings/local-engines')
  await page.getByRole('tab', { name: 'LLaMA.cpp' }).waitFor()
  // count does not wait. Without waiting for the other engine's tab first, a page that is still
  // empty would pass.
  expect(await page.getByText('MLX').count()).toBe(0)
}, 120_000)
