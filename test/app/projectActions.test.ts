/*
 * Works on stored conversations through the sidebar and its menus, as a user would, and checks
 * which of them an action reaches. Each test opens a workspace of its own with just the
 * conversations it needs. Ids given there come back in addresses, in row keys and in the ids of
 * messages, which is how the tests find a certain chat again.
 */
import { readFile } from 'node:fs/promises'
import { expect, it } from 'vitest'
import { placeAtRest } from './placeAtRest.ts'
import { openWorkspace } from './storedWorkspace.ts'

it('archives the conversations of a project, and takes an exported one into it', async () => {
  const { page, open } = await openWorkspace(({ addProvider, addConversation }, endpoint) => {
    addProvider(endpoint, ['m-ok'])
    addConversation({ id: 'talk', title: 'Old talk', model: 'm-ok', chats: { a: [{ id: 'a1', text: 'Hello there' }] } })
  })
  await open('/c/t/talk')
  await page.getByRole('button', { name: 'Conversation actions' }).click()
  await page.getByRole('menuitem', { name: 'Export Conversation' }).press('ArrowRight')
  // Starts to wait before the click, because a download that begins earlier would be missed.
  const exported = page.waitForEvent('download')
  await page.getByRole('menuitem', { name: 'As ZIP' }).click()
  const archive = await readFile(await (await exported).path())

  await open('/c/t/new?project=talks')
  const choose = async (name: string) => {
    await page.getByRole('navigation', { name: 'Project' }).getByRole('button', { name: 'Talks' }).click()
    await page.getByRole('menuitem', { name }).click()
  }
  await choose('Archive All Conversations')
  await page.getByRole('button', { name: 'Archive All' }).click()
  await page.getByText('Archived 1 conversation', { exact: true }).waitFor()

  await choose('Import Conversation')
  const dialog = page.getByRole('dialog', { name: 'Import Conversation' })
  const importFile = async (buffer: Buffer) => {
    // With an empty type, the dialog has just the name and the content to go by.
    await dialog.locator('input[type=file]').setInputFiles({ name: 'talk.vornconv', mimeType: '', buffer })
    await dialog.getByRole('button', { name: 'Start Importing' }).click()
  }
  // A ZIP file has its directory at the end, so the first half cannot be read as an archive.
  await importFile(archive.subarray(0, archive.length / 2))
  await dialog.getByText('Nothing was imported.').waitFor()
  // The broken file is still listed after the failure and has to go before the whole one is tried.
  await dialog.getByRole('button', { name: 'Remove talk.vornconv', exact: true }).click()
  await importFile(archive)
  await dialog.getByText('1 chat · 1 message').waitFor()
  await page.keyboard.press('Enter')
  await page.getByText('Hello there').waitFor()
  // The import must get an id of its own, since the archived original still has "talk". The check
  // also fails if the page stays at "?project=talks".
  expect(page.url()).not.toContain('talk')
})

it('names all that a selection deletes, and takes neither a held key nor a double click for an answer', async () => {
  const { page } = await openWorkspace(({ addProvider, addConversation }, endpoint) => {
    addProvider(endpoint, ['m-ok'])
    for (const name of ['One', 'Two', 'Three'])
      addConversation({ id: name, title: `Talk ${name}`, model: 'm-ok', chats: { [`chat${name}`]: [{ id: `message${name}`, text: 'Hello there' }] } })
  }, { path: '/c/t/One' })
  const dialog = page.getByRole('dialog')
  const row = (name: string) => page.locator(`[role=treeitem][data-node-key=${name}]`)
  await page.locator('#message-messageOne').hover()
  // The second click falls when the dialog may already be open. If it counted as an answer, there
  // would be no "Cancel" left to click.
  await page.getByRole('button', { name: 'Delete Message' }).dblclick()
  await dialog.getByRole('button', { name: 'Cancel' }).click()

  // Adds to the selection, in which the open chat "One" already counts. That is why the dialog has
  // to name both.
  await row('Two').click({ modifiers: ['Control'] })
  await row('Two').click({ button: 'right' })
  // Takes the focus without a click, so that the held key chooses the item.
  await page.getByRole('menuitem', { name: 'Delete' }).focus()
  for (const _ of Array.from({ length: 10 })) {
    // Pressing again without a release counts as a repeat. Ten rounds of 50 ms hold the key for
    // half a second, long enough to reach the dialog, which must stay open.
    await page.keyboard.down('Enter')
    await page.waitForTimeout(50)
  }
  await page.keyboard.up('Enter')
  // The "$" makes sure that no third title follows.
  await dialog.getByText(/Talk One\s+Talk Two$/).waitFor()
  await dialog.getByRole('button', { name: 'Delete' }).click()
  await row('Two').waitFor({ state: 'detached' })
  // The page behind a dialog has no roles until the dialog has gone.
  await expect.poll(() => page.getByRole('treeitem', { name: 'Talk' }).allInnerTexts()).toContain('Talk Three')
})

it('leaves an open chat alone whose row is folded away', async () => {
  const { page } = await openWorkspace(({ addProvider, addConversation }, endpoint) => {
    addProvider(endpoint, ['m-ok'])
    addConversation({ id: 'old', title: 'Old', model: 'm-ok', archivedAt: '2026-01-01 00:00:00', chats: { a: [{ id: 'a1', text: 'Hello there' }] } })
    addConversation({ id: 'new', title: 'New', model: 'm-ok', chats: { b: [] } })
  }, { path: '/c/t/old' })
  await page.locator('#message-a1').waitFor()
  const archive = page.getByRole('treeitem', { name: 'Archive', exact: true })
  const old = page.locator('[role=treeitem][data-node-key="archived:old"]')
  await archive.click()
  await old.waitFor()
  // Folds the archive again, so the open chat no longer has a row in the sidebar.
  await archive.click()
  await old.waitFor({ state: 'detached' })
  // Unlike in the test above, the open chat must not join this selection: nobody can see that it
  // would be deleted, too.
  await page.locator('[role=treeitem][data-node-key=new]').click({ modifiers: ['Control'] })
  await page.locator('[role=treeitem][data-node-key=new]').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Delete' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click()
  await page.locator('[role=treeitem][data-node-key=new]').waitFor({ state: 'detached' })
  expect(page.url()).toContain('/c/t/old')
  expect(await page.locator('#message-a1').count()).toBe(1)
})

it('keeps a menu beside its row, and the sidebar where it was left', async () => {
  const { page } = await openWorkspace(({ addProvider, addConversation }, endpoint) => {
    addProvider(endpoint, ['m-ok'])
    // Numbers of two digits keep the names apart: "Talk 1" would also match "Talk 10".
    for (let number = 10; number < 60; number++)
      addConversation({ id: `talk${number}`, title: `Talk ${number}`, model: 'm-ok', chats: { [`chat${number}`]: [{ id: `message${number}`, text: 'Hello there' }] } })
  }, { path: '/c/t/talk10' })
  const tree = page.getByRole('tree', { name: 'Conversations' })
  const row = (name: string) => tree.getByRole('treeitem', { name })
  await row('Talk 59').waitFor()
  await tree.evaluate(element => element.scrollTop = 560)

  await row('Talk 35').hover()
  await row('Talk 35').getByRole('button').click()
  // Gives undefined while the menu is not visible; the poll below then simply tries again.
  const topOfMenu = async () => (await page.getByRole('menu').boundingBox())?.y
  // Measured at rest, because a place taken while the menu still moves would be no fair
  // comparison.
  const top = await placeAtRest(page.getByRole('menu'))
  await page.getByRole('menuitem', { name: 'Rename' }).hover()
  // The menu of the other row is still open here. It has to give way to one that stands further
  // down, beside the row clicked now.
  await row('Talk 34').click({ button: 'right' })
  await expect.poll(topOfMenu).toBeGreaterThan(top)

  await page.keyboard.press('Escape')
  const end = await tree.evaluate((element) => {
    element.scrollTop = element.scrollHeight
    // The browser limits the value to what can be scrolled, so it is read back: a height of 1500
    // in a view of 600 gives 900, not 1500.
    return element.scrollTop
  })
  await page.getByRole('button', { name: 'Settings' }).click()
  await page.getByRole('button', { name: 'Back', exact: true }).click()
  await expect.poll(() => tree.evaluate(element => element.scrollTop)).toBe(end)
})
