/*
 * Drives the running program through its page and checks the frame around the content: settings,
 * sidebar, workspaces, and the dialogs for projects and imports. The tests share one home and one
 * program, so what a test stores is still there for the next one. Their order matters: the import
 * test needs the workspace without projects that the test before it leaves open. Each test must
 * also end on a `/c/t/new` page, because the setup before a test waits for that page but does not
 * go there.
 */
import type { RunningProgram } from './startProgram.ts'
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { makeHome, startProgram } from './startProgram.ts'

let home: Awaited<ReturnType<typeof makeHome>>
let program: RunningProgram

beforeAll(async () => {
  home = await makeHome()
  program = await startProgram({ home: home.home })
})

afterAll(async () => {
  // Either variable is still undefined when the setup failed before setting it. The program quits
  // first because it runs on that home.
  await program?.quit()
  await home?.remove()
})

/**
 * These are functions because `program` has no value until `beforeAll` has run.
 */
const sidebar = () => program.page.locator('aside')
const path = () => new URL(program.page.url()).pathname

beforeEach(async () => {
  await program.page.setViewportSize({ width: 1440, height: 900 })
  await program.page.waitForURL(/\/c\/t\/new/)
  await sidebar().getByRole('button', { name: 'Settings' }).waitFor()
})

it('leaves the settings by Escape, but only when nothing lies over them', async () => {
  const { page } = program
  await sidebar().getByRole('button', { name: 'Settings' }).click()
  await page.waitForURL(/\/settings\/general/)
  await page.getByRole('button', { name: /^Language: / }).click()
  await page.getByRole('listbox').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('listbox').waitFor({ state: 'detached' })
  expect(path()).toBe('/settings/general')
  await page.keyboard.press('Control+/')
  await page.getByRole('dialog').waitFor()
  // A `down` without an `up` leaves the key pressed, so Playwright marks the next `down` as a
  // repeat. The repeat must not count as a new Escape, which would leave the settings now that the
  // dialog is gone.
  await page.keyboard.down('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  // The key is still held and goes on repeating.
  await page.keyboard.down('Escape')
  await page.keyboard.up('Escape')
  expect(path()).toBe('/settings/general')
  // Other studios begin in such a search.
  await page.getByPlaceholder('Search settings').press('Escape')
  // With the list and the dialog closed, a fresh Escape leads out, even from inside a field. This
  // also returns to the page that the next test waits for.
  await page.waitForURL(/\/c\/t\/new/)
})

it('keeps the sidebar beside the page, and below 768 px in a drawer under the dialogs that it opens', async () => {
  const { page } = program
  // 767 px is the widest window that still gets the drawer, and 768 px below is the narrowest that
  // does not. Together they pin the limit from both sides.
  await page.setViewportSize({ width: 767, height: 900 })
  await sidebar().waitFor({ state: 'detached' })
  await page.keyboard.press('Control+b')
  await sidebar().getByRole('button', { name: 'Home' }).click()
  await page.getByRole('menuitem', { name: 'New Workspace' }).click()
  // Fails when something covers the button.
  await page.getByRole('button', { name: 'Cancel' }).click()
  await page.getByRole('dialog', { name: 'New Workspace' }).waitFor({ state: 'detached' })
  await page.keyboard.press('Escape')
  await sidebar().waitFor({ state: 'detached' })
  await page.setViewportSize({ width: 768, height: 900 })
  // No key is pressed here: the width alone must bring the sidebar back.
  await sidebar().waitFor()
})

it('brings the sidebar back after focus mode, also after a restart in it', async () => {
  const { page } = program
  // Writes the mode straight into the database. If the key already has a row, only its value
  // changes and the row keeps its id. The page takes the mode up on the reload that follows.
  await page.evaluate(() => desktopApi!.sendAndReceive('workspaceStorage:dbQuery', {
    dbPath: 'workspaces/default/vorn.cloud.db',
    sql: `INSERT INTO settings (id, key, value) VALUES ('mode', 'appearance.preferredMode', 'focus') ON CONFLICT (key) DO UPDATE SET value = 'focus'`,
    params: [],
    method: 'run',
  }))
  // The first reload enters focus mode, and the second one starts from a page that was already in
  // it.
  for (let start = 0; start < 2; start++) {
    await page.reload()
    await sidebar().waitFor({ state: 'detached' })
    await page.getByRole('main').waitFor()
  }
  // Zen mode replaces focus mode, so leaving zen mode brings the sidebar back.
  await page.keyboard.press('Control+Shift+d')
  await page.getByRole('button', { name: 'Exit Zen' }).click()
  await sidebar().waitFor()
})

it('keeps what was entered of a project until it is cancelled, also after a click beside its editor', async () => {
  const { page } = program
  const open = async () => {
    await sidebar().getByRole('button', { name: 'More ways to start' }).click()
    await page.getByRole('menuitem', { name: 'New Project' }).click()
    return page.getByLabel('Name')
  }
  // The locator is looked up anew at each use, so it serves every later opening of the editor.
  const file = page.getByRole('dialog').getByRole('button', { name: 'plan.md', exact: true })
  const addFile = async () => {
    await page.getByRole('button', { name: 'Add Files' }).click()
    // Listening has to begin before the click, and without `await`: the event comes from the
    // click, so awaiting it here would block until the timeout. The file set below has 18 × 20,000
    // = 360,000 bytes.
    const chooser = page.waitForEvent('filechooser')
    await page.getByRole('button', { name: 'Add New Attachments' }).click()
    // So large that the page uploads the file in a request of its own.
    await (await chooser).setFiles({ name: 'plan.md', mimeType: 'text/markdown', buffer: Buffer.from('Ducks come first. '.repeat(20_000)) })
    await page.keyboard.press('Escape')
    // While this dialog fades away, it still names the file.
    await page.getByRole('dialog', { name: 'Add Files' }).waitFor({ state: 'detached' })
  }
  await (await open()).fill('Half a')
  await addFile()
  await file.waitFor()
  // The point is near the left edge of the window, beside the editor. Such a click closes the
  // editor but keeps the draft, both name and file, whereas Cancel below discards both.
  await page.mouse.click(20, 400)
  await page.getByRole('dialog', { name: 'New Project' }).waitFor({ state: 'detached' })
  expect(await (await open()).inputValue()).toBe('Half a')
  await file.waitFor()
  await page.getByRole('button', { name: 'Cancel' }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  expect(await (await open()).inputValue()).toBe('')
  expect(await file.count()).toBe(0)

  // A file that is still being uploaded keeps the project's editor open, or it would end up in the next project.
  const arrival = Promise.withResolvers<void>()
  // Holds back each PUT until `arrival` is resolved and lets other requests pass. It must be in
  // place before the file is added, or the upload could finish before Save is pressed.
  await page.route(() => true, async route => route.request().method() === 'PUT' ? arrival.promise.then(() => route.continue()) : route.fallback())
  await page.getByLabel('Name').fill('Plans')
  await addFile()
  await page.getByRole('button', { name: 'Save' }).click()
  await page.mouse.click(20, 400)
  await page.keyboard.press('Escape')
  // Save, a click outside and Escape have all been tried by now. `isDisabled` needs the button to
  // exist, so this also shows that the editor is still open.
  expect(await page.getByRole('button', { name: 'Cancel' }).isDisabled()).toBe(true)
  arrival.resolve()
  // Nothing more is pressed: the Save from before completes once the upload is through.
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  // The page is shared, so the handler would otherwise stay in the way of the later tests.
  await page.unrouteAll()
  await sidebar().getByRole('treeitem', { name: 'Plans' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Edit' }).click()
  await file.waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
})

it('shows another workspace without the projects of the first one', async () => {
  const { page } = program
  await sidebar().getByRole('button', { name: 'More ways to start' }).click()
  await page.getByRole('menuitem', { name: 'New Project' }).click()
  await page.getByLabel('Name').fill('Only here')
  await page.keyboard.press('Enter')
  // The project must be visible here first, or its absence from the second workspace would prove
  // nothing.
  await sidebar().getByRole('treeitem', { name: 'Only here' }).waitFor()

  await sidebar().getByRole('button', { name: 'Home' }).click()
  await page.getByRole('menuitem', { name: 'New Workspace' }).click()
  await page.getByLabel('Workspace Name').fill('Second')
  await page.keyboard.press('Enter')
  await sidebar().getByRole('button', { name: 'Second' }).waitFor()
  // `allInnerTexts` reads at once without waiting, so the tree has to be filled before it.
  await sidebar().getByRole('treeitem', { name: 'Archive' }).waitFor()
  expect(await sidebar().getByRole('treeitem').allInnerTexts()).toEqual(['Archive'])
  expect(program.pageErrors.filter(error => error.includes('TypeError'))).toEqual([])
})

it('takes in an exported conversation where there is no project yet', async () => {
  const { page } = program
  await sidebar().getByRole('button', { name: 'More ways to start' }).click()
  await page.getByRole('menuitem', { name: 'Import Conversation' }).click()
  const dialog = page.getByRole('dialog', { name: 'Import Conversation' })
  await dialog.getByText('into Misc').waitFor()
  // The MIME type is empty, so only the name and the content can tell what the file is. Its title
  // becomes the name of the row in the tree.
  await dialog.locator('input[type=file]').setInputFiles({ name: 'talk.json', mimeType: '', buffer: Buffer.from('{"title":"Old talk","splits":[{"branches":[]}]}') })
  await dialog.getByRole('button', { name: 'Start Importing' }).click()
  await dialog.getByText('1 chat').waitFor()
  await page.keyboard.press('Escape')
  await sidebar().getByRole('treeitem', { name: 'Misc' }).waitFor()
  // The import has created Misc itself, and the conversation follows directly after it, ahead of
  // Archive.
  expect(await sidebar().getByRole('treeitem').allInnerTexts()).toEqual(['Misc', 'Old talk', 'Archive'])
})
