import type { WorkspaceGitAgentModeSetupRequest, WorkspaceGitAgentModeSetupResult } from '#shared/git/workspaceGit.ts'
import type { AgentModeGitState, BranchDraft } from './useBranchDraft.ts'
import pLimit from 'p-limit'
import { canChangeFolder } from '#shared/agents/agentIds.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList } from '#ui/core/i18n/languageFormats.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { keepOnSplit } from '../session/keepOnSplit.ts'
import { askAboutUncommittedChanges, askToRestoreWorktree } from './askAboutBranch.ts'
import { isAnotherAtWork, noteWorkingTree } from './busyTrees.ts'
import { findLostWorktree } from './findLostWorktree.ts'
import { requestWorkspaceGit } from './requestWorkspaceGit.ts'
import { useBranchDraft } from './useBranchDraft.ts'

interface PromptPlace {
  splitId: string
  agentId: string
  workspacePath: string
  /** The agent has no session yet, so any folder may be its own. */
  isFirst: boolean
  signal: AbortSignal
}

/** Where a message was written, for the list of a branch's sessions. */
interface GitStamp { gitRoot: string | null, workspacePath: string, branch: string | null, commitSha: string | null }

interface PreparedWorkspace { workspacePath: string, gitStamp?: GitStamp & Record<string, unknown> }

type Setup = Pick<WorkspaceGitAgentModeSetupResult, 'effectiveWorkspacePath' | 'gitRoot' | 'branch' | 'commitSha' | 'worktreePath' | 'didCreateBranch'>

const MOST_SWITCHES = 200

/** Failures that the user can mend have words of their own; the others are told as git puts them. */
const WORDED_FAILURES: (string | undefined)[] = ['branch_exists', 'branch_not_found', 'invalid_branch_name', 'workspace_missing']

function describeSetupFailure(
  { errorCode, message }: WorkspaceGitAgentModeSetupResult,
  { createBranchName, targetBranch }: WorkspaceGitAgentModeSetupRequest,
): string {
  if (WORDED_FAILURES.includes(errorCode))
    return t(`agentMode.git.setupErrors.${errorCode}`, { branch: errorCode === 'branch_exists' ? createBranchName : targetBranch })
  return message || t('agentMode.git.setupFailed')
}

const turns = new Map<string, ReturnType<typeof pLimit>>()

/** The splits of a repository take turns, so that none begins in a tree that another is about to switch. */
function turnIn(gitRoot: string): ReturnType<typeof pLimit> {
  const turn = turns.get(gitRoot) ?? pLimit(1)
  turns.set(gitRoot, turn)
  return turn
}

/** Puts the folder on the branch that the user has chosen for the next prompt. Answers where the agent works then, or nothing when the user would rather not. */
export async function prepareWorkspace(place: PromptPlace): Promise<PreparedWorkspace | undefined> {
  const { splitId, workspacePath, signal } = place
  if (!workspacePath)
    return { workspacePath }
  const draft = useBranchDraft(splitId)
  const lost = await findLostWorktree(workspacePath, draft.saved)
  const repository = lost ? draft.saved : draft.repository ?? await draft.refresh(workspacePath)
  // A new worktree need not take turns: nobody works there yet, and its hooks may take a while.
  const inTurn = draft.useWorktree ? pLimit(1) : turnIn(repository?.gitRoot ?? workspacePath)
  if (lost) {
    if (!await askToRestoreWorktree(lost))
      return undefined
    signal.throwIfAborted()
    await inTurn(() => apply(draft, { workspacePath: lost.workspacePath, ...lost.changes }, signal))
  }

  const prepared = await inTurn(() => setUp(place, draft))
  if (prepared)
    return prepared
  const dirtyResolution = await askAboutUncommittedChanges()
  signal.throwIfAborted()
  return dirtyResolution && inTurn(() => setUp(place, draft, dirtyResolution))
}

/** Nothing while the user must say what becomes of uncommitted changes. */
async function setUp(place: PromptPlace, draft: BranchDraft, dirtyResolution?: 'stash' | 'force'): Promise<PreparedWorkspace | undefined> {
  const { splitId, agentId, workspacePath, isFirst, signal } = place
  const repository = await draft.refresh(workspacePath)
  signal.throwIfAborted()
  const { changes } = draft
  if (!repository && changes)
    throw new Error(draft.problem || t('agentMode.git.setupFailed'))
  // An agent can also work where git cannot.
  if (!repository?.isGitRepository)
    return { workspacePath }
  const { gitRoot, treeRoot, currentBranch: branch, headSha: commitSha } = repository
  const ownTree = treeRoot === gitRoot ? null : treeRoot
  if (!changes) {
    // The chosen branch is there already. Kept, the choice would switch back to that branch after somebody has left it.
    draft.clear()
    noteWorkingTree(splitId, treeRoot!)
    return keepGitState(place, draft, { effectiveWorkspacePath: workspacePath, gitRoot, branch, commitSha, worktreePath: ownTree, didCreateBranch: false })
  }

  if (changes.useWorktree && !isFirst && !canChangeFolder(agentId))
    throw new Error(t('agentMode.session.folderIsFixed'))
  if (!changes.useWorktree && isAnotherAtWork(splitId, treeRoot!))
    throw new Error(t('agentMode.git.anotherAtWork'))
  const result = await apply(draft, { workspacePath, ...changes, dirtyResolution }, signal)
  if (result.requiresDirtyResolution)
    return undefined
  draft.clear()
  noteWorkingTree(splitId, result.worktreePath ?? treeRoot!)
  const prepared = await keepGitState(place, draft, { ...result, worktreePath: result.worktreePath ?? ownTree })
  void draft.refresh(prepared.workspacePath)
  return prepared
}

async function apply(draft: BranchDraft, request: WorkspaceGitAgentModeSetupRequest, signal: AbortSignal): Promise<WorkspaceGitAgentModeSetupResult> {
  // Ends the user's hook, since the next prompt waits for the branch, too.
  const stop = () => void requestWorkspaceGit('workspaceGit:stopSetup', request)
  signal.addEventListener('abort', stop)
  const answer = await requestWorkspaceGit('workspaceGit:applyAgentModeSetup', request)
  signal.removeEventListener('abort', stop)
  const result = answer.unwrap()
  const leftCommit = result.leftCommit && t('agentMode.git.leftCommit', { commit: result.leftCommit.slice(0, 8) })
  if (result.stashPopConflict)
    useAppToast().add({ severity: 'warn', summary: t('agentMode.git.stashConflict'), detail: [result.message, leftCommit].filter(Boolean).join('\n') })
  else if (leftCommit)
    useAppToast().add({ severity: 'warn', summary: leftCommit })
  else if (result.missingSubmodules)
    useAppToast().add({ severity: 'warn', summary: t('agentMode.git.missingSubmodules'), detail: formatList(result.missingSubmodules) })
  else if (result.success && result.message)
    useAppToast().add({ severity: 'warn', summary: t('warning'), detail: result.message, life: 15_000 })
  if (result.success || result.requiresDirtyResolution)
    return result

  // The new worktree and its branch hold no work yet.
  if (result.didCreateWorktree && result.didCreateBranch) {
    await requestWorkspaceGit('workspaceGit:removeWorktree', {
      workspacePath: request.workspacePath,
      worktreePath: result.worktreePath!,
      deleteBranch: true,
      branchName: result.branch ?? undefined,
    })
  }
  // The branch was switched in spite of the failure: the next prompt need not ask for it again.
  else if (result.didSwitchBranch) {
    draft.clear()
  }
  throw new Error(describeSetupFailure(result, request))
}

function switchEntry({ isFirst }: PromptPlace, { effectiveWorkspacePath, branch, commitSha, worktreePath, didCreateBranch }: Setup) {
  return {
    id: generateId(),
    branch,
    commitSha,
    switchedAt: Date.now(),
    trigger: isFirst ? 'conversation_start' : 'before_prompt',
    createdBranchName: didCreateBranch ? branch : null,
    usedWorktree: worktreePath !== null,
    workspacePath: effectiveWorkspacePath,
    worktreePath,
  }
}

/** Remembers on the split where it works, and each change of that. */
async function keepGitState(prompt: PromptPlace, draft: BranchDraft, setup: Setup): Promise<PreparedWorkspace> {
  const { effectiveWorkspacePath, gitRoot, branch, commitSha, worktreePath } = setup
  const place = { gitRoot, workspacePath: effectiveWorkspacePath, branch, commitSha }
  const { saved } = draft
  if (saved?.branch !== branch || saved?.workspacePath !== effectiveWorkspacePath) {
    const next: AgentModeGitState = {
      ...place,
      selectedBranch: branch,
      useWorktree: worktreePath !== null,
      worktreePath: worktreePath ?? (saved?.gitRoot === gitRoot ? saved.worktreePath : null),
      switches: [...saved?.switches ?? [], switchEntry(prompt, setup)].slice(-MOST_SWITCHES),
      updatedAt: Date.now(),
    }
    draft.saved = next
    await keepOnSplit(prompt.splitId, { extras: { agentModeGitState: next } })
  }
  return { workspacePath: effectiveWorkspacePath, gitStamp: place }
}
