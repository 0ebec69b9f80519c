/*
 * Tries out interface parts one by one on the pages of a gallery: overlays, menus, pop-ups, the
 * tree, studios and pickers. One gallery is opened for the whole file, and each test asks it for a
 * page by name, then acts through mouse and keyboard as a user would. Results are read from roles,
 * from the focused element, or from elements marked `data-test` in which the page reports what
 * happened. Where a change takes time the checks poll, because reads such as `count()` return the
 * state of the moment.
 */
import type { Page } from 'playwright-core'
import type { Gallery } from '../galleryServer.ts'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { openGallery } from '../galleryServer.ts'

let gallery: Gallery
beforeAll(async () => {
  gallery = await openGallery()
})
afterAll(() => gallery?.close())

/**
 * Gives the text of the element that has the focus, which identifies a button or a row. A text
 * field has no such text for what is typed in it.
 */
const focusedText = (page: Page) => page.evaluate(() => document.activeElement?.textContent?.trim())

describe('overlays', () => {
  it('close one at a time on Escape and give the focus back', async () => {
    const page = await gallery.openPage('overlays')
    const dialogs = page.locator('[role=dialog]') // Finds a dialog that lies under another, too.
    await page.click('[data-test=dialog]')
    await page.click('[data-test=inner]')
    await expect.poll(() => dialogs.count()).toBe(2)
    await page.keyboard.press('Escape')
    await expect.poll(() => dialogs.count()).toBe(1)
    await page.keyboard.press('Escape')
    await expect.poll(() => dialogs.count()).toBe(0)
    // The focus must be back on the button that opened the first dialog, whose text is "dialog".
    expect(await focusedText(page)).toBe('dialog')
  })

  it('open in the size they were left in', async () => {
    const page = await gallery.openPage('overlays')
    const dialog = page.getByRole('dialog', { name: 'Edit prompt' })
    // Gives undefined while the dialog has no box, so polling simply goes on until it is shown and
    // has reached its size.
    const width = async () => (await dialog.boundingBox())?.width
    await page.click('[data-test=dialog]')
    await dialog.getByRole('button', { name: 'Maximize' }).click()
    await expect.poll(width).toBe(1280)
    // The reload clears what the page holds in memory, so the size has to come from something that
    // outlasts it.
    await page.reload()
    await page.click('[data-test=dialog]')
    await expect.poll(width).toBe(1280)
  })

  it('ask before deleting, unless Shift is held; a typed word is always asked for', async () => {
    const page = await gallery.openPage('overlays')
    const outcome = page.locator('[data-test=outcome]')
    await page.click('[data-test=delete]')
    await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click()
    expect(await outcome.textContent()).toBe('')
    // Shift stays down over both clicks. The first then deletes without a question, while the
    // second, which demands a typed word, must still ask.
    await page.keyboard.down('Shift')
    await page.click('[data-test=delete]')
    await expect.poll(() => outcome.textContent()).toBe('Deleted')
    await page.click('[data-test=clear]')
    await page.keyboard.up('Shift')
    const accept = page.getByRole('dialog').getByRole('button', { name: 'Clear' })
    // Accepting without the word must fail and leave the dialog open, so the outcome below is
    // still that of the earlier deletion.
    await accept.click()
    await page.getByText('Invalid confirmation').last().waitFor()
    expect(await outcome.textContent()).toBe('Deleted')
    await page.getByRole('textbox', { name: 'CLEAR' }).fill('CLEAR')
    await accept.click()
    await expect.poll(() => outcome.textContent()).toBe('Cleared')
  })

  it('take the second half of the double click that opened them for no answer', async () => {
    const page = await gallery.openPage('overlays')
    const cancel = page.getByRole('dialog').getByRole('button', { name: 'Cancel' })
    const opener = page.locator('[data-test=delete]')
    // This first opening only serves to learn where Cancel appears. The opener is then moved to
    // that very place, so that the second click of the double click lands on Cancel.
    await opener.click()
    const place = (await cancel.boundingBox())!
    await cancel.click()
    await cancel.waitFor({ state: 'detached' })
    await opener.evaluate(({ style }, { x, y }) => Object.assign(style, { position: 'fixed', left: `${x}px`, top: `${y}px` }), place)
    // The delay slows the double click down, which gives the dialog time to appear under the
    // pointer before the second click.
    await opener.dblclick({ delay: 100 })
    // A fixed wait is needed because nothing is supposed to happen: a dialog wrongly cancelled
    // would still be counted if it were read at once.
    await page.waitForTimeout(300)
    expect(await cancel.count()).toBe(1)
  })

  it('lie on top when they open last, wherever they are mounted', async () => {
    const page = await gallery.openPage('overlays')
    await page.click('[data-test=drawer]')
    await page.getByRole('dialog', { name: 'Edit Model Provider' }).waitFor()
    await page.keyboard.press('Control+/')
    // Playwright clicks only what can receive the pointer, so this would time out if the drawer,
    // opened earlier, covered the shortcuts.
    await page.getByRole('dialog', { name: 'Keyboard Shortcuts' }).getByText('Toggle Sidebar').click()
    await expect.poll(() => page.getByRole('dialog').count()).toBe(1)
  })

  it('hand the text of the large editor back when Escape closes it', async () => {
    const page = await gallery.openPage('inputs')
    await page.getByRole('button', { name: 'Expand editor' }).click()
    await page.getByRole('dialog').getByRole('textbox').fill('changed')
    await page.keyboard.press('Escape')
    // Escape here means closing, not discarding: the plain field on the page must hold the new
    // text.
    await expect.poll(() => page.locator('textarea').first().inputValue()).toBe('changed')
  })
})

describe('menus', () => {
  it('open under the element that was clicked, and show names as text', async () => {
    const page = await gallery.openPage('menus')
    const menu = page.getByRole('menu')
    // Two openers take a left click and one a right click. Even the right click must place the
    // menu under the element, not at the pointer.
    for (const [opener, button] of [['[data-test=menu]', 'left'], ['button:has-text("Own trigger")', 'left'], ['[data-test=context]', 'right']] as const) {
      const anchor = (await page.locator(opener).boundingBox())!
      await page.click(opener, { button })
      await expect.poll(async () => (await menu.boundingBox())?.x).toBeCloseTo(anchor.x, 0)
      // The menu begins 4 px below its opener: for one at y = 100 with a height of 32, that is
      // 136. With 0 digits, `toBeCloseTo` accepts a difference of less than 0.5 px.
      expect((await menu.boundingBox())!.y).toBeCloseTo(anchor.y + anchor.height + 4, 0)
      await page.keyboard.press('Escape')
      // The menu must be gone before the next round, since `menu` has to match a single element.
      await expect.poll(() => menu.count()).toBe(0)
    }
    // Looks for a global that must not have come into being while the menus showed their names.
    expect(await page.evaluate(() => 'isMarkupRun' in globalThis)).toBe(false)
  })

  it('run the buttons of a row without choosing the row, by pointer and by key', async () => {
    const page = await gallery.openPage('menus')
    const action = page.locator('[data-test=last-action]')
    await page.click('[data-test=menu]')
    const row = page.getByRole('menuitem', { name: 'Saved preset' })
    await row.getByRole('button', { name: 'Remove' }).click()
    expect(await action.textContent()).toBe('Delete preset')
    // Hovering makes this the current row, which is the one that F2 acts on.
    await row.hover()
    await page.keyboard.press('F2')
    // The changed text also matters for the next check: "Delete preset" can then no longer be left
    // over from the click above.
    expect(await action.textContent()).toBe('Edit preset')
    // Two steps to the right reach the button that deletes, so Enter presses that button instead
    // of choosing the row.
    await page.keyboard.press('ArrowRight')
    await page.keyboard.press('ArrowRight')
    await page.keyboard.press('Enter')
    expect(await action.textContent()).toBe('Delete preset')
    // The menu is still open after three actions, so none of them counted as choosing the row.
    expect(await page.getByRole('menu').count()).toBe(1)
  })
})

describe('pop-ups', () => {
  it('leave when their button or something else is pressed', async () => {
    const page = await gallery.openPage('menus')
    const popup = page.getByRole('dialog', { name: 'bottom' })
    // The first name is the pop-up's own button, the second a button elsewhere. The own button is
    // the harder case: the press must not close the pop-up only for the click to open it again.
    for (const name of ['bottom', 'Conversation']) {
      await page.click('[data-test=popup-bottom]')
      await popup.waitFor()
      await page.getByRole('button', { name, exact: true }).click()
      await expect.poll(() => popup.count()).toBe(0)
    }
  })

  it('shown by hovering stay while the pointer is over them', async () => {
    const page = await gallery.openPage('menus')
    const card = page.getByRole('dialog', { name: 'Card' })
    await page.hover('[data-test=hover]')
    await card.hover()
    // Gives a card that closes with a delay the time to do so, since the way from the button to
    // the card must not count as leaving.
    await page.waitForTimeout(400)
    expect(await card.count()).toBe(1)
    await page.mouse.move(5, 500)
    await expect.poll(() => card.count()).toBe(0)
  })
})

describe('the tree', () => {
  it('is walked by keyboard from end to end, and survives a filter at its end', async () => {
    const page = await gallery.openPage('tree')
    // The quotes ask for the exact text, so "Folder 10" does not match.
    await page.click('text="Folder 1"')
    await page.keyboard.press('End')
    await expect.poll(() => focusedText(page)).toContain('Folder 100')
    // Enter opens the last folder, and the arrow then steps to its first prompt.
    await page.keyboard.press('Enter')
    await page.keyboard.press('ArrowRight')
    await expect.poll(() => focusedText(page)).toContain('Prompt 100.1')
    // The focus was on a row at the very end, a position that the shortened list no longer has.
    await page.fill('[data-test=tree-filter]', 'folder 5')
    await expect.poll(() => page.getByRole('treeitem').count()).toBe(19)
  })

  it('gives the focus from the button of a row to the field that is clicked', async () => {
    const page = await gallery.openPage('tree')
    await page.hover('text="Folder 1"')
    await page.focus('[data-node-key=f0] button')
    await page.click('[data-test=tree-filter]')
    // Typing goes to whatever has the focus, unlike `fill`, which would focus the field itself.
    // The filter therefore works only if the click took the focus from the row's button.
    await page.keyboard.type('folder 5')
    await expect.poll(() => page.getByRole('treeitem').count()).toBe(19)
  })

  it('does not drag a row by one of its buttons', async () => {
    const page = await gallery.openPage('tree')
    // Scrolls 90 × 40 = 3,600 px down, so that the prompts around 1.96 and the folder after them
    // can be reached.
    await page.getByRole('tree').evaluate(tree => tree.scrollTo(0, 90 * 40))
    await page.hover('text="Prompt 1.96"')
    // Keys count from 0 and names from 1: `f0-95` is Prompt 1.96, and `f1` is Folder 2.
    await page.dragAndDrop('[data-node-key=f0-95] button', 'text="Folder 2"')
    await page.mouse.move(5, 5)
    // Folder 2 keeps its 99. A drag that had worked would have made it 100.
    await expect.poll(() => page.textContent('[data-node-key=f1]')).toContain('99')
  })

  it('moves a selection into a folder', async () => {
    const page = await gallery.openPage('tree')
    await page.getByRole('tree').evaluate(tree => tree.scrollTo(0, 90 * 40))
    await page.click('text="Prompt 1.95"')
    // Shift extends the selection from 1.95 to 1.97. The drag below takes hold of 1.96, which was
    // never clicked itself and must still bring the other two along.
    await page.click('text="Prompt 1.97"', { modifiers: ['Shift'] })
    await page.dragAndDrop('text="Prompt 1.96"', 'text="Folder 2"')
    // Three prompts arrive: 99 + 3 = 102.
    await expect.poll(() => page.textContent('[data-node-key=f1]')).toContain('102')
  })
})

describe('studios', () => {
  it('open one item, but none while several are selected', async () => {
    const page = await gallery.openPage('studio')
    const opened = page.locator('[data-test=opened]')
    await page.click('text="Operations"')
    await page.getByRole('treeitem', { name: 'Careful editor' }).click()
    await expect.poll(() => opened.textContent()).toBe('Careful editor')
    await page.getByRole('treeitem').nth(2).click({ modifiers: ['Control'] })
    // Once this text is there the selection has taken effect, so a single read is enough to show
    // that the opened item did not change.
    await page.getByText('2 selected').waitFor()
    expect(await opened.textContent()).toBe('Careful editor')
  })

  it('keep what is typed in the side panel when the window becomes narrow; Escape leaves the field, then the panel', async () => {
    const page = await gallery.openPage('studio')
    const panel = page.getByLabel('AI Assistant', { exact: true })
    await page.getByRole('textbox', { name: 'Instructions' }).fill('Keep it short')
    await page.setViewportSize({ width: 700, height: 900 })
    // In the narrow window the panel is shown in a dialog, and the text must survive that move.
    expect(await page.getByRole('dialog').getByRole('textbox', { name: 'Instructions' }).inputValue()).toBe('Keep it short')
    await page.getByRole('textbox', { name: 'Instructions' }).focus()
    await page.keyboard.press('Escape')
    expect(await panel.count()).toBe(1)
    await page.keyboard.press('Escape')
    await expect.poll(() => panel.count()).toBe(0)
    await page.setViewportSize({ width: 1280, height: 900 })
  })

  it('take and lose tags by keyboard alone', async () => {
    const page = await gallery.openPage('studio')
    // Finds tags by their remove button and reads the label beside it. It is a function so that
    // each poll reads the list afresh.
    const tags = () => page.locator('li:has(> [aria-label^="Remove "]) > span').allTextContents()
    const before = await tags()
    await page.getByRole('button', { name: 'Add tag' }).press('Enter')
    // The comma separates two tags, so a single Enter adds both.
    await page.keyboard.type('new,last')
    await page.keyboard.press('Enter')
    await expect.poll(tags).toEqual([...before, 'new', 'last'])
    // From the empty field, the first step left reaches "last" and the second "new", which Delete
    // then removes.
    await page.keyboard.press('ArrowLeft')
    await page.keyboard.press('ArrowLeft')
    await page.keyboard.press('Delete')
    await expect.poll(tags).toEqual([...before, 'last'])
    // Two steps to the right lead back to where a tag can be typed, and the new one goes to the
    // end.
    await page.keyboard.press('ArrowRight')
    await page.keyboard.press('ArrowRight')
    await page.keyboard.type('end')
    await page.keyboard.press('Enter')
    await expect.poll(tags).toEqual([...before, 'last', 'end'])
  })

  it('pick from a list without leaving its search field', async () => {
    const page = await gallery.openPage('picking')
    await page.click('[data-test=picker]')
    // Nothing is clicked between opening the list and typing, so the search field must have
    // received the focus by itself. The arrow and Enter must work from there too.
    await page.keyboard.type('e')
    await page.keyboard.press('ArrowDown')
    await page.keyboard.press('Enter')
    await expect.poll(() => page.textContent('[data-test=saved]')).toBe('Source checker')
    // After the choice the focus returns to the button, whose text is "Persona".
    await expect.poll(() => focusedText(page)).toBe('Persona')
  })

  it('delete on the second click, unless it belongs to a double click', async () => {
    const page = await gallery.openPage('picking')
    // The last button in the first list item that has a checkbox. The row is looked up again at
    // each use.
    const bin = page.getByRole('listitem').filter({ has: page.getByRole('checkbox') }).first().getByRole('button').last()
    // Both clicks of a double click count as one, so this only arms the button. The single click
    // below is then the second and deletes.
    await bin.dblclick()
    expect(await page.textContent('[data-test=saved]')).toBe('')
    await bin.click()
    await expect.poll(() => page.textContent('[data-test=saved]')).toMatch(/^Deleted/)
  })
})
