import type { SeenFiles, WorkspaceGitFileEntry, WorkspaceGitStatus, WorkspaceGitStatusEntry } from '#shared/git/workspaceGit.ts'
import type { GitFolder } from './gitFolder.ts'
import { lstatSync } from 'node:fs'
import { findGitFolder, NO_REPOSITORY, placeOnDisk } from './gitFolder.ts'
import { runGit } from './runGit.ts'
import { describeFile, isStaged, parseLineCounts, parseStatus } from './statusOutput.ts'
import { adviseToFinish, findUnfinishedWork } from './unfinishedWork.ts'

const STATUS = ['status', '--porcelain=v1', '-z', '--find-renames']
const COUNTS = ['diff', '--numstat', '-z', '--find-renames', '--no-ext-diff', '--no-textconv']

/** Otherwise `git diff` locks the index to note which files were written anew without a change, and a command that an agent runs meanwhile fails. */
export const LEAVES_INDEX = ['-c', 'diff.autoRefreshIndex=false']
/** Working trees that were looked at since the start. All files of a copied project seem changed to git, until a first look has noted that they are not. */
const knownTrees = new Set<string>()

/** What is changed below a path, untracked files one by one. */
export async function listChanges(gitRoot: string, pathspec = '.'): Promise<WorkspaceGitStatusEntry[]> {
  return parseStatus((await runGit(gitRoot, [...STATUS, '--untracked-files=all', '--', pathspec])).stdout).entries
}

/** Differs as soon as somebody has written the file anew. It does not wait: git has just read the folder, so its disk answers, and there may be thousands of files. */
export function readMark(gitRoot: string, repoPath: string): string {
  try {
    const { mtimeMs, size } = lstatSync(placeOnDisk(gitRoot, repoPath))
    return `${mtimeMs}:${size}`
  }
  catch {
    return 'missing'
  }
}

export const changedSince = (repoPath: string) => new Error(`${repoPath} has changed since it was shown`)

/** Throws when somebody else has changed a file below the path, or added one, since the user saw them. */
export async function refuseUnseen(gitRoot: string, pathspec: string, seen: SeenFiles | undefined): Promise<void> {
  for (const { repoPath } of seen ? await listChanges(gitRoot, pathspec) : []) {
    if (seen![repoPath] !== readMark(gitRoot, repoPath))
      throw changedSince(repoPath)
  }
}

/** Throws when somebody else has staged a file that the user has not seen. Files that the user has seen may change meanwhile: what is staged of them stays as it is. */
export async function refuseUnseenStaged(gitRoot: string, pathspec: string, seen: SeenFiles | undefined): Promise<void> {
  const unseen = seen && (await listChanges(gitRoot, pathspec)).find(entry => isStaged(entry) && !Object.hasOwn(seen, entry.repoPath))
  if (unseen)
    throw changedSince(unseen.repoPath)
}

/** The branch and the changes below a path, with the lines that each file gained and lost. */
async function readChanges(folder: GitFolder, pathspec: string) {
  const run = async (...args: string[]) => (await runGit(folder.gitRoot, [...args, '--', pathspec])).stdout
  const counts = knownTrees.has(folder.gitRoot) ? [...LEAVES_INDEX, ...COUNTS] : COUNTS
  knownTrees.add(folder.gitRoot)
  const [status, staged, unstaged] = await Promise.all([
    run(...STATUS, '--branch', '--untracked-files=all'),
    run(...counts, '--cached'),
    run(...counts),
  ])
  const { entries, ...branchLine } = parseStatus(status)
  const [stagedCounts, unstagedCounts] = [parseLineCounts(staged), parseLineCounts(unstaged)]
  return { branchLine, files: entries.map(entry => describeFile(entry, folder, stagedCounts, unstagedCounts)) }
}

const byPath = new Intl.Collator(undefined, { sensitivity: 'base' })

export async function getWorkspaceStatus(workspacePath: string): Promise<WorkspaceGitStatus> {
  const folder = await findGitFolder(workspacePath)
  if (!folder) {
    return {
      isGitRepository: false,
      workspacePath,
      gitRoot: null,
      workspaceRelativeRoot: '',
      branch: null,
      ahead: 0,
      behind: 0,
      hasConflicts: false,
      isMerging: false,
      files: [],
      seen: {},
      totals: sumUp([]),
      refreshedAt: Date.now(),
      message: NO_REPOSITORY,
    }
  }
  const [{ branchLine, files }, unfinished] = await Promise.all([readChanges(folder, folder.pathspec), findUnfinishedWork(folder.gitRoot)])
  return {
    isGitRepository: true,
    workspacePath,
    gitRoot: folder.gitRoot,
    workspaceRelativeRoot: folder.workspaceRelativeRoot,
    ...branchLine,
    hasConflicts: files.some(({ isConflicted }) => isConflicted),
    isMerging: unfinished === 'merge',
    files: files.sort((a, b) => byPath.compare(a.path, b.path)),
    seen: Object.fromEntries(files.map(({ repoPath }) => [repoPath, readMark(folder.gitRoot, repoPath)])),
    totals: sumUp(files),
    refreshedAt: Date.now(),
    // What is committed meanwhile belongs to no branch, and the list of files may be empty.
    ...unfinished === 'rebase' && { message: adviseToFinish(unfinished, folder.gitRoot) },
  }
}

function sumUp(files: WorkspaceGitFileEntry[]): WorkspaceGitStatus['totals'] {
  const sum = (count: (file: WorkspaceGitFileEntry) => number | boolean) => files.reduce((total, file) => total + Number(count(file)), 0)
  return {
    changedFiles: files.length,
    stagedFiles: sum(file => file.hasStagedChanges),
    unstagedFiles: sum(file => file.hasUnstagedChanges),
    untrackedFiles: sum(file => file.isUntracked),
    additions: sum(file => file.totalAdditions),
    deletions: sum(file => file.totalDeletions),
  }
}
