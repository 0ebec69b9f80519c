/*
 * Answers questions about a repository's branches and changes by running git. `getAgentModeState`
 * first looks for the repository of a workspace, then puts the single answers together into one
 * state; without a repository it returns an empty state of the same shape.
 */
import type { WorkspaceGitAgentModeState, WorkspaceGitDirtyState } from '#shared/git/workspaceGit.ts'
import { findGitFolder, NO_REPOSITORY } from './gitFolder.ts'
import { askGit, runGit } from './runGit.ts'
import { findForgottenStashes } from './stash.ts'
import { parseStatus, summarizeChanges } from './statusOutput.ts'

/** Nothing while no branch is checked out. */
export const resolveCurrentBranch = (folder: string): Promise<string | null> => askGit(folder, ['branch', '--show-current'])

/** Nothing before the first commit. */
export const resolveHeadSha = (folder: string): Promise<string | null> => askGit(folder, ['rev-parse', '--verify', '--quiet', 'HEAD'])

/**
 * The full ref keeps a tag of the same name from matching. A missing branch shows as a non-zero
 * exit code, hence `accepts`.
 */
export async function localBranchExists(folder: string, branch: string): Promise<boolean> {
  return (await runGit(folder, ['show-ref', '--verify', '--quiet', `refs/heads/${branch}`], { accepts: 'any' })).exitCode === 0
}

/** Git would also accept what stands for another branch, as "@{-1}" does. */
export async function isBranchName(folder: string, branch: string): Promise<boolean> {
  // Git prints the name it has resolved: after a switch away from `main`, `@{-1}` prints `main`,
  // which differs from the input.
  return await askGit(folder, ['check-ref-format', '--branch', branch]) === branch
}

/**
 * Ignores case, so `Fix` and `fix` stand together.
 */
const byName = new Intl.Collator(undefined, { sensitivity: 'base' })

async function listLocalBranches(folder: string): Promise<string[]> {
  // Stripping two parts turns `refs/heads/feature/a` into `feature/a`.
  const { stdout } = await runGit(folder, ['for-each-ref', '--format=%(refname:lstrip=2)', 'refs/heads'])
  // The output ends with a line break, whose empty rest is filtered out.
  return stdout.split('\n').filter(Boolean).sort(byName.compare)
}

/** The changes of the whole working tree, since another branch changes all of it. */
export async function readDirtyState(gitRoot: string): Promise<WorkspaceGitDirtyState> {
  // With `-z`, paths come unquoted and separated by NUL. A wholly untracked folder counts as one
  // entry.
  return summarizeChanges(parseStatus((await runGit(gitRoot, ['status', '--porcelain=v1', '-z', '--untracked-files=normal'])).stdout).entries)
}

export async function getAgentModeState(workspacePath: string): Promise<WorkspaceGitAgentModeState> {
  const folder = await findGitFolder(workspacePath)
  if (!folder) {
    return {
      isGitRepository: false,
      workspacePath,
      gitRoot: null,
      treeRoot: null,
      workspaceRelativeRoot: '',
      currentBranch: null,
      headSha: null,
      branches: [],
      forgottenStashes: [],
      ...summarizeChanges([]),
      refreshedAt: Date.now(),
      message: NO_REPOSITORY,
    }
  }
  const { gitRoot, gitCommonRoot, workspaceRelativeRoot } = folder
  const [currentBranch, headSha, branches, forgottenStashes, dirtyState] = await Promise.all([
    resolveCurrentBranch(gitRoot),
    resolveHeadSha(gitRoot),
    listLocalBranches(gitRoot),
    findForgottenStashes(gitRoot),
    readDirtyState(gitRoot),
  ])
  // The names shift here: `gitRoot` becomes the common root, and the working tree's own root goes
  // into `treeRoot`.
  return {
    isGitRepository: true,
    workspacePath,
    gitRoot: gitCommonRoot,
    treeRoot: gitRoot,
    workspaceRelativeRoot,
    currentBranch,
    headSha,
    branches,
    forgottenStashes,
    ...dirtyState,
    refreshedAt: Date.now(),
  }
}
