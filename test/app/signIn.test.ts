import { once } from 'node:events'
import { chmod, mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { expect, it, onTestFinished } from 'vitest'
import { findBrowser } from '#main/host/browserLookup.ts'
import { MEMBER, startAccountService } from '#test/world/accountService.ts'
import { startStandIn } from '#test/world/standIn.ts'
import { makeHome, spawnProgram, startProgram } from './startProgram.ts'

it('the page to which a sign-in comes back hands the answer to the program that began it', async () => {
  const html = await readFile(join(import.meta.dirname, '../../ui/public/sso/callback/index.html'))
  const server = await startStandIn((_, response) => response.writeHead(200, { 'Content-Type': 'text/html' }).end(html))
  onTestFinished(server.stop)
  const browser = await chromium.launch({ executablePath: findBrowser() })
  onTestFinished(() => browser.close())
  const page = await browser.newPage()

  await page.goto(`${server.address}/sso/callback?code=a%26b&state=desktop:1&session_state=x`, { waitUntil: 'commit' })
  expect(await page.getByRole('link', { name: 'Open Vorn Studio' }).getAttribute('href')).toBe('vorn://sso/callback?code=a%26b&state=desktop%3A1')
  expect(page.url()).toBe(`${server.address}/sso/callback`)

  await page.goto(`${server.address}/sso/callback?code=a&state=1`)
  await page.getByText('did not begin in Vorn Studio').waitFor()
  expect(await page.getByRole('link').count()).toBe(0)
})

it.runIf(process.platform === 'linux')('the system brings the answer to the program that runs', async () => {
  const service = await startAccountService()
  onTestFinished(service.stop)
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  // The system's own keeps what it registers for all programs of this user.
  const tools = join(home, 'tools')
  await mkdir(tools)
  await writeFile(join(tools, 'xdg-mime'), '#!/bin/sh\n')
  await chmod(join(tools, 'xdg-mime'), 0o755)
  const env = {
    PATH: `${tools}:${process.env.PATH}`,
    XDG_DATA_HOME: join(home, 'share'),
    ZIDEZAREZI_ADDRESS_ACCOUNT_API: `${service.address}/api`,
    ZIDEZAREZI_ADDRESS_WEB_APP: 'https://app.northwind.test',
  }
  const { page, quit } = await startProgram({ home, env })
  onTestFinished(quit)
  await page.waitForSelector('aside')

  const address = await page.evaluate(payload => desktopApi!.doSsoLogin(payload), { issuerUrl: `${service.address}/oidc`, clientId: 'vorn', loginEmail: MEMBER })
  const { headers } = await fetch(address, { redirect: 'manual' })
  const link = headers.get('location')!.replace('https://app.northwind.test', 'vorn:/')
  const launched = spawnProgram({ home, env, args: [link] })
  await once(launched, 'exit')
  await expect.poll(() => page.evaluate(() => desktopApi!.get('account:getSession'))).toMatchObject({ role: 'member' })
}, 120_000)
