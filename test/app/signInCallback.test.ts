/*
 * Serves the callback page from a local server and checks in a real browser that it builds a vorn:
 * link for a state with 'desktop:' and offers none for a state without it.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { expect, it, onTestFinished } from 'vitest'
import { findBrowser } from '#main/host/browserLookup.ts'
import { startStandIn } from '#test/world/standIn.ts'

it('the page to which a sign-in comes back hands the answer to the program that began it', async () => {
  const html = await readFile(join(import.meta.dirname, '../../ui/public/sso/callback/index.html'))
  const server = await startStandIn((_, response) => response.writeHead(200, { 'Content-Type': 'text/html' }).end(html))
  onTestFinished(server.stop)
  // playwright-core brings no browser along, so one installed on the machine is looked up.
  const browser = await chromium.launch({ executablePath: findBrowser() })
  onTestFinished(() => browser.close())
  const page = await browser.newPage()

  await page.goto(`${server.address}/sso/callback?code=a%26b&state=desktop:1&session_state=x`, { waitUntil: 'commit' })
  // The encoded ampersand in the code must survive, and session_state is left out.
  expect(await page.getByRole('link', { name: 'Open Vorn Studio' }).getAttribute('href')).toBe('vorn://sso/callback?code=a%26b&state=desktop%3A1')
  expect(page.url()).toBe(`${server.address}/sso/callback`)

  await page.goto(`${server.address}/sso/callback?code=a&state=1`)
  await page.getByText('did not begin in Vorn Studio').waitFor()
  expect(await page.getByRole('link').count()).toBe(0)
})
