/*
 * Shares tools, a toolset and a knowledge stack with a team and looks at what reaches the account
 * service. Uploads arrive there as PUT requests and withdrawn ones as DELETE requests. The service
 * keeps one list for the whole test, so the counts of deletions add up from step to step, and
 * lastUpload means something just after the message that a job is done.
 */
import { expect, it, onTestFinished } from 'vitest'
import { startAccountService } from '#test/world/accountService.ts'
import { prepareAccount, signIn } from './accountHome.ts'
import { makeHome, startProgram } from './startProgram.ts'
import { fillWorkspace } from './storedWorkspace.ts'

it.runIf(process.platform === 'linux')('gives the team a copy of what the user shares, without the secrets', async () => {
  const service = await startAccountService()
  // Vitest runs these hooks last one first, so the program quits before its home is removed and
  // the service stops.
  onTestFinished(service.stop)
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  await fillWorkspace(home, ({ addToolset, addKnowledgeStack }) => {
    // One tool is reached by address and carries a secret header, the other is started by a
    // command.
    addToolset('Incident Desk', { dashboards: { url: 'https://northwind.test/mcp', headers: { Authorization: 'Bearer secret' } }, runbooks: { command: 'runbooks', args: [] } })
    // The names matter: the upload of 'endless' does not finish by itself, and that of 'forbidden'
    // is refused.
    addToolset('Misplaced', { endless: { command: 'endless', args: [] }, forbidden: { command: 'forbidden', args: [] } })
    addKnowledgeStack({ id: 'ferries', title: 'Ferries', chunks: 1 })
  })
  const env = await prepareAccount(home, service)
  const { page, quit, pageErrors } = await startProgram({ home, env })
  onTestFinished(quit)
  const { origin } = new URL(page.url())
  const openMenu = async (name: string) => {
    await page.getByRole('treeitem', { name }).click({ button: 'right' })
    // Export is there with or without an account, so it shows that the menu has opened.
    await page.getByRole('menuitem', { name: 'Export' }).waitFor()
  }
  // Closes and reopens the menu until the entry is in it. The loop has no limit of its own; the
  // timeout of the test ends it.
  const share = async (name: string) => {
    const entry = page.getByRole('menuitem', { name: 'Share to Cloud...' })
    // Right after a load the program does not know yet who is signed in.
    for (await openMenu(name); await entry.count() === 0; await openMenu(name))
      await page.keyboard.press('Escape')
    await entry.click()
  }
  const lastUpload = () => service.requests.findLast(({ method }) => method === 'PUT')?.body

  await page.goto(`${origin}/toolbox`)
  await openMenu('runbooks')
  // Nobody is signed in yet, so sharing is not offered.
  expect(await page.getByRole('menuitem', { name: 'Share to Cloud...' }).count()).toBe(0)
  await page.keyboard.press('Escape')
  await signIn(page, { home, env, service })
  await page.getByText('Mira Okafor').first().waitFor()

  await share('runbooks')
  await page.getByText('Shared runbooks to cloud').first().waitFor()
  expect(lastUpload()).toMatchObject({ vornToolsExport: true, tools: [{ toolId: 'runbooks' }] })

  // A failed upload stays in the list of jobs, a stopped one leaves it.
  await share('forbidden')
  await page.getByRole('button', { name: '1 failed' }).click()
  await page.getByText('Access Denied (AccessDenied)').waitFor()
  await page.getByRole('button', { name: 'Dismiss' }).click()
  await share('endless')
  await page.getByRole('button', { name: 'Sharing endless' }).click()
  await page.getByRole('button', { name: 'Stop: Sharing endless' }).click()
  // Two deletions up to here, after one failed and one stopped upload.
  await expect.poll(() => service.requests.filter(({ method }) => method === 'DELETE')).toHaveLength(2)
  await expect.poll(() => page.getByText('Sharing endless').count()).toBe(0)

  await page.goto(`${origin}/toolbox/toolsets`)
  await share('Incident Desk')
  // A toolset asks for confirmation and names the team, whereas the single tools above were sent
  // at once.
  await page.getByRole('dialog', { name: 'Share “Incident Desk” with Platform' }).getByRole('button', { name: 'Share to Cloud' }).click()
  await page.getByText('Shared Incident Desk to cloud').first().waitFor()
  // The empty object matches any second tool, but the list must have exactly two.
  expect(lastUpload()).toMatchObject({ toolsets: [{ name: 'Incident Desk' }], tools: [{ toolId: 'dashboards', config: { headers: { Authorization: '' } } }, {}] })

  await page.goto(`${origin}/knowledge-stacks`)
  // Creates the vector database of the stack by a direct call to the desktop side, before the
  // stack is shared.
  await page.evaluate(() => desktopApi!.sendAndReceive('knowledgeStackV2SqliteVec:createDb', { knowledgeStackId: 'ferries', workspaceSlug: 'default', vectorDimensions: 2 }))
  await share('Ferries')
  await page.getByRole('dialog', { name: 'Share “Ferries” with Platform?' }).getByRole('button', { name: 'Share to Cloud' }).click()
  await page.getByText('Shared Ferries to cloud').first().waitFor()
  // A ZIP archive begins with the letters PK.
  expect(String(lastUpload()).slice(0, 2)).toBe('PK')

  await page.goto(`${origin}/toolbox`)
  await share('endless')
  await page.getByRole('button', { name: 'Sharing endless' }).waitFor()
  await page.getByRole('button', { name: 'Back', exact: true }).click()
  await page.getByRole('button', { name: /Mira Okafor/ }).click()
  await page.getByRole('menuitem', { name: 'Sign Out' }).click()
  // Signing out must stop the upload still under way, which adds the third deletion.
  await expect.poll(() => service.requests.filter(({ method }) => method === 'DELETE')).toHaveLength(3)
  await expect.poll(() => page.getByText('Sharing endless').count()).toBe(0)
  expect(pageErrors).toEqual([])
}, 120_000)
