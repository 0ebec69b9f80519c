/*
 * Drives the settings pages and the workspace switcher of a single running program. The tests
 * share its home folder and its page, so whatever one of them changes is there for the next, and
 * their order matters. The passphrase set while the secrets test runs is what makes Home locked in
 * the last test, which therefore fails when run alone.
 */
import type { Page } from 'playwright-core'
import type { RunningProgram } from './startProgram.ts'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { makeHome, startProgram } from './startProgram.ts'

let home: Awaited<ReturnType<typeof makeHome>>
let program: RunningProgram
let page: Page

// Starts the program once for the whole run, on a fresh home. The page belongs to the program, so
// quitting it ends the page as well.
beforeAll(async () => {
  home = await makeHome()
  program = await startProgram({ home: home.home })
  page = program.page
})
// The optional calls cover a start that failed halfway, when one or both variables are still
// unset. The program quits before the home that it uses is removed.
afterAll(async () => {
  await program?.quit()
  await home?.remove()
})

/**
 * A function rather than a constant, because the page does not exist until beforeAll has run.
 */
const dialog = () => page.getByRole('dialog')
/**
 * Resolves the path against the present address, so no test needs to know the host or port. This
 * is a full page load, not a step within the program.
 */
const open = (path: string) => page.goto(new URL(path, page.url()).href)
/**
 * The passphrase must be the one that the secrets test sets.
 */
async function unlock() {
  await page.getByPlaceholder('Passphrase').fill('correct horse')
  await page.getByRole('button', { name: 'Unlock' }).click()
}

/** Opens the form for a new workspace and answers what the switcher listed. */
async function openNewWorkspaceForm(): Promise<string[]> {
  // The short timeouts let one attempt fail quickly, so that several fit into the 30 seconds.
  await open('/c/t/new')
  // A menu that opens while the page still fills may close again.
  await vi.waitFor(async () => {
    const entry = page.getByRole('menuitem', { name: 'New Workspace' })
    // Clicks just when the menu is closed, since another click on its button could close it.
    if (!await entry.isVisible())
      await page.getByRole('button', { name: 'Home' }).click({ timeout: 3000 })
    await entry.waitFor({ timeout: 3000 })
  }, { timeout: 30_000 })
  // Read before the click below, which leaves the menu. The role name matches part of a text, so
  // 'New Workspace' also finds 'New Workspace...'.
  const entries = await page.getByRole('menuitem').allInnerTexts()
  await page.getByRole('menuitem', { name: 'New Workspace' }).click()
  return entries
}

it('tells a screen reader which shortcut a button changes', async () => {
  await open('/settings/keyboard-shortcuts')
  const row = page.getByRole('listitem').filter({ hasText: 'New Split' })
  await row.getByRole('button', { name: 'Edit shortcut: New Split' }).click()
  await page.keyboard.press('Control+Alt+Shift+Y')
  // The click is the check: it times out if no button bears this name. It also takes back the new
  // shortcut before the next tests.
  await row.getByRole('button', { name: 'Reset to default: New Split' }).click()
})

it('finds a shortcut by the keys that it has on the keyboard at hand', async () => {
  await open('/settings/keyboard-shortcuts')
  await page.getByRole('button', { name: 'Search by shortcut' }).click()
  // The pairs follow a German keyboard, where the key at BracketRight gives '+' and Shift+7 gives
  // '/'. A search that went by the position of the key would look for Ctrl+] in the first case and
  // find something else.
  for (const [key, code, shiftKey, found] of [['+', 'BracketRight', false, 'Increase Font Size'], ['/', 'Digit7', true, 'Keyboard Shortcuts Help']] as const) {
    // The event is made by hand, as Playwright's own keyboard follows the US layout and would not
    // pair these keys with these codes.
    await page.evaluate(init => window.dispatchEvent(new KeyboardEvent('keydown', init)), { key, code, shiftKey, ctrlKey: true })
    await expect.poll(() => page.getByRole('heading', { level: 3 }).allInnerTexts()).toEqual([found])
  }
})

it('leads on from the former address of a studio, which one can leave again', async () => {
  await open('/settings/general')
  await page.getByRole('heading', { name: 'Language' }).first().waitFor()
  await open('/settings/toolbox')
  await page.getByRole('heading', { name: 'Discover More Tools' }).waitFor()
  // Back has to end at a conversation. Were the former address still next in the history, it would
  // lead on to the studio again.
  await page.getByRole('button', { name: 'Back' }).click()
  await page.waitForURL('**/c/t/**')
})

it('keeps a number that is still being typed when the page is loaded anew', async () => {
  await open('/settings/general')
  await page.getByRole('switch', { name: 'Auto-archive inactive conversations' }).click()
  const days = page.getByRole('spinbutton', { name: 'Days without activity' })
  await days.click()
  // Selects the present text, so that the typing replaces it.
  await days.press('Control+a')
  // Neither Enter nor a loss of focus follows, so the number must be kept while it is being typed.
  await page.keyboard.type('41')
  await page.reload()
  await expect.poll(() => days.inputValue()).toBe('41 days')
})

it('keeps the secrets of a protected workspace when the settings are reset', async () => {
  await open('/settings/environments')
  await page.getByRole('button', { name: 'New Environment' }).click()
  await dialog().getByLabel('Name').fill('Lab')
  await dialog().getByLabel('Key').fill('api token')
  await dialog().getByLabel('Value').fill('secret')
  // Escape on a filled form asks about unsaved changes. Cancel returns to the form with its
  // contents, which Save then stores.
  await page.keyboard.press('Escape')
  await dialog().filter({ hasText: 'Unsaved Changes' }).getByRole('button', { name: 'Cancel' }).click()
  await dialog().getByRole('button', { name: 'Save' }).click()
  // The key was typed as 'api token' and is listed with an underscore.
  await page.getByText('api_token').waitFor()

  await open('/settings/general')
  await page.getByRole('button', { name: 'Set Up' }).click()
  // Without the exact match, the label 'Confirm passphrase' would fit as well.
  await dialog().getByLabel('Passphrase', { exact: true }).fill('correct horse')
  await dialog().getByLabel('Confirm passphrase').fill('correct horse')
  await dialog().getByRole('button', { name: 'Set Passphrase' }).click()
  await page.getByText('Unlocked').waitFor()
  await page.getByRole('button', { name: 'Reset app' }).click()
  await dialog().getByRole('button', { name: 'Reset app' }).click()

  await page.getByRole('region', { name: /^Notifications/ }).getByText('App settings reset successfully').waitFor()
  await open('/c/t/new')
  // A wrong passphrase comes first, to show that the reset has left the protection in place and
  // does not accept just anything.
  await page.getByPlaceholder('Passphrase').fill('wrong')
  await page.getByRole('button', { name: 'Unlock' }).click()
  await page.getByText('Incorrect passphrase').waitFor()
  await unlock()
  await page.getByText('Home is locked').waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Settings' }).click()
  await page.getByRole('button', { name: 'Environments' }).click()
  await page.getByText('api_token').waitFor()
})

it('makes no workspace where none can be, greets nobody as new in a second one, and leads back from a locked one', async () => {
  await openNewWorkspaceForm()
  // 300 characters are well over the limit of 100 that the message names.
  await dialog().getByLabel('Workspace Name').fill('x'.repeat(300))
  await dialog().getByText('Use 100 at most').waitFor()
  await dialog().getByLabel('Workspace Name').fill('Lab')
  // /dev/null is not a folder, so nothing can be created below it.
  await dialog().getByLabel('Location', { exact: true }).fill('/dev/null/workspaces')
  await dialog().getByRole('button', { name: 'Create and Switch' }).click()
  await dialog().getByText('This folder cannot be used').waitFor()
  // The refused workspace must not be listed: Home and the two commands are the whole menu.
  expect(await openNewWorkspaceForm()).toEqual(['Home', 'New Workspace...', 'Import Workspace...'])

  await dialog().getByLabel('Workspace Name').fill('Lab')
  let isGreeted = false
  // Listens from before the form is sent, so even a brief stop at the welcome page counts. Once
  // true, the flag stays true.
  page.on('framenavigated', frame => isGreeted ||= frame.url().includes('/welcome'))
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Lab' }).click()
  expect(isGreeted).toBe(false)
  // The right arrow opens the submenu of Home, which holds the command to switch.
  await page.getByRole('menuitem', { name: 'Home' }).press('ArrowRight')
  await page.getByRole('menuitem', { name: 'Switch Workspace' }).click()
  await page.getByText('Home is locked').waitFor()
  await page.getByRole('button', { name: 'Switch back to Lab' }).click()
  // Exact, because 'Switch back to Lab' contains the name too.
  await page.getByRole('button', { name: 'Lab', exact: true }).waitFor()
})
