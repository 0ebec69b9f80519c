/*
 * Takes the program through the whole life of the proxy in one go: installing it, signing in to
 * two services, chatting, signing out of one, stopping it, removing it and installing it again. A
 * local server given by an environment variable delivers the release, so that a test build gets
 * installed. All helpers work on the same page, and each step builds on the state that the one
 * before has left, above all on the one conversation that is opened again after the stop and after
 * the new installation.
 */
import { expect, it, onTestFinished } from 'vitest'
import { getAvailablePort } from '#main/shell/whoAmI.ts'
import { cliProxyBuild } from '../world/cliProxyBuild.ts'
import { startEngineReleases } from '../world/engineReleases.ts'
import { makeHome, startProgram } from './startProgram.ts'

// On other platforms than Linux the test is skipped. The 180 seconds at its end have to cover two
// installations and three sign-ins.
it.runIf(process.platform === 'linux')('subscriptions of coding services answer in chats, as long as one is signed in and the proxy runs', async () => {
  const releases = await startEngineReleases({ 'router-for-me/CLIProxyAPI': [cliProxyBuild()] })
  onTestFinished(releases.stop)
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  const { page, quit } = await startProgram({ home, env: { ZIDEZAREZI_ADDRESS_GIT_HUB_API: releases.address } })
  onTestFinished(quit)
  // A path with a leading slash replaces the whole path of the current address and keeps its
  // origin.
  const open = (path: string) => page.goto(new URL(path, page.url()).href)
  // Goes from the element whose whole text is the name to its parent, so that a button or a state
  // is looked for beside this one service.
  const rowOf = (name: string) => page.getByText(name, { exact: true }).locator('..')
  const ask = async (text: string) => {
    await page.getByPlaceholder('Write a message').fill(text)
    await page.keyboard.press('Enter')
  }

  const install = async () => {
    // Other programs of this machine may have the usual port.
    const port = (await getAvailablePort())!
    // The function runs in the page and cannot see the variables of the test, so the port is
    // handed over as an argument. It has to be set before the installation, and the address
    // awaited at the end of install shows that it was used.
    await page.evaluate(port => globalThis.desktopApi!.sendAndReceive('zivuCliProxy:updateConfig', { port }), port)
    await page.getByRole('button', { name: 'Install', exact: true }).click()
    await page.getByLabel('I understand').check()
    await page.getByRole('dialog').getByRole('button', { name: 'Install', exact: true }).click()
    await page.getByText(`http://127.0.0.1:${port}`).waitFor()
  }
  const authorizeClaude = async () => {
    await rowOf('Claude Code').getByRole('button', { name: 'Authorize' }).click()
    await page.getByRole('dialog').getByRole('link', { name: 'Open Verification Page' }).waitFor()
    await rowOf('Claude Code').getByText('Authorized', { exact: true }).waitFor()
    // The sign-in closes the dialog without a click. An open one would be in the way of what the
    // test presses next.
    await page.getByRole('dialog').waitFor({ state: 'detached' })
  }

  await open('/settings/zivu-cli-proxy')
  await install()
  await authorizeClaude()
  await rowOf('Kimi').getByRole('button', { name: 'Authorize' }).click()
  await page.getByRole('dialog').getByText('XY12-AB34').waitFor()
  await rowOf('Kimi').getByText('Authorized', { exact: true }).waitFor()
  await page.getByRole('button', { name: 'Model Providers' }).click()
  // A locator is looked up at each use, so this one also finds the entry when the settings are
  // opened again to delete it.
  const provider = page.getByRole('listitem').filter({ hasText: 'Kimi' })
  await provider.waitFor()

  await open('/c/t/new')
  await page.getByRole('button', { name: 'Claude Opus 5.5' }).waitFor()
  await ask('Hello')
  await page.getByRole('article').getByText('You said: Hello').waitFor()
  // Read after the answer, because the chat began at /c/t/new and the later steps have to come
  // back to this very conversation.
  const conversation = page.url()

  // Deleting the provider of a service signs out of that service alone.
  await open('/settings/model-providers')
  await provider.getByRole('button').last().click()
  await page.getByRole('menuitem', { name: 'Delete' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click()
  await page.getByText('Provider deleted', { exact: true }).waitFor()
  await open('/settings/zivu-cli-proxy')
  await rowOf('Kimi').getByText('Not authorized').waitFor()
  await rowOf('Claude Code').getByText('Authorized', { exact: true }).waitFor()

  await page.getByRole('button', { name: 'Service actions' }).click()
  await page.getByRole('menuitem', { name: 'Stop Service' }).click()
  await page.getByText('Stopped', { exact: true }).waitFor()
  await page.goto(conversation)
  await ask('Still there?')
  await page.getByText('Zivu CLI Proxy is not running.').first().waitFor()
  // count() does not wait, so it comes after the message about the proxy. The chat must still name
  // its model while nothing can answer.
  expect(await page.getByRole('button', { name: 'Claude Opus 5.5' }).count()).toBe(1)

  // After another installation and sign-in the chat goes on with the model that it had.
  await open('/settings/zivu-cli-proxy')
  await page.getByRole('button', { name: 'Service actions' }).click()
  await page.getByRole('menuitem', { name: 'Remove' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Remove' }).click()
  // The proxy may get another port this time, so the conversation must not depend on the earlier
  // address.
  await install()
  await authorizeClaude()
  await page.goto(conversation)
  await ask('And now?')
  // The earlier prompt, which got no answer, is sent along.
  await page.getByRole('article').getByText('You said: Still there?').waitFor()
}, 180_000)
