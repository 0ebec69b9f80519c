import type { GitFolder } from './gitFolder.ts'
import { existsSync } from 'node:fs'
import { cp, rm } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import pLimit from 'p-limit'
import { renamePatiently } from '#main/shell/system/files.ts'
import { ENDS_SILENCE } from './commits.ts'
import { askGit, runGit } from './runGit.ts'

/** The first prompt waits for submodules, so a server gets less time than elsewhere. */
const SILENCE_S = 15
const PATIENCE = [...ENDS_SILENCE, '-c', `http.lowSpeedTime=${SILENCE_S}`]
const AT_ONCE = 8

/** The values of a setting that each submodule has, by the submodules' names. */
async function readSettings(tree: string, key: string, from: string[] = []): Promise<[name: string, value: string][]> {
  const { stdout } = await runGit(tree, ['config', ...from, '--null', '--get-regexp', String.raw`^submodule\..+\.${key}$`], { accepts: 'any' })
  return stdout.split('\0').filter(Boolean).map((entry) => {
    const end = entry.indexOf('\n')
    return [entry.slice('submodule.'.length, end - key.length - 1), entry.slice(end + 1)]
  })
}

/** Fetches the submodules of a new worktree, and answers which of them are missing. */
export async function fetchSubmodules(tree: string, { commonGitFolder }: GitFolder): Promise<string[]> {
  if (!existsSync(join(tree, '.gitmodules')))
    return []
  const update = (settings: string[], ...args: string[]) =>
    runGit(tree, [...PATIENCE, ...settings, 'submodule', '--quiet', 'update', ...args], { accepts: 'any' })
  await runGit(tree, ['submodule', '--quiet', 'init'], { accepts: 'any' })
  const paths = await readSettings(tree, 'path', ['--file', '.gitmodules'])
  const addresses = new Map(await readSettings(tree, 'url'))
  let isServerSilent = false
  // Submodules that the repository has already fetched need a server only for newer commits.
  await pLimit(AT_ONCE).map(paths, async ([name, path]) => {
    const copy = join(commonGitFolder, 'modules', name)
    const address = addresses.get(name)
    if (!address || !existsSync(copy))
      return
    const { exitCode } = await update(['-c', `url.${copy}.insteadOf=${address}`, '-c', 'protocol.file.allow=always'], '--', path)
    // Most submodules come from the same server: when it is silent, the others do not ask it again.
    if (exitCode === 0 || isServerSilent)
      return
    const start = performance.now()
    if ((await update([], '--', path)).exitCode !== 0 && performance.now() - start >= SILENCE_S * 1000)
      isServerSilent = true
  })
  if (!isServerSilent)
    await update([], '--init', '--recursive', '--jobs', String(AT_ONCE))

  const unwanted = new Set((await readSettings(tree, 'update')).filter(([, value]) => value === 'none').map(([name]) => name))
  const unwantedPaths = paths.filter(([name]) => unwanted.has(name)).map(([, path]) => path)
  const { stdout } = await runGit(tree, ['submodule', 'status', '--recursive'], { accepts: 'any' })
  // "+" marks a submodule that is at another commit.
  return [...stdout.matchAll(/^(?:-\S+ (.+)|\+\S+ (.+?)(?: \([^)]*\))?)$/gm)].map(([, missing, outdated]) => (missing ?? outdated)!).filter(path => !unwantedPaths.includes(path))
}

/** Names the folder that holds git's data as such. The submodule's own folder may be missing in the main working tree, where git would look for it. */
const IN_DATA = ['--git-dir', '.', '--work-tree', '.']

/** Locks, unfinished work and the choice of shown files stay with the worktree: with them, git could not use the copy elsewhere. */
const COPIED = new Set(['', 'HEAD', 'config', 'hooks', 'lfs', 'logs', 'objects', 'packed-refs', 'refs', 'reftable', 'shallow'])

/** Copies the data of a submodule that only a worktree has, if something was committed there that no server has. */
async function copySubmodule(data: string, copy: string): Promise<void> {
  const isNeeded = existsSync(data) && await askGit(data, [...IN_DATA, 'rev-list', '--max-count=1', 'HEAD', '--branches', '--not', '--remotes', '--'])
  if (!isNeeded)
    return
  const unfinished = `${copy}.unfinished`
  try {
    await cp(data, unfinished, { recursive: true, verbatimSymlinks: true, filter: file => COPIED.has(relative(data, file).split(sep)[0]!) })
    await runGit(unfinished, [...IN_DATA, 'config', '--unset', 'core.worktree'], { accepts: 'any' })
    await renamePatiently(unfinished, copy)
  }
  catch {
    await rm(unfinished, { recursive: true, force: true })
  }
}

/**
 * Brings what was committed in the submodules of a worktree into those of the repository: git keeps a worktree's
 * submodules in the worktree's own data, and deletes them together. What cannot be brought holds up nobody.
 */
export async function keepSubmoduleCommits(tree: string, commonGitFolder: string): Promise<void> {
  if (!existsSync(join(tree, '.gitmodules')))
    return
  // Without a ref, git would delete the commits some day. A worktree's name is no name for a ref: it may hold blanks.
  const kept = `refs/worktrees-removed/${Date.now()}`
  const ownGitFolder = await askGit(tree, ['rev-parse', '--absolute-git-dir'])
  for (const [name, path] of await readSettings(tree, 'path', ['--file', '.gitmodules'])) {
    const [submodule, copy] = [join(tree, path), join(commonGitFolder, 'modules', name)]
    // Git takes no name that leads out of the folder for submodules either: a stranger may have written it.
    if (name.split(/[/\\]/).includes('..'))
      continue
    // A repository that was cloned without its submodules gets them first in its worktrees.
    if (ownGitFolder && !existsSync(copy))
      await copySubmodule(join(ownGitFolder, 'modules', name), copy)
    if (!existsSync(copy))
      continue
    await runGit(
      copy,
      [...IN_DATA, 'fetch', '--quiet', '--no-recurse-submodules', '--update-shallow', submodule, `HEAD:${kept}/HEAD`, `refs/heads/*:${kept}/heads/*`],
      { accepts: 'any' },
    )
    await keepSubmoduleCommits(submodule, copy)
  }
}
