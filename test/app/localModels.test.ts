/*
 * Follows local models from installation to removal in the settings of the started program,
 * against an engine release server and a model hub that the test runs itself. The hub's speed and
 * reachability are changed on the way: it is slowed so that a download can be paused, and stopped
 * to see a search fail. Each step leaves models behind, and the last check compares what remains,
 * so a step added or removed earlier changes the expected list at the end.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { getAvailablePort } from '#main/shell/whoAmI.ts'
import { startEngineReleases } from '../world/engineReleases.ts'
import { llamaCppBuild } from '../world/llamaCppBuild.ts'
import { startModelHub } from '../world/modelHub.ts'
import { makeHome, startProgram } from './startProgram.ts'

it.runIf(process.platform === 'linux')('local models are installed with their engine, found in the hub, imported, changed and removed', async () => {
  const releases = await startEngineReleases({ 'ggml-org/llama.cpp': llamaCppBuild() })
  onTestFinished(releases.stop)
  // The repositories differ on purpose: one has a file big enough to pause, one offers two files
  // to choose from, and one has no file that the program would install.
  const hub = await startModelHub({ repositories: {
    'Qwen/Qwen3-4B-GGUF': { 'Qwen3-4B-Q4_K_M.gguf': Buffer.alloc(400_000, 'GGUF') },
    'acme/Granny-GGUF': { 'README.md': '# She knits', 'Granny-Q4_K_M.gguf': 'GGUF', 'Granny-Q8_0.gguf': 'GGUF, larger' },
    'acme/granny-eyes': { 'mmproj-F16.gguf': 'GGUF' },
  } })
  let isOnline = true
  // May be called twice, once in the test and once at its end. The flag turns false only after the
  // hub has stopped, so the second call does nothing, while a test that fails early still stops
  // the hub.
  const cutLine = async () => isOnline && hub.stop().then(() => isOnline = false)
  onTestFinished(async () => void await cutLine())
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  const { page, quit } = await startProgram({ home, env: { ZIDEZAREZI_ADDRESS_GIT_HUB_API: releases.address, ZIDEZAREZI_ADDRESS_MODEL_HUB: hub.address } })
  onTestFinished(quit)
  const button = (name: string) => page.getByRole('button', { name, exact: true }).first()
  const openTab = (name: string) => page.getByRole('tab', { name }).click()
  const dialog = page.getByRole('dialog')
  // Another program on this machine may use the engine's usual port.
  const port = (await getAvailablePort())!
  await page.evaluate(port => globalThis.desktopApi!.sendAndReceive('llamacppService:updateServiceConfigs', { port }), port)
  await page.goto(new URL('/settings/local-models', page.url()).href)

  // The command leads to the models of its engine again and again.
  const engine = page.getByRole('combobox', { name: 'Engine' })
  // Both rounds first switch to the other engine. Without that, the last wait would pass even if
  // the command did nothing. The second round runs with the page already open at the command's
  // target.
  for (const _ of ['once', 'again']) {
    await engine.click()
    await page.getByRole('option', { name: 'Ollama' }).click()
    await engine.filter({ hasText: 'Ollama' }).waitFor()
    await page.keyboard.press('Control+k')
    await dialog.getByRole('combobox').fill('Open LLaMA.cpp Models')
    await dialog.getByRole('option', { name: 'Open LLaMA.cpp Models' }).click()
    await engine.filter({ hasText: 'LLaMA.cpp' }).waitFor()
  }

  // The engine is installed first, then the model, whose download can be paused.
  hub.line.bytesPerSecond = 50_000
  await button('Install Qwen3 4B').click()
  await dialog.getByText('LLaMA.cpp is required to run Qwen3 4B').waitFor()
  await dialog.getByRole('button', { name: 'Install' }).click()
  // At 50,000 bytes per second, the 400,000 bytes of this model take about eight seconds, which
  // leaves time to press the button before the download ends.
  await button('Pause Qwen3 4B').click()
  // The limit goes before the download resumes, so that the rest arrives quickly.
  delete hub.line.bytesPerSecond
  await button('Resume Qwen3 4B').click()
  await button('More options: Qwen3 4B').waitFor()

  // A failed download stays in the model's row until the user deletes it.
  await button('Install Gemma 3 1B').click()
  // The hub has no repository for this model, which makes the download fail.
  await page.getByText('Download failed: The model was not found').first().waitFor()
  // The message above may appear in more than one place, so the row itself is looked up in the
  // main part by the model's name.
  const failed = page.getByRole('main').getByRole('listitem').filter({ hasText: 'Gemma 3 1B' })
  await failed.getByRole('button', { name: 'Delete' }).click()
  await failed.getByRole('button', { name: 'Really Delete?' }).click()
  await button('Install Gemma 3 1B').waitFor()

  await openTab('Search')
  const search = page.getByRole('main').getByRole('textbox', { name: 'Search' })
  await search.fill('granny')
  await button('View details for acme/granny-eyes').click()
  await dialog.getByText('No installable model files found').waitFor()
  await dialog.getByRole('button', { name: 'Cancel' }).click()
  // The dialog locator fits whichever dialog is open. Without this wait, the next steps could
  // still meet the one that is closing.
  await dialog.waitFor({ state: 'detached' })
  await button('View details for acme/Granny-GGUF').click()
  await dialog.getByText('She knits').waitFor()
  await dialog.getByRole('radio', { name: 'Q8_0' }).click()
  await dialog.getByRole('button', { name: 'Install with LLaMA.cpp' }).click()
  await page.getByText('Granny Q8_0 was installed in LLaMA.cpp').first().waitFor()
  await cutLine()
  // A term not searched before, so that no earlier result can answer it.
  await search.fill('other')
  await page.getByText('Search is temporarily unavailable').waitFor()

  const ownModel = join(home, 'knitting.gguf')
  writeFileSync(ownModel, 'GGUF')
  await button('Import').click()
  await dialog.getByRole('button', { name: 'Select GGUF File' }).click()
  // The system's file dialog needs a display, so the path is typed.
  await dialog.getByRole('textbox', { name: 'Paths' }).fill(ownModel)
  await dialog.getByRole('button', { name: 'Save' }).click()
  await page.getByRole('button', { name: /^Manage: knitting/ }).waitFor()

  await button('Manage: Qwen3 4B').click()
  await dialog.getByLabel('Name').fill('Helper')
  await page.keyboard.press('Escape')
  await page.getByText('Discard your unsaved model changes?').waitFor()
  // The first Escape asks about the unsaved name. The second closes just that question, so the
  // model's dialog is still open with "Helper" in it and can be saved.
  await page.keyboard.press('Escape')
  await dialog.getByRole('button', { name: 'Save' }).click()
  await button('More options: Helper').click()
  await page.getByRole('menuitem', { name: 'Delete' }).click()
  await dialog.getByRole('button', { name: 'Remove' }).click()
  // Eight characters are enough to tell the rows apart: "knitting" has exactly eight, and "Granny
  // Q8_0" is listed under a name that begins with "Granny-Q". The renamed model must be gone, and
  // the failed one must not have come back. evaluateAll does not wait for rows, so the poll
  // repeats it.
  await expect.poll(() => page.getByRole('button', { name: /^Manage: / }).evaluateAll(rows => rows.map(row => row.textContent!.trim().slice(0, 8))), { timeout: 20_000 }).toEqual(['knitting', 'Granny-Q'])
}, 240_000)
