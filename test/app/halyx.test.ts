/*
 * Pairs the program with a Halyx server on this machine, chats through the connection, and then
 * deletes the workspace that made it. The server has to run first, because its address goes into
 * the program's environment. One page carries the whole way, so each stage needs the one before:
 * the workspace Lab holds the connection, the connection brings the model, and the deletion must
 * leave the server without a token.
 */
import { expect, it, onTestFinished } from 'vitest'
import { HALYX_CODE, startHalyx } from '#test/world/halyx.ts'
import { makeHome, startProgram } from './startProgram.ts'

it('the server product of this machine lends its models to a workspace until that is deleted', async () => {
  const server = await startHalyx()
  onTestFinished(server.stop)
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  const { page, pageErrors, quit } = await startProgram({ home, env: { ZIDEZAREZI_ADDRESS_HALYX_SERVER: server.address } })
  onTestFinished(quit)
  const open = (path: string) => page.goto(new URL(path, page.url()).href)
  const dialog = page.getByRole('dialog')
  const workspaceMenu = (name: string) => page.locator('aside').getByRole('button', { name, exact: true })

  await workspaceMenu('Home').click()
  await page.getByRole('menuitem', { name: 'New Workspace' }).click()
  await dialog.getByLabel('Workspace Name').fill('Lab')
  await page.keyboard.press('Enter')
  await workspaceMenu('Lab').waitFor()

  await open('/settings/model-providers')
  const card = page.getByRole('status').filter({ hasText: 'Vorn Halyx', has: page.getByRole('button') })
  await card.getByRole('button', { name: 'Connect' }).click()
  await card.getByText(HALYX_CODE).waitFor()
  // Cancelling must leave the card able to start again, so the second Connect has to show the code
  // as well.
  await card.getByRole('button', { name: 'Cancel' }).click()
  await card.getByRole('button', { name: 'Connect' }).click()
  await card.getByText(HALYX_CODE).waitFor()
  await server.denyPairing()
  await card.getByText('The request was denied in Vorn Halyx.').waitFor()
  await card.getByRole('button', { name: 'Try Again' }).click()
  await card.getByText(HALYX_CODE).waitFor()
  expect(await server.answerPairing()).toBe(204)
  // The notice that tells of the connection is an item of a list, too.
  await page.getByRole('main').getByRole('listitem').filter({ hasText: 'Vorn Halyx' }).waitFor()
  // The locator is looked up anew on each try, so this waits until no status with that name and a
  // button is left.
  await card.waitFor({ state: 'detached' })

  // After a reload, the provider still has its token, which only the secrets hold.
  await open('/c/t/new')
  await page.locator('button[aria-haspopup="listbox"]').first().click()
  await page.getByRole('option', { name: 'm-ok', exact: true }).click()
  await page.getByPlaceholder('Write a message').fill('Hello')
  await page.keyboard.press('Enter')
  await page.getByRole('article').getByText('You said: Hello').waitFor()

  await workspaceMenu('Lab').click()
  await page.getByRole('menuitem', { name: 'Lab', exact: true }).press('ArrowRight')
  await page.getByRole('menuitem', { name: 'Delete Workspace' }).click()
  await dialog.getByRole('button', { name: 'Delete' }).click()
  await workspaceMenu('Home').waitFor()
  // Read once and without polling: the token must be gone from the server by the time the sidebar
  // shows Home.
  expect(server.tokens.size).toBe(0)
  // The denied pairing above may report itself as a page error; errors of other kinds fail the
  // test.
  expect(pageErrors.filter(error => !error.includes('was denied'))).toEqual([])
}, 180_000)
