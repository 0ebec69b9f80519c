/*
 * Takes a local engine through installing, running, stopping, a failed start, removal and a second
 * installation, all by clicks in the started program. The test runs its own release server and
 * passes its address to the program through the environment, so the installer downloads from
 * there. The steps share one home folder and one port and build on what the step before left
 * behind, so their order cannot change.
 */
import { once } from 'node:events'
import { mkdirSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { getAvailablePort } from '#main/shell/whoAmI.ts'
import { startEngineReleases } from '../world/engineReleases.ts'
import { llamaCppBuild } from '../world/llamaCppBuild.ts'
import { makeHome, startProgram } from './startProgram.ts'

it.runIf(process.platform === 'linux')('llama.cpp is installed with a click, brings models into chats, says why it does not start, and goes again', async () => {
  const releases = await startEngineReleases({ 'ggml-org/llama.cpp': llamaCppBuild() })
  onTestFinished(releases.stop)
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  // Handlers given to onTestFinished run in reverse order: the program quits first, then its home
  // is removed, and the release server stops last.
  const { page, quit } = await startProgram({ home, env: { ZIDEZAREZI_ADDRESS_GIT_HUB_API: releases.address } })
  onTestFinished(quit)
  const open = (path: string) => page.goto(new URL(path, page.url()).href)
  const act = async (name: string) => {
    await page.getByRole('button', { name: 'Service actions' }).click()
    await page.getByRole('menuitem', { name }).click()
  }

  // Another program on this machine may use the engine's usual port.
  const port = (await getAvailablePort())!
  // The callback runs in the page and cannot see the test's variables, so the port is handed over
  // as an argument. The answer also tells where models belong.
  const info = await page.evaluate(port => globalThis.desktopApi!.sendAndReceive('llamacppService:updateServiceConfigs', { port }), port)
  const { modelsPath } = info.data!
  mkdirSync(modelsPath, { recursive: true })
  writeFileSync(join(modelsPath, 'granny.gguf'), 'GGUF')

  await open('/settings/local-engines?engine=llamacpp')
  await page.getByRole('button', { name: 'Install', exact: true }).click()
  await page.getByText(`http://localhost:${port}`).waitFor({ timeout: 60_000 })
  // Leaves the page at once, so that none hears of the end of the setup.
  await open('/c/t/new')
  await page.getByRole('button', { name: /granny/ }).waitFor({ timeout: 30_000 })

  await open('/settings/local-engines?engine=llamacpp')
  await act('Stop Service')
  await page.getByText('Stopped', { exact: true }).waitFor()
  await open('/c/t/new')
  await page.getByRole('button', { name: /granny/ }).waitFor()
  await page.getByRole('textbox', { name: 'Message' }).fill('Hello')
  await page.keyboard.press('Enter')
  await page.getByText('LLaMA.cpp is not running').first().waitFor()

  await open('/settings/local-engines?engine=llamacpp')
  // The port must be taken before the start is clicked, hence the wait for "listening" below;
  // otherwise the engine could get it first and start.
  const other = createServer().listen(port, '127.0.0.1')
  onTestFinished(() => void other.close())
  await once(other, 'listening')
  await page.getByRole('button', { name: 'Start Service' }).click()
  await page.getByText(`Port ${port} is already in use`).waitFor()

  await act('Remove LLaMA.cpp Service...')
  await page.getByRole('button', { name: 'Remove', exact: true }).click()
  await page.getByRole('button', { name: 'Install', exact: true }).waitFor()
  // Frees the port for the second installation. The handler registered above still covers a
  // failure before this point, and a second close without a callback throws nothing.
  other.close()
  // After the removal, the chosen model and the provider stay for the next installation.
  await open('/c/t/new')
  await page.getByRole('button', { name: /granny/ }).waitFor()
  await open('/settings/local-engines?engine=llamacpp')
  await page.getByRole('button', { name: 'Install', exact: true }).click()
  await page.getByText('LLaMA.cpp Setup Complete!', { exact: true }).waitFor({ timeout: 60_000 })
  await open('/settings/model-providers')
  await page.getByRole('button', { name: 'Add Provider' }).first().waitFor()
  // The provider survived the removal, so installing again must not add a second one.
  await expect.poll(() => page.getByText('LLaMA.cpp', { exact: true }).count()).toBe(1)
}, 180_000)
