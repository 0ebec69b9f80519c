/*
 * Takes one running program through a chain of changes to stored data: deleting messages and
 * conversations, cutting replies, changing workspaces, archiving and locking. The provider, the
 * home and the program are made once in beforeAll and shared, so the tests depend on their order.
 * The conversation "short", for example, loses its first message in the first test, has to outlive
 * the archiving, and shows its remaining answer in the last test. A test that changes the
 * workspace must therefore return to Home, where the conversations are.
 */
import type { StandIn } from '#test/world/standIn.ts'
import type { RunningProgram } from './startProgram.ts'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { startOpenAICompatible } from '#test/world/openaiCompatible.ts'
import { makeHome, startProgram } from './startProgram.ts'
import { fillWorkspace } from './storedWorkspace.ts'

let provider: StandIn
let home: Awaited<ReturnType<typeof makeHome>>
let program: RunningProgram

beforeAll(async () => {
  provider = await startOpenAICompatible()
  home = await makeHome()
  await fillWorkspace(home.home, ({ addProvider, addConversation }) => {
    // Conversations on m-slow are those whose reply must still be running when the test
    // interferes.
    addProvider(`${provider.address}/v1`, ['m-ok', 'm-slow'])
    // The answer names the question as its parent. Deleting a1 thus takes away what a2 hangs on,
    // which is the case the first test needs.
    addConversation({ id: 'short', title: 'Short talk', model: 'm-ok', chats: { a: [{ id: 'a1', text: 'First question' }, { id: 'a2', parent: 'a1', text: 'First answer' }] } })
    for (const id of ['one', 'two'])
      addConversation({ id, title: `Talk ${id}`, model: 'm-ok', chats: { [`chat-${id}`]: [{ id: `message-${id}`, text: 'Once' }] } })
    addConversation({ id: 'old', title: 'Old talk', model: 'm-ok', chats: { e: [{ id: 'e1', text: 'Once' }] } })
    // Two chats in one conversation give two composers on its page, and so two replies that run at
    // the same time.
    addConversation({ id: 'slow', title: 'Slow talk', model: 'm-slow', chats: { b: [{ id: 'b1', text: 'Begin' }, { id: 'b2', parent: 'b1', text: 'Begun' }], d: [{ id: 'd1', text: 'Begin' }, { id: 'd2', parent: 'd1', text: 'Begun' }] } })
    addConversation({ id: 'left', title: 'Left talk', model: 'm-slow', chats: { c: [{ id: 'c1', text: 'Begin' }, { id: 'c2', parent: 'c1', text: 'Begun' }] } })
  })
  program = await startProgram({ home: home.home })
})
afterAll(async () => {
  // If beforeAll fails halfway, some of these were never set; the optional calls let the others
  // still be cleaned up. The program quits before its home is removed, since it works on the files
  // there.
  await program?.quit()
  await provider?.stop()
  await home?.remove()
})

/**
 * These are functions because program is only set once beforeAll has run.
 */
const sidebar = () => program.page.locator('aside')
const dialog = () => program.page.getByRole('dialog')
/**
 * Resolving against the present address keeps the origin, so no test has to know the port. It
 * loads the page anew.
 */
const open = (path: string) => program.page.goto(new URL(path, program.page.url()).href)
/**
 * The name matches as a part and regardless of case, so one title can match several tree items.
 * Playwright refuses to click on more than one match, which is why the clicks below take last().
 */
const talk = (title: string) => sidebar().getByRole('treeitem', { name: title })

/**
 * Sends a message in each of the first `chats` composers and returns once that many replies have
 * begun, not when they are complete. With chats = 2 it waits for the match at index 1, the second
 * one. Callers rely on the replies still running afterwards.
 */
async function ask(conversationId: string, chats = 1): Promise<void> {
  await open(`/c/t/${conversationId}`)
  for (let index = 0; index < chats; index++) {
    const composer = program.page.getByPlaceholder('Write a message').nth(index)
    await composer.fill('Go on')
    await composer.press('Enter')
  }
  await program.page.getByRole('article').getByText(/One word after/).nth(chats - 1).waitFor()
}

/**
 * Goes through two levels: the button in the sidebar opens the menu, and the item with the
 * workspace's own name opens a submenu on ArrowRight, where the entry is.
 */
async function chooseFromWorkspaceMenu(workspace: string, entry: string): Promise<void> {
  await sidebar().getByRole('button', { name: workspace, exact: true }).click()
  await program.page.getByRole('menuitem', { name: workspace, exact: true }).press('ArrowRight')
  await program.page.getByRole('menuitem', { name: entry }).click()
}

it('deletes the first message, and the answer stays', async () => {
  const { page } = program
  await open('/c/t/short')
  await page.getByText('First question').hover()
  await page.locator('#message-a1').getByRole('button', { name: 'Delete Message' }).click()
  await dialog().getByRole('button', { name: 'Delete' }).click()
  await page.getByText('First question').waitFor({ state: 'detached' })
  // The reload drops what the page holds in memory, so the answer has to come back from storage
  // without its parent.
  await page.reload()
  await page.getByText('First answer').waitFor()
  expect(await page.getByText('First question').count()).toBe(0)
})

it('deletes all selected conversations at once', async () => {
  const { page } = program
  await open('/c/t/one')
  // The open conversation counts as selected. Adding one with Control therefore makes two, which
  // the dialog must name, and the right click on a selected item must not shrink the selection to
  // that item.
  await talk('Talk two').last().click({ modifiers: ['Control'] })
  await talk('Talk two').last().click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Delete', exact: true }).click()
  await dialog().getByText('This removes 2 conversations').waitFor()
  // Neither the click with Control nor the menu may have opened the other conversation.
  expect(page.url()).toContain('/c/t/one')
  await dialog().getByRole('button', { name: 'Delete' }).click()
  await page.waitForURL(/\/c\/t\/new/)
  // The sidebar may follow the address a moment later.
  await expect.poll(() => sidebar().getByRole('treeitem', { name: /^Talk (?:one|two)/ }).count()).toBe(0)
})

it('asks before a new page cuts a reply, and stops the replies of a conversation that is deleted', async () => {
  const { page } = program
  // This reply has to be running still when the new workspace is confirmed, or there would be
  // nothing to ask about.
  await ask('left')
  await sidebar().getByRole('button', { name: 'Home', exact: true }).click()
  await page.getByRole('menuitem', { name: 'New Workspace' }).click()
  await dialog().getByLabel('Workspace Name').fill('Lab')
  await page.keyboard.press('Enter')
  await page.getByText('One task is still running').waitFor()
  // Two dialogs are open here, the one for the name and the question above it. The question may
  // have either role, so the last match of both is taken; the first could be the Cancel of the
  // name dialog.
  await page.getByRole('alertdialog').or(dialog()).last().getByRole('button', { name: 'Cancel' }).click()
  await page.getByText('One task is still running').waitFor({ state: 'detached' })
  // These words go beyond those that ask waited for, so the reply was not cut by the question.
  await page.getByText(/One word after the other, and a long/).first().waitFor()
  // Cancelling the question leaves the name dialog open, and it would cover the page for the next
  // steps.
  await dialog().getByRole('button', { name: 'Cancel' }).click()

  await ask('slow', 2)
  await talk('Slow talk').last().click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Delete', exact: true }).click()
  await dialog().getByText('Slow talk').waitFor()
  await dialog().getByRole('button', { name: 'Delete' }).click()
  await page.waitForURL(/\/c\/t\/new/)
  await talk('Slow talk').first().waitFor({ state: 'detached' })
  // Joined, so that a failure prints the messages. The list belongs to the shared program, so
  // errors from the earlier tests count as well.
  expect(program.pageErrors.join()).toBe('')
})

it('gives a new workspace the settings and providers of the open one', async () => {
  const { page } = program
  await open('/settings/general')
  // One click has to leave the switch on, so it must be off beforehand; Lab is later expected to
  // show it on.
  await page.getByRole('switch', { name: 'Show message timestamps' }).click()
  await open('/c/t/new')
  await sidebar().getByRole('button', { name: 'Home', exact: true }).click()
  await page.getByRole('menuitem', { name: 'New Workspace' }).click()
  await dialog().getByLabel('Workspace Name').fill('Lab')
  await page.keyboard.press('Enter')
  await sidebar().getByRole('button', { name: 'Lab', exact: true }).waitFor()
  await open('/settings/general')
  await expect.poll(() => page.getByRole('switch', { name: 'Show message timestamps' }).isChecked()).toBe(true)
  await open('/settings/model-providers')
  await page.getByText('Stand-in').waitFor()
  // Back to Home, because the tests that follow need its conversations and Lab has none of them.
  await open('/c/t/new')
  await sidebar().getByRole('button', { name: 'Lab', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Home', exact: true }).click()
  // Another workspace reloads the page, which shows this message afterwards.
  await page.getByText('Home is now the active workspace').first().waitFor()
  await talk('Short talk').first().waitFor()
})

it('archives what nobody touches while it runs for days, but not what is open', async () => {
  const { page } = program
  // Installed before the page is loaded, so that the timers the page sets from its start belong to
  // this clock.
  await page.clock.install()
  await open('/c/t/short')
  await talk('Old talk').waitFor()
  await page.evaluate(async () => {
    // Both conversations get the same old date, far beyond the 30 days. What sets them apart is
    // that "short" is open, so only that can keep it in the sidebar. The statements go straight to
    // the database, past the page's own ways of changing data.
    for (const sql of [
      `UPDATE conversationTexts SET lastActivityAt = '2025-01-01 00:00:00' WHERE id IN ('short', 'old')`,
      // As if the program had been killed during a reply in this conversation.
      `UPDATE conversationTexts SET extras = '{"streamingChatSplitIds":["e"]}' WHERE id = 'old'`,
      `INSERT INTO settings (id, key, value) VALUES ('on', 'conversation.autoArchiveEnabled', '1'), ('days', 'conversation.autoArchiveDays', '30')`,
    ])
      await desktopApi!.sendAndReceive('workspaceStorage:dbQuery', { dbPath: 'workspaces/default/vorn.cloud.db', sql, params: [], method: 'run' })
  })
  // The jump fires the timers that fall due within a day, as if the program had been left open
  // that long.
  await page.clock.fastForward('24:00:00')
  await talk('Old talk').waitFor({ state: 'detached' })
  // Read only after the old conversation has gone, when the archiving has already taken place.
  expect(await talk('Short talk').count()).toBeGreaterThan(0)
})

it('shows nothing of a locked workspace, and stays locked after a wrong passphrase', async () => {
  const { page } = program
  await chooseFromWorkspaceMenu('Home', 'Enable Protection')
  // Without exact, "Passphrase" would match the label "Confirm passphrase" too.
  await dialog().getByLabel('Passphrase', { exact: true }).fill('correct horse')
  await dialog().getByLabel('Confirm passphrase').fill('correct horse')
  await dialog().getByRole('button', { name: 'Set Passphrase' }).click()
  await dialog().waitFor({ state: 'detached' })
  // Setting the passphrase leaves the workspace open; the reload is what must bring it back
  // locked.
  await page.reload()
  await page.getByText('Home is locked').waitFor()
  // The titles left in Home by now end in a small "talk", so this one word stands for all of them.
  expect(await sidebar().textContent()).not.toContain('talk')
  // Insights would only open once the workspace is unlocked.
  expect(await sidebar().getByRole('button', { name: 'Insights' }).isDisabled()).toBe(true)
  // An address that is opened directly must not lead around the lock. The last one, the short
  // conversation, stays open for the check after unlocking.
  for (const path of ['/settings/notifications', '/settings/model-providers', '/c/t/short']) {
    await open(path)
    await page.getByText('Home is locked').waitFor()
  }

  await chooseFromWorkspaceMenu('Home', 'Unlock')
  await dialog().getByLabel('Passphrase').fill('battery staple')
  await dialog().getByRole('button', { name: 'Unlock' }).click()
  await dialog().getByText('Incorrect passphrase').waitFor()
  expect(await sidebar().textContent()).not.toContain('talk')
  // The dialog must stay open after the wrong passphrase and take the right one in the same field.
  await dialog().getByLabel('Passphrase').fill('correct horse')
  await dialog().getByRole('button', { name: 'Unlock' }).click()
  await talk('Short talk').first().waitFor()
  // The page still stands at the short conversation, so its answer has to appear without another
  // step.
  await page.getByText('First answer').waitFor()
})
