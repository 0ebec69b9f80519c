/*
 * Turns the raw output of git status and git diff into what the workspace shows of changed files.
 * Parsed entries keep git's two status letters, staged before unstaged, and everything said later
 * about a file is derived from them. describeFile joins an entry with its line counts by repoPath,
 * which works for renamed files because both parsers use the new name.
 */
import type { WorkspaceGitDirtyState, WorkspaceGitFileEntry, WorkspaceGitFileKind, WorkspaceGitLineCounts, WorkspaceGitStatusEntry } from '#shared/git/workspaceGit.ts'
import type { GitFolder } from './gitFolder.ts'
import { pathInWorkspace } from './gitFolder.ts'

interface BranchLine { branch: string | null, ahead: number, behind: number, upstream: string | null }

/** Reads `git status --porcelain=v1 -z`, with or without `--branch`. */
export function parseStatus(output: string): BranchLine & { entries: WorkspaceGitStatusEntry[] } {
  const fields = output.split('\0').filter(Boolean)
  // The branch line is taken out here, so that the loop meets only files.
  const branchLine = parseBranchLine(fields[0]?.startsWith('## ') ? fields.shift()!.slice(3) : undefined)
  const entries: WorkspaceGitStatusEntry[] = []
  const deleted = new Map<string, WorkspaceGitStatusEntry>()
  for (let index = 0; index < fields.length; index++) {
    const field = fields[index]!
    const entry: WorkspaceGitStatusEntry = { repoPath: field.slice(3), stagedStatus: field[0]!, unstagedStatus: field[1]! }
    // A renamed or copied file has two names, the new one first.
    if (/[RC]/.test(field.slice(0, 2)))
      entry.previousPath = fields[++index] ?? entry.repoPath
    if (entry.stagedStatus === 'D')
      deleted.set(entry.repoPath, entry)
    // Git names a file twice that was taken out of the index only.
    const former = entry.stagedStatus === '?' ? deleted.get(entry.repoPath) : undefined
    // "D  a.ts" and a later "?? a.ts" become one entry with the letters "D?": its kind is deleted
    // and isUntracked is false, yet summarizeChanges reports untracked changes.
    if (former)
      former.unstagedStatus = '?'
    else
      entries.push(entry)
  }
  return { ...branchLine, entries }
}

function parseBranchLine(text: string | undefined): BranchLine {
  const none = { branch: null, ahead: 0, behind: 0, upstream: null }
  if (text === undefined)
    return none
  // The parenthesis tells a detached HEAD from a branch whose name merely begins with HEAD.
  if (/^HEAD \(/.test(text))
    return { ...none, branch: 'HEAD' }
  // "..." separates the branch from its upstream: no branch has two dots in a row in its name.
  const [branch, rest] = text.replace(/^No commits yet on /, '').split('...')
  // "main...origin/main [ahead 2]" gives 2 for ahead and 0 for behind; without an upstream both
  // are 0.
  const count = (word: string) => Number(rest?.match(new RegExp(`\\[.*\\b${word} (\\d+)`))?.[1] ?? 0)
  return { branch: branch!.split(' ')[0] || null, upstream: rest?.split(' ')[0] || null, ahead: count('ahead'), behind: count('behind') }
}

/** Reads `git diff --numstat -z`; a renamed file stands under its new name. */
export function parseLineCounts(output: string): Map<string, WorkspaceGitLineCounts> {
  const counts = new Map<string, WorkspaceGitLineCounts>()
  const fields = output.split('\0')
  // Each record ends with NUL, so the last piece is empty and is skipped.
  for (let index = 0; index < fields.length - 1; index++) {
    // A renamed file leaves the path empty and puts the old and the new name in the next two
    // fields; the index moves on to the second.
    const [, additions, deletions, path] = fields[index]!.match(/^(\S+)\t(\S+)\t([\s\S]*)$/)!
    // Git writes "-" for files that it does not count by lines.
    counts.set(path || fields[index += 2]!, { additions: Number(additions) || 0, deletions: Number(deletions) || 0 })
  }
  return counts
}

const CONFLICTS = ['DD', 'AA']

const isConflict = (letters: string) => letters.includes('U') || CONFLICTS.includes(letters)

/**
 * The first letter found wins, so the order matters: "RM" is renamed, "AM" added and "AD" deleted.
 */
const KINDS: [letter: string, kind: WorkspaceGitFileKind][] = [
  ['R', 'renamed'],
  ['C', 'copied'],
  ['D', 'deleted'],
  ['A', 'added'],
  ['T', 'typechange'],
  ['M', 'modified'],
]

function kindOf(letters: string): WorkspaceGitFileKind {
  // Must come first, or "AA" would pass for added and "UD" for deleted.
  if (isConflict(letters))
    return 'conflicted'
  return letters === '??' ? 'untracked' : KINDS.find(([letter]) => letters.includes(letter))?.[1] ?? 'unknown'
}

/**
 * Shared by all files without counts, so it must not be changed in place.
 */
const NO_LINES: WorkspaceGitLineCounts = { additions: 0, deletions: 0 }

/**
 * A file missing from a map counts as zero lines there. The totals add both diffs, so a line that
 * was staged and then edited again counts twice.
 */
export function describeFile(
  entry: WorkspaceGitStatusEntry,
  folder: GitFolder,
  stagedCounts: Map<string, WorkspaceGitLineCounts>,
  unstagedCounts: Map<string, WorkspaceGitLineCounts>,
): WorkspaceGitFileEntry {
  const { repoPath, stagedStatus, unstagedStatus } = entry
  const letters = stagedStatus + unstagedStatus
  const staged = stagedCounts.get(repoPath) ?? NO_LINES
  const unstaged = unstagedCounts.get(repoPath) ?? NO_LINES
  return {
    ...entry,
    path: pathInWorkspace(repoPath, folder),
    kind: kindOf(letters),
    hasStagedChanges: isStaged(entry),
    hasUnstagedChanges: unstagedStatus !== ' ',
    isUntracked: letters === '??',
    isDeleted: letters.includes('D'),
    isRenamed: letters.includes('R'),
    isConflicted: isConflict(letters),
    staged,
    unstaged,
    totalAdditions: staged.additions + unstaged.additions,
    totalDeletions: staged.deletions + unstaged.deletions,
  }
}

export const isStaged = ({ stagedStatus }: WorkspaceGitStatusEntry) => !' ?'.includes(stagedStatus)

/**
 * An untracked file has "?" as its unstaged letter and so counts as an unstaged change, too.
 */
export function summarizeChanges(entries: WorkspaceGitStatusEntry[]): WorkspaceGitDirtyState {
  return {
    isDirty: entries.length > 0,
    hasStagedChanges: entries.some(isStaged),
    hasUnstagedChanges: entries.some(({ unstagedStatus }) => unstagedStatus !== ' '),
    hasUntrackedChanges: entries.some(({ unstagedStatus }) => unstagedStatus === '?'),
  }
}
