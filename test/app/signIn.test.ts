/*
 * Covers signing in through an organization. The first test looks at the page on which the browser
 * ends up, which turns the answer into a vorn: link. The second goes the whole way as a newcomer:
 * the program asks the system to open an address, agree() follows it in a tab, and a second start
 * of the program brings the link back. The third signs in as an administrator and compares the
 * service's own data with what was clicked.
 */
import { once } from 'node:events'
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { ADMIN, MEMBER, startAccountService } from '#test/world/accountService.ts'
import { startOpenAICompatible } from '#test/world/openaiCompatible.ts'
import { startSearchService } from '#test/world/searchServices.ts'
import { startStandIn } from '#test/world/standIn.ts'
import { launchBrowser } from '../launchBrowser.ts'
import { prepareAccount, signIn } from './accountHome.ts'
import { makeHome, spawnProgram, startProgram } from './startProgram.ts'

it('the page to which a sign-in comes back hands the answer to the program that began it', async () => {
  const html = await readFile(join(import.meta.dirname, '../../ui/public/sso/callback/index.html'))
  // Answers whatever address is asked for with the same page, so the differences below come from
  // the script in the page.
  const server = await startStandIn((_, response) => response.writeHead(200, { 'Content-Type': 'text/html' }).end(html))
  onTestFinished(server.stop)
  const browser = await launchBrowser()
  onTestFinished(() => browser.close())
  const page = await browser.newPage()

  await page.goto(`${server.address}/sso/callback?code=a%26b&state=desktop:1&session_state=x`, { waitUntil: 'commit' })
  // The code keeps its encoded ampersand; decoded, 'a&b' would fall apart into two parameters. The
  // colon of the state gets encoded, and session_state is not passed on.
  expect(await page.getByRole('link', { name: 'Open Vorn Studio' }).getAttribute('href')).toBe('vorn://sso/callback?code=a%26b&state=desktop%3A1')
  // The page has removed the query, so the code does not stay in the address.
  expect(page.url()).toBe(`${server.address}/sso/callback`)

  // This state lacks the 'desktop:' of the one above, so there must be no link to open.
  await page.goto(`${server.address}/sso/callback?code=a&state=1`)
  await page.getByText('did not begin in Vorn Studio').waitFor()
  expect(await page.getByRole('link').count()).toBe(0)
})

// Limited to Linux, where programs open addresses through xdg-open, which the test replaces.
it.runIf(process.platform === 'linux')('who signs in works with models and searches of the team until the account is gone', async () => {
  const models = await startOpenAICompatible()
  onTestFinished(models.stop)
  const search = await startSearchService('tavily')
  onTestFinished(search.stop)
  const service = await startAccountService({ modelsAddress: models.address })
  onTestFinished(service.stop)
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  const env = { ...await prepareAccount(home, service), ZIDEZAREZI_ADDRESS_WEB_APP: `${service.address}/app`, ZIDEZAREZI_ADDRESS_TAVILY_API: search.address }
  // Instead of opening a browser, this script appends the address to a file, one per line. Without
  // the executable mode it could not be started.
  await writeFile(join(home, 'tools', 'xdg-open'), `#!/bin/sh\necho "$1" >> '${home}/opened'\n`, { mode: 0o755 })
  const { page, browser, quit } = await startProgram({ home, env, isNewcomer: true })
  onTestFinished(quit)

  /** What the system's browser does, once the user has agreed there. */
  async function agree(attempt: number): Promise<void> {
    // The number of lines must equal the attempt. Otherwise the second call could read the first
    // address again before the program has asked for the new one. A file that does not exist yet
    // also leads to another try.
    const address = await vi.waitFor(async () => {
      const opened = (await readFile(join(home, 'opened'), 'utf8')).trim().split('\n')
      expect(opened).toHaveLength(attempt)
      return opened.at(-1)!
    }, 20_000)
    const tab = await browser.newPage()
    await tab.goto(address, { waitUntil: 'commit' })
    const link = await tab.getByRole('link', { name: 'Open Vorn Studio' }).getAttribute('href')
    await tab.close()
    // Starts the program a second time with the link as its argument, as the system would. This
    // process has to hand the link over and exit; if it stayed open, the test would hang here
    // until its timeout.
    await once(spawnProgram({ home, env, args: [link!] }), 'exit')
  }

  await page.getByRole('button', { name: 'For work' }).click()
  await page.getByRole('link', { name: 'Sign in with your organization' }).click()
  await page.getByLabel('E-mail').fill('nobody@northwind.test')
  await page.getByLabel('Sign-in Address').fill(`${service.address}/oidc`)
  await page.getByLabel('Client ID').fill('vorn')
  await page.getByRole('button', { name: 'Continue in Browser' }).click()
  await page.getByText('Waiting for the browser').waitFor()
  // The organization agrees, but its team has no such member, so the refusal comes after the
  // browser's part.
  await agree(1)
  await page.getByText('Northwind has no member with this e-mail.').waitFor()

  // Just the e-mail is filled in again: the address and client ID must have outlasted the failed
  // attempt.
  await page.getByLabel('E-mail').fill(MEMBER)
  await page.getByRole('button', { name: 'Try Again in Browser' }).click()
  await page.getByText('Waiting for the browser').waitFor()
  await agree(2)

  const account = page.getByRole('button', { name: 'Mira Okafor' })
  await account.getByText('Platform · Member').waitFor()
  await page.getByRole('button', { name: 'Show extra add-ons' }).click()
  await page.getByRole('button', { name: 'Real Time Data' }).click({ button: 'right' })
  const picker = page.getByRole('form', { name: 'Real Time Data' })
  await picker.getByRole('combobox').first().click()
  // Looked up on the page and not in the picker, since the list of options need not lie inside the
  // form.
  await page.getByRole('group', { name: 'Team Providers' }).getByRole('option', { name: 'Tavily' }).click()
  await picker.getByRole('button', { name: 'Use Tavily' }).click()
  const composer = page.getByRole('textbox', { name: 'Message', exact: true })
  await composer.fill('Hello team')
  await composer.press('Enter')
  await page.getByText('You said:').first().waitFor()
  // The model is paid for by the key of the current team, Platform; the user has entered no key at
  // all.
  expect(models.requests.at(-1)!.headers.authorization).toBe('Bearer key-of-platform')
  expect(search.requests[0]!.headers.authorization).toBe('Bearer tavily-of-the-team')

  // A page that has just begun does not know yet that the team has a key.
  await page.reload()
  await page.getByRole('button', { name: 'Real Time Data' }).click({ button: 'right' })
  // Polled, because the button becomes usable when the answer of the service is in.
  await expect.poll(() => picker.getByRole('button', { name: 'Use Tavily' }).isEnabled()).toBe(true)
  await page.keyboard.press('Escape')

  await account.click()
  await page.getByRole('menuitem', { name: 'Research' }).click()
  await account.getByText('Research · Member').waitFor()
  // Changing the team must fetch the providers of the new one, so the latest request carries its
  // name.
  await expect.poll(() => service.requests.at(-1)!.path).toBe('/api/team/research/modelProviders')

  // Suspends the member in the service itself. The program learns of it with the reload.
  service.people.find(({ email }) => email === MEMBER)!.isActive = false
  await page.reload()
  await page.getByText('Your account is suspended').waitFor()
  await page.getByRole('link', { name: 'Go On Without an Account' }).click()
  await page.getByRole('button', { name: 'Sign In' }).waitFor()
  // The session must be gone on the desktop side too, not just hidden in the page.
  expect(await page.evaluate(() => desktopApi!.get('account:getSession'))).toBeUndefined()
}, 180_000)

it.runIf(process.platform === 'linux')('administrators change people and teams, as quickly as they like', async () => {
  const service = await startAccountService()
  onTestFinished(service.stop)
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  const env = await prepareAccount(home, service)
  const { page, quit } = await startProgram({ home, env })
  onTestFinished(quit)
  await signIn(page, { home, env, service, email: ADMIN })
  await page.getByRole('button', { name: /Admin/ }).click()
  // Once the service has answered, the teams appear above "People and Teams" and move it.
  await page.getByRole('menuitem', { name: 'Research' }).waitFor()
  await page.getByRole('menuitem', { name: 'People and Teams' }).click()

  // Takes the member out of both teams, the second before the service has answered for the first.
  const drawer = page.getByRole('dialog', { name: 'People and Teams' })
  await drawer.getByRole('button', { name: 'Change Mira Okafor' }).click()
  // Both clicks happen in one go inside the page, so no answer can come in between. If the second
  // change started from the old list of teams, it would put the member back into the first.
  await page.getByRole('menuitem', { name: /Platform|Research/ }).evaluateAll((teams: HTMLElement[]) => teams.forEach(team => team.click()))
  await expect.poll(() => service.people.find(({ email }) => email === MEMBER)!.teams).toEqual([])

  await drawer.getByRole('tab', { name: 'Teams' }).click()
  const name = drawer.getByRole('textbox')
  await name.fill('Night Shift')
  await name.press('Enter')
  // The second Enter follows at once and must not create another team.
  await name.press('Enter')
  await drawer.getByRole('listitem').filter({ hasText: 'Night Shift' }).waitFor()
  // Checked after the team is listed, when the first request has been answered.
  expect(service.requests.filter(({ method, path }) => method === 'POST' && path === '/api/team')).toHaveLength(1)
})
