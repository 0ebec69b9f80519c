import { askGit, createGitError, runGit } from './runGit.ts'

/** Uncommitted changes that were put aside for a moment. */
interface SetAside {
  /** Tells the user where they are while they are not brought back. */
  note: string
  /** Answers whether they met other changes; they then stay among the stashes, too. */
  bringBack: () => Promise<{ hasConflict: boolean }>
  discard: () => Promise<void>
}

const PREFIX = 'vorn-amc-'

/** Made since the program began. Whoever made them tells what becomes of them. */
const ownNames = new Set<string>()

/** All working trees of a repository share the list. */
async function listNames(gitRoot: string): Promise<string[]> {
  const list = await askGit(gitRoot, ['stash', 'list', '--format=%gs'])
  return list?.split('\n').map(line => line.slice(line.lastIndexOf(' ') + 1)) ?? []
}

/** Stashes of a program that was killed before it could bring them back. */
export const findForgottenStashes = async (gitRoot: string): Promise<string[]> => (await listNames(gitRoot)).filter(name => name.startsWith(PREFIX) && !ownNames.has(name))

/** Nothing when there is nothing to put aside. */
export async function setChangesAside(gitRoot: string, withUntracked: boolean): Promise<SetAside | undefined> {
  const name = `${PREFIX}${Date.now()}`
  ownNames.add(name)
  await runGit(gitRoot, ['stash', 'push', '--quiet', ...withUntracked ? ['--include-untracked'] : [], '--message', name], { context: 'failed to stash workspace changes' })
  return (await listNames(gitRoot)).includes(name) ? changesAside(gitRoot, name) : undefined
}

/** The changes of a stash. */
export function changesAside(gitRoot: string, name: string): SetAside {
  /** Another one may have come on top. */
  async function findEntry(): Promise<string | undefined> {
    const index = (await listNames(gitRoot)).indexOf(name)
    return index < 0 ? undefined : `stash@{${index}}`
  }

  async function pop(...options: string[]) {
    const entry = await findEntry()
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
