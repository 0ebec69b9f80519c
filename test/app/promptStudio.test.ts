/*
 * Covers the two places where prompts are edited: the studio, where a prompt is saved, run on
 * several models and judged, and the list of built-in prompts, where undo and reset must work
 * together. Both tests read the same kind of text field, and much of what they check is what that
 * field holds after a detour such as a renamed folder, a reload or another prompt.
 */
import { expect, it } from 'vitest'
import { openWorkspace } from './storedWorkspace.ts'

it('writes a prompt, tries it on several models at once and keeps the blind verdict', async () => {
  const { page, pageErrors, open } = await openWorkspace(({ addProvider }, endpoint) => addProvider(endpoint, ['m-ok', 'm-reason', 'm-error']))
  const { origin } = new URL(page.url())
  const text = page.getByRole('textbox', { name: 'Prompt', exact: true })
  const tree = page.getByRole('tree', { name: 'Prompts' })

  await open('/prompt-studio/compose')
  await page.waitForURL(`${origin}/prompt-studio/new`)
  await page.getByRole('textbox', { name: 'Name' }).fill('Greeting')
  await text.fill('Hi {{name!}}')
  await page.getByRole('button', { name: 'Workbench' }).click()
  await page.getByRole('button', { name: 'Save as Version' }).click()
  await tree.getByRole('treeitem', { name: 'Greeting' }).waitFor()

  // Renaming the prompt's folder keeps the page and its unsaved text.
  await text.fill('Hello {{name!}} {{price:number}}')
  await tree.getByRole('treeitem', { name: 'Misc' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Edit Folder' }).click()
  // The prompt has a field called "Name" itself, so the last one is that of the folder.
  await page.getByRole('textbox', { name: 'Name' }).last().fill('Mine')
  await page.keyboard.press('Enter')
  await tree.getByRole('treeitem', { name: 'Mine' }).waitFor()
  expect(await text.inputValue()).toBe('Hello {{name!}} {{price:number}}')

  for (const [index, model] of ['m-ok', 'm-reason', 'm-error'].entries()) {
    // The first model takes the place that is already there, and the other two need a new one. A
    // place that has its model shows the model's name, so "Select Model" finds the free one.
    if (index > 0)
      await page.getByRole('button', { name: 'Run on another model too' }).click()
    await page.getByRole('button', { name: 'Select Model' }).click()
    await page.getByRole('option', { name: model }).click()
  }
  await page.getByRole('switch', { name: 'Blind Comparison' }).click()
  // The type in "{{price:number}}" turns the field into a number field.
  await page.getByRole('spinbutton', { name: 'price' }).fill('9.99')
  await page.getByRole('textbox', { name: 'name*', exact: true }).fill('Ann')
  await page.keyboard.press('Control+Enter')
  const replies = page.getByRole('article')
  // The models are hidden, so the reply is found by its text. "Hello Ann 9.99" is the unsaved text
  // with both values filled in; the saved version would have given "Hi Ann".
  await replies.filter({ hasText: 'You said: Hello Ann 9.99' }).getByRole('button', { name: 'This one is best' }).click()
  await page.getByText('m-ok won').waitFor()
  // After the verdict the failed reply shows its model, too.
  expect(await replies.filter({ hasText: 'run out of memory' }).getByRole('heading').textContent()).toBe('m-error')

  // A reload keeps the tally, the chosen model and the unsaved tag.
  await page.getByRole('tab', { name: 'Prompt', exact: true }).click()
  await page.getByRole('button', { name: 'Add tag' }).click()
  await page.keyboard.type('greeting')
  await page.keyboard.press('Enter')
  await page.keyboard.type('half')
  // Escape drops the half-written tag, which therefore must not be back after the reload.
  await page.keyboard.press('Escape')
  await page.reload()
  await page.getByRole('button', { name: 'Remove greeting' }).waitFor()
  // Counting makes sense here because the other tag, awaited just before, shows that the tags are
  // loaded.
  expect(await page.getByRole('button', { name: 'Remove half' }).count()).toBe(0)
  await page.getByText('greeting', { exact: true }).click()
  await page.keyboard.press('Delete')
  await page.getByRole('button', { name: 'Remove greeting' }).waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Workbench' }).click()
  await page.getByRole('button', { name: 'm-reason' }).waitFor()
  await page.getByRole('tab', { name: 'Test Runs' }).click()
  // One verdict for "m-ok" gives 1, 0, 0 and 100%. The cells may follow each other without a
  // space, hence "\s*".
  await expect.poll(() => page.getByRole('row', { name: 'm-ok' }).textContent()).toMatch(/1\s*0\s*0\s*100%/)
  expect(pageErrors).toEqual([])
})

it('undoes what was written in one built-in prompt, and nothing of it in the next', async () => {
  const { page } = await openWorkspace(() => {}, { path: '/prompt-studio/default-prompts' })
  const text = page.getByRole('textbox', { name: 'Prompt', exact: true })
  const open = async (name: string) => {
    await page.getByRole('button', { name }).click()
    // The field is read only after the heading has changed, or it could still hold the text of the
    // prompt before.
    await page.getByRole('heading', { name }).waitFor()
    return text.inputValue()
  }
  const undo = () => text.press('Control+z')

  const first = await open('Conversation title')
  await text.press('Control+a')
  await page.keyboard.type('My own words')
  await page.getByRole('button', { name: 'Save Changes' }).click()
  await page.getByText('Prompt saved').first().waitFor()
  const second = await open('Icon finder')
  await undo()
  // The text of the first prompt must not turn up here, although it was the last thing written.
  expect(await text.inputValue()).toBe(second)

  await open('Conversation title')
  await page.getByRole('button', { name: 'Reset to Default' }).click()
  await expect.poll(() => text.inputValue()).toBe(first)
  // The reset is a step like any other, so undo brings back the words it replaced.
  await undo()
  expect(await text.inputValue()).toBe('My own words')

  // Undo leads back to the beginning and redo to the end, also across an emptied field.
  await text.press('Control+a')
  await text.press('Delete')
  await page.keyboard.type('One\nTwo')
  // Ten steps are more than there are to undo. The surplus must do nothing, and not lead on to the
  // default text.
  for (let step = 0; step < 10; step++)
    await undo()
  expect(await text.inputValue()).toBe('My own words')
  for (let step = 0; step < 10; step++)
    await text.press('Control+Shift+Z')
  expect(await text.inputValue()).toBe('One\nTwo')

  // Undo also restores what was typed just before the text was replaced.
  await page.keyboard.type('!')
  await text.press('Control+a')
  await page.keyboard.type('Three')
  await undo()
  // One undo takes back all of "Three" and the replacement. The "!" must have been recorded by
  // then, or the result would be "One\nTwo".
  expect(await text.inputValue()).toBe('One\nTwo!')
})
