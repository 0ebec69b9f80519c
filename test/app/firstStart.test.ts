import type { Page } from 'playwright-core'
import type { RunningProgram } from './startProgram.ts'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { getAvailablePort } from '#main/shell/whoAmI.ts'
import { writeTinyModel } from '../desktop/tinyModel.ts'
import { startEngineReleases } from '../world/engineReleases.ts'
import { llamaCppBuild } from '../world/llamaCppBuild.ts'
import { startModelHub } from '../world/modelHub.ts'
import { startOpenAICompatible } from '../world/openaiCompatible.ts'
import { startStandIn } from '../world/standIn.ts'
import { makeHome, startProgram } from './startProgram.ts'

async function openHome() {
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  return async (env?: Record<string, string>): Promise<RunningProgram> => {
    const program = await startProgram({ home, env, isNewcomer: true })
    onTestFinished(program.quit)
    return program
  }
}

const press = (page: Page, name: string) => page.getByRole('button', { name }).first().click()

it.runIf(process.platform === 'linux')('a first model comes while its user goes on, also after a reload, and waits in the first conversation', async () => {
  const releases = await startEngineReleases({ 'ggml-org/llama.cpp': llamaCppBuild() })
  onTestFinished(releases.stop)
  const hub = await startModelHub({ repositories: { 'Qwen/Qwen3-0.6B-GGUF': { 'Qwen3-0.6B-Q8_0.gguf': Buffer.alloc(400_000, 'GGUF') } } })
  onTestFinished(hub.stop)
  const start = await openHome()
  const { page, quit } = await start({ ZIDEZAREZI_ADDRESS_GIT_HUB_API: releases.address, ZIDEZAREZI_ADDRESS_MODEL_HUB: hub.address })
  await page.getByText('What brings you to Vorn Studio?').waitFor()
  // Other programs of this machine may have the usual port.
  await page.evaluate(async (port) => {
    await globalThis.desktopApi!.sendAndReceive('llamacppService:updateServiceConfigs', { port })
    localStorage.setItem('localModels.engine', 'llamacpp')
  }, (await getAvailablePort())!)
  await page.reload()

  await press(page, 'For work')
  await page.getByRole('slider').press('Home')
  hub.line.bytesPerSecond = 40_000
  // The second click hits whatever has moved to the button's place.
  await page.getByRole('button', { name: 'Download' }).dblclick()
  await page.getByRole('button', { name: 'Pause Qwen3 0.6B' }).waitFor()
  await page.reload()
  await press(page, 'For work')
  await page.getByRole('button', { name: 'Pause Qwen3 0.6B' }).waitFor()
  await press(page, 'Next')
  await press(page, 'Get to work')
  await page.getByText('Your model is on its way').waitFor()
  delete hub.line.bytesPerSecond
  await page.getByRole('heading', { name: 'Qwen3 0.6B' }).waitFor()

  await page.getByText('Added to your library:').waitFor()
  await page.getByRole('link', { name: /persona/ }).click()
  await page.getByText('Research Analyst').first().waitFor()
  await quit()

  const again = await start()
  await again.page.getByRole('heading', { name: 'Qwen3 0.6B' }).waitFor()
  expect(await again.page.getByText('Added to your library:').count()).toBe(0)
})

async function chooseGuide(page: Page, endpoint: string): Promise<void> {
  await press(page, 'Or connect an AI provider')
  const form = page.getByRole('dialog')
  await form.getByRole('combobox').first().click()
  await page.getByRole('option', { name: 'OpenAI Compatible' }).click()
  await form.getByLabel('Inference Endpoint').fill(endpoint)
  await form.getByRole('checkbox', { name: 'm-ok' }).click()
  await press(page, 'Save Provider')
  await press(page, 'Chat with Vorn Studio Docs')
  await press(page, 'Start chatting with Vorn Clippy')
  await page.getByText('Vorn Clippy').first().waitFor()
}

it('a guide has read the handbook, which a server may have in a newer form', async () => {
  const provider = await startOpenAICompatible()
  onTestFinished(provider.stop)
  const { page, quit } = await (await openHome())()
  await press(page, 'Just exploring')
  const { appData } = await page.evaluate(() => globalThis.desktopApi!.get('getWhoAmI'))
  writeTinyModel(join(appData.dataPath!, 'transformers', 'Xenova/all-MiniLM-L6-v2'), { workspaces: [1, 0], keyboard: [0, 1] })
  await chooseGuide(page, `${provider.address}/v1`)
  await page.getByPlaceholder('Write a message').fill('workspaces')
  await page.keyboard.press('Enter')
  await page.getByText('You said:').first().waitFor()
  expect(JSON.stringify(provider.requests)).toContain('A workspace has its own conversations')

  const archive = join(appData.dataPath!, 'handbook.vornks')
  await press(page, 'Knowledge Stacks')
  await page.getByRole('treeitem', { name: 'Handbook' }).click()
  await press(page, 'Stack actions')
  await page.getByRole('menuitem', { name: 'Export...' }).click()
  await page.getByLabel('Paths').fill(archive)
  await page.getByRole('dialog').getByRole('button', { name: 'Save' }).click()
  await page.getByText(`Exported to ${archive}`).last().waitFor()
  await quit()

  const assets = await startStandIn(({ path }, response) => path === '/handbook.vornks' ? response.end(readFileSync(archive)) : response.writeHead(404).end())
  onTestFinished(assets.stop)
  const other = await (await openHome())({ ZIDEZAREZI_ADDRESS_ASSETS: assets.address })
  await press(other.page, 'Just exploring')
  // This home has no model to compose the handbook: the server's copy is composed already.
  await chooseGuide(other.page, `${provider.address}/v1`)
})
