export interface WorkspaceGitLineCounts { additions: number, deletions: number }

export type WorkspaceGitFileKind = 'conflicted' | 'untracked' | 'renamed' | 'copied' | 'deleted' | 'added' | 'typechange' | 'modified' | 'unknown'

/** A file as git's status lists it. */
export interface WorkspaceGitStatusEntry {
  /** Relative to the top of the working tree, with slashes: what every operation on a file takes. */
  repoPath: string
  /** Where a renamed or copied file comes from. */
  previousPath?: string
  /** Git's letters for the index and for the working tree. */
  stagedStatus: string
  unstagedStatus: string
}

export interface WorkspaceGitFileEntry extends WorkspaceGitStatusEntry {
  /** Relative to the workspace folder. */
  path: string
  kind: WorkspaceGitFileKind
  hasStagedChanges: boolean
  hasUnstagedChanges: boolean
  isUntracked: boolean
  isDeleted: boolean
  isRenamed: boolean
  isConflicted: boolean
  staged: WorkspaceGitLineCounts
  unstaged: WorkspaceGitLineCounts
  totalAdditions: number
  totalDeletions: number
}

/** A mark for the state of each file, by `repoPath`. Whole files are taken back or committed only as they were shown, since several agents may work in a folder. */
export type SeenFiles = Record<string, string>

export interface WorkspaceGitStatus {
  isGitRepository: boolean
  workspacePath: string
  /** The top of the working tree that holds the folder. */
  gitRoot: string | null
  workspaceRelativeRoot: string
  /** "HEAD" while none is checked out. */
  branch: string | null
  ahead: number
  behind: number
  upstream?: string | null
  hasConflicts: boolean
  /** A merge waits for its commit, which may have no changes of its own. */
  isMerging: boolean
  files: WorkspaceGitFileEntry[]
  /** To be sent with operations on these files. */
  seen: SeenFiles
  totals: {
    changedFiles: number
    stagedFiles: number
    unstagedFiles: number
    untrackedFiles: number
    additions: number
    deletions: number
  }
  refreshedAt: number
  message?: string
}

/** One side of a file's changes: what is staged, or what is not. */
export interface WorkspaceGitDiffSide {
  diff?: string
  oldText?: string
  newText?: string
  /** Why there are neither a diff nor texts, although something has changed. */
  omitted?: 'binary' | 'large'
}

export interface WorkspaceGitFileDiff {
  isGitRepository: boolean
  workspacePath: string
  gitRoot: string | null
  repoPath: string
  path: string
  status?: WorkspaceGitFileEntry
  staged: WorkspaceGitDiffSide
  unstaged: WorkspaceGitDiffSide
  /** The file's mark, as in `SeenFiles`, just before its changes were read. */
  mark?: string
  message?: string
}

/** Lines are counted in the new text for additions and in the old one for deletions. */
export type WorkspaceGitSide = 'additions' | 'deletions'

export interface WorkspaceGitLineSelection {
  /** Either end may be the larger. */
  startLine: number
  endLine: number
  side: WorkspaceGitSide
  /** Where the range ends, when that is the other side. */
  endSide?: WorkspaceGitSide
}

export type WorkspaceGitOperationKind = `${'stage' | 'unstage' | 'revert'}${'File' | 'Hunk' | 'Selection'}`

export interface WorkspaceGitOperation {
  workspacePath: string
  repoPath: string
  kind: WorkspaceGitOperationKind
  /** Index of a run of changed lines, from 0. One hunk of the shown diff may have several runs. */
  hunkIndex?: number
  selection?: WorkspaceGitLineSelection
  /** The diff that the user saw. The operation is refused when the file has changed since. */
  shownDiff?: string
  /** The same for a whole file that is reverted. */
  seen?: SeenFiles
}

export interface WorkspaceGitDirtyState {
  isDirty: boolean
  hasStagedChanges: boolean
  hasUnstagedChanges: boolean
  hasUntrackedChanges: boolean
}

export interface WorkspaceGitAgentModeState extends WorkspaceGitDirtyState {
  isGitRepository: boolean
  workspacePath: string
  /** The main working tree, which all worktrees of a repository share. */
  gitRoot: string | null
  /** Top of the working tree that holds the folder. */
  treeRoot: string | null
  workspaceRelativeRoot: string
  currentBranch: string | null
  headSha: string | null
  branches: string[]
  /** Stashes of changes that were put aside for a branch switch when the program was killed. */
  forgottenStashes: string[]
  refreshedAt: number
  message?: string
}

export interface WorkspaceGitAgentModeSetupRequest {
  workspacePath: string
  /** An existing branch to work on, or to begin a new one from. */
  targetBranch?: string
  createBranchName?: string
  useWorktree?: boolean
  /** The worktree that the conversation has already. */
  conversationWorktreePath?: string
  /** What becomes of uncommitted changes when the branch changes: they are carried over, or discarded. */
  dirtyResolution?: 'stash' | 'force' | null
}

export type WorkspaceGitSetupErrorCode
  = | 'not_git_repository'
    | 'missing_worktree_branch_name'
    | 'invalid_branch_name'
    | 'branch_exists'
    | 'branch_not_found'
    | 'workspace_missing'
    | 'untracked_conflict'

export interface WorkspaceGitAgentModeSetupResult {
  success: boolean
  /** Nothing has been done: the user must say what becomes of uncommitted changes. */
  requiresDirtyResolution: boolean
  /** The folder in which the agent is to work. */
  effectiveWorkspacePath: string
  gitRoot: string | null
  branch: string | null
  commitSha: string | null
  worktreePath: string | null
  didSwitchBranch: boolean
  didCreateBranch: boolean
  didCreateWorktree: boolean
  /** The changes that were carried over conflict with others. */
  stashPopConflict: boolean
  /** The last commit that was made while no branch was checked out, when none holds it. */
  leftCommit?: string
  /** Submodules of a new worktree that could not be fetched. */
  missingSubmodules?: string[]
  errorCode?: WorkspaceGitSetupErrorCode
  message?: string
}

export interface WorkspaceGitWorktree {
  path: string
  branch: string | null
  /** Its first 8 digits. */
  commitSha: string
  isMain: boolean
  isBare: boolean
  /** The worktree's folder was deleted without git. */
  isMissing: boolean
}
