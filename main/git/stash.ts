import { lstatSync } from 'node:fs'
import { placeOnDisk } from './gitFolder.ts'
import { askGit, createGitError, FILES_FROM_INPUT, runGit } from './runGit.ts'

/** Uncommitted changes that were put aside for a moment. */
interface SetAside {
  /** Tells the user where the changes are, as long as they are put aside. */
  note: string
  /** Answers whether there were conflicts; the changes then stay among the stashes, too. */
  bringBack: () => Promise<{ hasConflict: boolean }>
  discard: () => Promise<void>
}

const PREFIX = 'vorn-amc-'

/** Stashes made since the program began: the user is told of them at once, so they are never forgotten ones. */
const ownNames = new Set<string>()

/** All working trees of a repository share the list. */
async function listNames(gitRoot: string): Promise<string[]> {
  const list = await askGit(gitRoot, ['stash', 'list', '--format=%gs'])
  return list?.split('\n').map(line => line.slice(line.lastIndexOf(' ') + 1)) ?? []
}

/** Stashes of a program that was killed before it could bring them back. */
export async function findForgottenStashes(gitRoot: string): Promise<string[]> {
  return (await listNames(gitRoot)).filter(name => name.startsWith(PREFIX) && !ownNames.has(name))
}

/** Finds a stash by its name, since others may have come on top. */
async function findEntry(gitRoot: string, name: string): Promise<string | undefined> {
  const index = (await listNames(gitRoot)).indexOf(name)
  return index < 0 ? undefined : `stash@{${index}}`
}

/** Nothing when there is nothing to put aside. */
export async function setChangesAside(gitRoot: string, withUntracked: boolean): Promise<SetAside | undefined> {
  const name = `${PREFIX}${Date.now()}`
  const changes = changesAside(gitRoot, name)
  ownNames.add(name)
  try {
    await runGit(gitRoot, ['stash', 'push', '--quiet', ...withUntracked ? ['--include-untracked'] : [], '--message', name], {
      context: 'failed to stash workspace changes',
    })
  }
  catch (error) {
    const entry = await findEntry(gitRoot, name)
    if (entry && await bringBackDeleted(gitRoot, entry).catch(() => false))
      await changes.discard()
    else if (entry)
      (error as Error).message += `\n${changes.note}`
    throw error
  }
  return await findEntry(gitRoot, name) ? changes : undefined
}

/** Git first stores the changes and then takes them out of the folder, but stops at a file that it may not delete. Restores what is missing, and answers whether all is as it was. */
async function bringBackDeleted(gitRoot: string, entry: string): Promise<boolean> {
  const stash = (await runGit(gitRoot, ['rev-parse', '--verify', entry])).stdout.trim()
  // The third parent of a stash holds new files, if there are any. Those that are still on disk may have changed since.
  const newFiles = (await runGit(gitRoot, ['ls-tree', '-r', '-z', '--name-only', `${stash}^3`], { accepts: 'any' })).stdout.split('\0').filter(Boolean)
  const missing = newFiles.filter(path => !lstatSync(placeOnDisk(gitRoot, path), { throwIfNoEntry: false }))
  if (missing.length > 0)
    await runGit(gitRoot, ['restore', `--source=${stash}^3`, '--worktree', ...FILES_FROM_INPUT], { input: missing.join('\0') })
  return (await runGit(gitRoot, ['diff', '--quiet', stash], { accepts: [1] })).exitCode === 0
}

/** The changes of a stash. */
export function changesAside(gitRoot: string, name: string): SetAside {
  async function pop(...options: string[]) {
    const entry = await findEntry(gitRoot, name)
    if (!entry)
      throw new Error(`The stash "${name}" is gone`)
    const result = await runGit(gitRoot, ['stash', 'pop', ...options, entry], { accepts: 'any' })
    return { ...result, text: `${result.stderr}\n${result.stdout}` }
  }
  const note = `The uncommitted changes are kept in the stash "${name}".`
  return {
    note,
    async bringBack() {
      let result = await pop('--index')
      // Git cannot always stage again what was staged.
      if (result.exitCode !== 0 && result.text.includes('Try without --index'))
        result = await pop()
      if (result.exitCode === 0)
        return { hasConflict: false }
      if (!/conflict|The stash entry is kept/i.test(result.text))
        throw createGitError('failed to apply stashed workspace changes', { ...result, stderr: `${result.stderr}\n${note}` })
      return { hasConflict: true }
    },
    async discard() {
      const entry = await findEntry(gitRoot, name)
      if (entry)
        await runGit(gitRoot, ['stash', 'drop', '--quiet', entry])
    },
  }
}
