/*
 * Takes skills from writing and editing to cloning, importing and disabling, and compares the page
 * with the files on disk. The program keeps skills in its own folder, and enabled ones also appear
 * where a coding agent looks. The steps build on each other: the middle part edits one SKILL.md in
 * turn from the page and from outside, and each expected text contains what the steps before have
 * left.
 */
import { appendFileSync, existsSync, readFileSync, realpathSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { startGitHub } from '#test/world/gitHub.ts'
import { makeHome, startProgram } from './startProgram.ts'

it('writes a skill and imports others, and coding agents find what is enabled', async () => {
  const gitHub = await startGitHub()
  onTestFinished(() => gitHub.stop())
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  // Both the API and the file downloads of GitHub are sent to the same local service.
  const { page, quit, pageErrors } = await startProgram({ home, env: { ZIDEZAREZI_ADDRESS_GIT_HUB_API: gitHub.address, ZIDEZAREZI_ADDRESS_GIT_HUB_FILES: gitHub.address } })
  onTestFinished(quit)
  const { origin } = new URL(page.url())
  const skills = join(home, '.config/ZideZarezi/skills')
  const ofAgent = (skillId: string) => join(home, '.claude/skills', skillId)
  const tree = page.getByRole('tree', { name: 'Skills' })
  const instructions = page.getByRole('textbox', { name: 'Instructions' })

  await page.goto(`${origin}/skills-studio/new`)
  // A skill of this name is there from the start.
  await page.getByRole('textbox', { name: 'Name' }).fill('find-the-cause')
  await page.getByText('A skill of this name exists already.').first().waitFor()
  await page.getByRole('textbox', { name: 'Name' }).fill('new')
  // A colon and quotes have a meaning in YAML, so this description tests how it is written to the
  // file.
  await page.getByRole('textbox', { name: 'Description' }).fill('Use when: "testing"')
  await instructions.fill('# First')
  await page.getByRole('button', { name: 'Save' }).click()
  // The skill is called "new", like a page of the studio, and opens all the same.
  await page.waitForURL(`${origin}/skills-studio/new?skill=`)
  await page.getByRole('switch', { name: 'Enabled' }).waitFor()
  // Equal real paths mean that the agent's entry leads to the very folder of the skill and is no
  // copy.
  expect(realpathSync(ofAgent('new'))).toBe(realpathSync(join(skills, 'new')))

  await instructions.fill('# Second')
  await tree.getByRole('treeitem', { name: 'find-the-cause' }).click()
  // Cancel stays with the skill and its unsaved text, which the reload must then bring back.
  await page.getByRole('dialog', { name: 'Unsaved Changes' }).getByRole('button', { name: 'Cancel' }).click()
  await page.reload()
  await expect.poll(() => instructions.inputValue()).toBe('# Second')
  await page.keyboard.press('Control+s')
  await page.getByText('Skill updated.', { exact: true }).first().waitFor()
  // The description with the colon is stored as a block, where YAML takes the characters
  // literally.
  expect(readFileSync(join(skills, 'new/SKILL.md'), 'utf8')).toBe('---\nname: new\ndescription: |-\n  Use when: "testing"\n---\n\n# Second\n')

  // The user may change the file in a text editor, too.
  const file = join(skills, 'new/SKILL.md')
  appendFileSync(file, 'Third\n')
  // The page changes the description, the editor has changed the body. Different parts can be
  // joined, so the file ends up with both.
  await page.getByRole('textbox', { name: 'Description' }).fill('Use for tests')
  await page.keyboard.press('Control+s')
  await expect.poll(() => readFileSync(file, 'utf8')).toBe('---\nname: new\ndescription: Use for tests\n---\n\n# Second\nThird\n')
  appendFileSync(file, 'Fourth\n')
  // Now both sides have changed the body, so the program has to ask.
  await instructions.fill('# Fifth')
  await page.keyboard.press('Control+s')
  await page.getByRole('dialog', { name: 'Overwrite changes?' }).getByRole('button', { name: 'Cancel' }).click()
  expect(readFileSync(file, 'utf8')).toContain('Fourth')
  await page.getByRole('button', { name: 'Discard Changes' }).click()
  await page.getByRole('dialog', { name: 'Unsaved Changes' }).getByRole('button', { name: 'Discard' }).click()
  // Discarding takes up the file as it is now, with the line that was added outside.
  await expect.poll(() => instructions.inputValue()).toBe('# Second\nThird\nFourth')
  // A reload joins unsaved text with what an editor has changed in the file.
  await instructions.fill('# Sixth')
  // Reloading before the text has been stored would lose it.
  await expect.poll(() => page.evaluate(() => JSON.stringify(localStorage))).toContain('# Sixth')
  writeFileSync(file, '---\nname: new\ndescription: Use always\n---\n\n# Seventh\n')
  await page.reload()
  await expect.poll(() => instructions.inputValue()).toBe('# Sixth')
  // The page had changed the body alone, so the description comes from the file.
  expect(await page.getByRole('textbox', { name: 'Description' }).inputValue()).toBe('Use always')
  // After another reload, saving still asks before it overwrites the editor's changes.
  await page.reload()
  // The program must still know which version the unsaved text began from. If it took the file as
  // just loaded for that version, '# Seventh' would be overwritten without a question.
  await expect.poll(() => instructions.inputValue()).toBe('# Sixth')
  await page.keyboard.press('Control+s')
  await page.getByRole('dialog', { name: 'Overwrite changes?' }).getByRole('button', { name: 'Save' }).click()
  await expect.poll(() => readFileSync(file, 'utf8')).toBe('---\nname: new\ndescription: Use always\n---\n\n# Sixth\n')

  // A copy can be discarded before it is saved.
  await tree.getByRole('treeitem', { name: 'find-the-cause' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Clone' }).click()
  await page.waitForURL('**/new?*from=find-the-cause-copy')
  await page.getByRole('button', { name: 'Templates' }).click()
  await page.getByRole('dialog', { name: 'Unsaved Changes' }).getByRole('button', { name: 'Discard' }).click()
  await page.waitForURL(`${origin}/skills-studio/templates`)

  await page.getByRole('button', { name: 'Import from GitHub' }).click()
  await page.getByRole('textbox', { name: 'Repository' }).fill('acme/agent-skills')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Install', exact: true }).click()
  // One file of the third skill is missing, which fails that skill but not the other two.
  await page.getByText('2 skills imported, 1 failed', { exact: true }).first().waitFor()
  await page.getByText('openapi.yaml -> HTTP 404').first().waitFor()
  // The skill that failed stays selected.
  expect(await page.getByRole('checkbox', { name: 'api-docs' }).isChecked()).toBe(true)
  await tree.getByRole('treeitem', { name: 'release-notes' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Disable' }).click()
  // Disabling removes the skill from the agent's folder, while the other imported one stays there.
  await expect.poll(() => existsSync(ofAgent('release-notes'))).toBe(false)
  expect(existsSync(ofAgent('incident-timeline'))).toBe(true)
  expect(pageErrors).toEqual([])
})
