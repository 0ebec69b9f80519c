import { createGitError, runGit } from './runGit.ts'

/** Uncommitted changes that were put aside for a moment. */
export interface SetAside {
  /** Tells the user where they are while they are not brought back. */
  note: string
  /** Answers whether they met other changes; they then stay among the stashes, too. */
  bringBack: () => Promise<{ hasConflict: boolean }>
  discard: () => Promise<void>
}

/** Nothing when there is nothing to put aside. */
export async function setChangesAside(gitRoot: string, withUntracked: boolean): Promise<SetAside | undefined> {
  const name = `vorn-amc-${Date.now()}`
  await runGit(gitRoot, ['stash', 'push', '--quiet', ...withUntracked ? ['--include-untracked'] : [], '--message', name], { context: 'failed to stash workspace changes' })

  /** All working trees of a repository share the list, so another one may have come on top. */
  async function findEntry(): Promise<string | undefined> {
    const { stdout } = await runGit(gitRoot, ['stash', 'list', '--format=%gs'])
    const index = stdout.split('\n').findIndex(line => line.endsWith(` ${name}`))
    return index < 0 ? undefined : `stash@{${index}}`
  }
  if (!await findEntry())
    return undefined

  async function pop(...options: string[]) {
    const result = await runGit(gitRoot, ['stash', 'pop', ...options, await findEntry() ?? name], { accepts: 'any' })
    return { ...result, text: `${result.stderr}\n${result.stdout}` }
  }
  const note = `The uncommitted changes are kept in the stash "${name}".`
  return {
    note,
    async bringBack() {
      let result = await pop('--index')
      // What was staged cannot always be staged again.
      if (result.exitCode !== 0 && result.text.includes('Try without --index'))
        result = await pop()
      if (result.exitCode === 0)
        return { hasConflict: false }
      if (!/conflict|The stash entry is kept/i.test(result.text))
        throw createGitError('failed to apply stashed workspace changes', { ...result, stderr: `${result.stderr}\n${note}` })
      return { hasConflict: true }
    },
    async discard() {
      const entry = await findEntry()
      if (entry)
        await runGit(gitRoot, ['stash', 'drop', '--quiet', entry])
    },
  }
}
