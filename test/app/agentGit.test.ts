import { chmodSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { installAgent } from '#test/desktop/agentsClient.ts'
import { createTestRepository } from '#test/desktop/workspaceGitClient.ts'
import { rememberAgentFolder } from './agentFolder.ts'
import { startProgram } from './startProgram.ts'

it('shows what changes in the folder while an agent works there, and touches nothing else than what was shown', async () => {
  const repository = createTestRepository({ 'notes.txt': 'one\ntwo\nthree\n' })
  const { git, read, put } = repository
  git('branch', 'dev')
  put('notes.txt', 'one\nmine\nthree\n')
  installAgent('opencode')
  const { page, quit, pageErrors } = await startProgram({ home: homedir() })
  onTestFinished(quit)
  await rememberAgentFolder(page, repository.path)
  await page.goto(`${new URL(page.url()).origin}/c/t/new?t=cd`)
  const composer = page.getByRole('textbox', { name: 'Message', exact: true })
  const unstaged = page.getByRole('region', { name: 'Unstaged' })
  const dialog = page.getByRole('dialog')

  await page.getByRole('button', { name: 'Workspace Git Diff' }).click()
  await unstaged.getByText('mine').click()
  await composer.fill('edit')
  await composer.press('Enter')
  await page.getByText('+3').first().waitFor()
  // The agent has changed the file since the lines were selected, so they are not reverted.
  await page.getByRole('button', { name: 'Revert lines' }).click()
  await dialog.getByRole('button', { name: 'Revert' }).click()
  await page.getByText('notes.txt has changed since it was shown').first().waitFor()
  expect(read('notes.txt')).toContain('mine')
  await page.getByRole('button', { name: 'Send', exact: true }).waitFor()
  await unstaged.getByText('second').waitFor()

  await unstaged.getByText('mine').hover()
  await unstaged.getByRole('button', { name: 'Revert' }).click()
  await dialog.getByRole('button', { name: 'Revert' }).click()
  await expect.poll(() => read('notes.txt')).toBe('one\ntwo\nthree\nfirst\nsecond\n')

  // Closing the question keeps branch, changes and prompt.
  await page.getByLabel('Branch: main').click()
  await page.getByRole('option', { name: 'dev' }).click()
  await composer.fill('greet')
  await composer.press('Enter')
  await page.getByText('Workspace has uncommitted changes').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Send', exact: true }).waitFor()
  expect([await composer.textContent(), git('branch', '--show-current')]).toEqual(['greet', 'main\n'])
  await composer.press('Enter')
  await page.getByRole('button', { name: 'Stash Changes' }).click()
  await page.getByRole('article').getByText('Grüße').waitFor()
  expect([git('branch', '--show-current'), git('status', '--porcelain')]).toEqual(['dev\n', ' M notes.txt\n'])

  // The keyboard alone stages a run of changes, and begins with what is not staged.
  await unstaged.getByText('second').waitFor()
  git('add', 'notes.txt')
  put('notes.txt', `${read('notes.txt')}third\n`)
  put('more.txt', 'more\n')
  // The panel looks again when the user comes back from the editor.
  await page.evaluate(() => dispatchEvent(new Event('focus')))
  const panel = page.getByRole('complementary', { name: 'Workspace Git Diff' })
  await panel.getByRole('button', { name: 'more.txt', exact: true }).click()
  await unstaged.getByText('more', { exact: true }).waitFor()
  await panel.getByRole('button', { name: 'notes.txt', exact: true }).click()
  await unstaged.getByText('third').waitFor()
  await panel.press('n')
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent.trim())).toBe('Stage lines')
  await page.keyboard.press('Enter')
  await expect.poll(() => git('diff', '--cached')).toContain('+third')

  // Waits until the panel shows all changes: a commit takes no others.
  await page.getByText('Staged', { exact: true }).waitFor()
  await page.getByText('more.txt').first().waitFor()
  await page.getByRole('checkbox', { name: 'Include unstaged' }).click()
  await page.getByRole('textbox', { name: 'Commit message' }).fill('Notes of the agent')
  await page.getByRole('button', { name: 'Commit', exact: true }).click()
  await page.getByText('No changes to show').waitFor()
  expect(git('log', '-1', '--format=%s')).toBe('Notes of the agent\n')

  // The panel also shows what the agent of another split changes in the folder.
  const newSplit = page.getByRole('button', { name: 'New Split Chat' })
  // With less room, the changes would take the place of the conversation.
  expect(await newSplit.count()).toBe(0)
  await page.setViewportSize({ width: 1900, height: 900 })
  await newSplit.click()
  await expect.poll(() => page.locator('section[id^="split-"]').count()).toBe(2)
  await composer.last().fill('edit')
  await composer.last().press('Enter')
  await panel.getByText('second').nth(1).waitFor()

  // A user who closes the panel during a commit is told that it failed, and finds the hook's reasons when the panel opens again.
  put('.git/hooks/pre-commit', '#!/bin/sh\nfor i in $(seq 300); do [ -e .git/closed ] && break; sleep 0.1; done\necho No tabs >&2\nexit 1\n')
  chmodSync(join(repository.path, '.git/hooks/pre-commit'), 0o755)
  await page.getByRole('checkbox', { name: 'Include unstaged' }).click()
  await page.getByRole('textbox', { name: 'Commit message' }).fill('More notes')
  await page.getByRole('button', { name: 'Commit', exact: true }).click()
  await panel.getByRole('button', { name: 'Close' }).click()
  await panel.waitFor({ state: 'detached' })
  put('.git/closed', '')
  await page.getByText('Failed to commit changes').first().waitFor()
  await page.getByRole('button', { name: 'Workspace Git Diff' }).first().click()
  await panel.getByText('No tabs').waitFor()
  expect(pageErrors).toEqual([])
})
