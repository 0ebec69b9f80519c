import type { SeenFiles, WorkspaceGitAgentModeSetupRequest, WorkspaceGitAgentModeSetupResult, WorkspaceGitAgentModeState, WorkspaceGitFileDiff, WorkspaceGitOperation, WorkspaceGitStatus, WorkspaceGitWorktree } from '../git/workspaceGit.ts'
import type { IpcStatusResult } from './statusResult.ts'

export const WORKSPACE_GIT_IPC_CHANNELS = {
  GET_STATUS: 'workspaceGit:getStatus',
  GET_AGENT_MODE_STATE: 'workspaceGit:getAgentModeState',
  GET_FILE_DIFF: 'workspaceGit:getFileDiff',
  APPLY_OPERATION: 'workspaceGit:applyOperation',
  APPLY_AGENT_MODE_SETUP: 'workspaceGit:applyAgentModeSetup',
  STOP_SETUP: 'workspaceGit:stopSetup',
  BATCH_STAGE: 'workspaceGit:batchStage',
  BATCH_UNSTAGE: 'workspaceGit:batchUnstage',
  COMMIT: 'workspaceGit:commit',
  STOP_COMMIT: 'workspaceGit:stopCommit',
  REVERT_ALL: 'workspaceGit:revertAll',
  PUSH: 'workspaceGit:push',
  RESTORE_STASH: 'workspaceGit:restoreStash',
  LIST_WORKTREES: 'workspaceGit:listWorktrees',
  REMOVE_WORKTREE: 'workspaceGit:removeWorktree',
} as const

/** 200 or 500. */
export interface WorkspaceGitAnswer<T> extends IpcStatusResult<T> {
  /** The command that failed, and all that git said. */
  details?: string
}

export interface WorkspaceGitDone { success: true }
export interface WorkspaceGitFilesRequest { workspacePath: string, repoPaths: string[] }
/** The branch that the user sees; what was meant for it goes to no other. "HEAD" while none is checked out. */
interface ShownBranch { branch?: string | null }
export interface WorkspaceGitCommitRequest extends ShownBranch {
  workspacePath: string
  message: string
  stageAll?: boolean
  /** With `stageAll`. */
  seen?: SeenFiles
}
/** Without success it was stopped. */
export interface WorkspaceGitCommitResult { success: boolean }
export interface WorkspaceGitPushRequest extends ShownBranch { workspacePath: string, setUpstream?: boolean }
/** Without success when it was stopped. */
export interface WorkspaceGitPushResult { success: boolean, remote: string, branch: string, summary: string }
export interface WorkspaceGitRemoveWorktreeRequest { workspacePath: string, worktreePath: string, deleteBranch?: boolean, branchName?: string }

interface Folder { workspacePath: string }

export interface WorkspaceGitRequests {
  'workspaceGit:getStatus': (request: Folder) => WorkspaceGitAnswer<WorkspaceGitStatus>
  'workspaceGit:getAgentModeState': (request: Folder) => WorkspaceGitAnswer<WorkspaceGitAgentModeState>
  'workspaceGit:getFileDiff': (request: Folder & { repoPath: string }) => WorkspaceGitAnswer<WorkspaceGitFileDiff>
  'workspaceGit:applyOperation': (request: WorkspaceGitOperation) => WorkspaceGitAnswer<WorkspaceGitDone>
  'workspaceGit:applyAgentModeSetup': (request: WorkspaceGitAgentModeSetupRequest) => WorkspaceGitAnswer<WorkspaceGitAgentModeSetupResult>
  /** Ends the user's hook that delays this request. The branch is in place by then. */
  'workspaceGit:stopSetup': (request: WorkspaceGitAgentModeSetupRequest) => WorkspaceGitAnswer<WorkspaceGitDone>
  'workspaceGit:batchStage': (request: WorkspaceGitFilesRequest) => WorkspaceGitAnswer<WorkspaceGitDone>
  'workspaceGit:batchUnstage': (request: WorkspaceGitFilesRequest) => WorkspaceGitAnswer<WorkspaceGitDone>
  'workspaceGit:commit': (request: WorkspaceGitCommitRequest) => WorkspaceGitAnswer<WorkspaceGitCommitResult>
  /** Ends the commits and pushes of a folder with their hooks. What is staged stays. */
  'workspaceGit:stopCommit': (request: Folder) => WorkspaceGitAnswer<WorkspaceGitDone>
  /** Brings the folder back to the last commit and deletes what is untracked there. */
  'workspaceGit:revertAll': (request: Folder & { seen?: SeenFiles }) => WorkspaceGitAnswer<WorkspaceGitDone>
  'workspaceGit:push': (request: WorkspaceGitPushRequest) => WorkspaceGitAnswer<WorkspaceGitPushResult>
  /** Brings changes back that were put aside. With a conflict they stay among the stashes, too. */
  'workspaceGit:restoreStash': (request: Folder & { stash: string }) => WorkspaceGitAnswer<{ hasConflict: boolean }>
  'workspaceGit:listWorktrees': (request: Folder) => WorkspaceGitAnswer<{ worktrees: WorkspaceGitWorktree[] }>
  /** Removes the worktree even with uncommitted changes in it. */
  'workspaceGit:removeWorktree': (request: WorkspaceGitRemoveWorktreeRequest) => WorkspaceGitAnswer<WorkspaceGitDone>
}
