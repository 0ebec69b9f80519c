import type { WorkspaceGitAgentModeSetupRequest, WorkspaceGitAgentModeSetupResult, WorkspaceGitSetupErrorCode } from '#shared/git/workspaceGit.ts'
import type { GitFolder } from './gitFolder.ts'
import { existsSync, statSync } from 'node:fs'
import { realpath } from 'node:fs/promises'
import { isAbsolute, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { OWN_BRANCHES } from '#shared/git/drawName.ts'
import { isBranchName, localBranchExists, readDirtyState, resolveCurrentBranch, resolveHeadSha } from './branches.ts'
import { findGitFolder, NO_REPOSITORY, placeOnDisk } from './gitFolder.ts'
import { askGit, runGit } from './runGit.ts'
import { setChangesAside } from './stash.ts'
import { fetchSubmodules } from './submodules.ts'
import { refuseUnfinishedWork } from './unfinishedWork.ts'
import { chooseWorktreePath, drawBranchName, listWorktrees } from './worktrees.ts'

type Result = WorkspaceGitAgentModeSetupResult

/** How often to check whether only a hook still runs. */
const HOOK_LOOK_MS = 200

/** A refusal with a code, by which a screen tells it from others. */
class SetupError extends Error {
  readonly code: WorkspaceGitSetupErrorCode
  constructor(code: WorkspaceGitSetupErrorCode, message: string) {
    super(message)
    this.code = code
  }
}

interface Wish {
  folder: GitFolder
  targetBranch?: string
  createBranchName?: string
  conversationWorktreePath?: string
  dirtyResolution?: WorkspaceGitAgentModeSetupRequest['dirtyResolution']
  currentBranch: string | null
  /** Aborts when the user stops the prompt that waits for the branch. */
  signal: AbortSignal
}

/**
 * Puts the folder on the wanted branch, or gives the conversation a working tree of its own.
 * The functions below write into one `result`: after a failure half-way it tells what was made, and the page removes that.
 */
export async function switchBranch(
  { workspacePath, useWorktree, dirtyResolution, ...request }: WorkspaceGitAgentModeSetupRequest,
  signal: AbortSignal,
): Promise<Result> {
  const result: Result = {
    success: false,
    requiresDirtyResolution: false,
    effectiveWorkspacePath: workspacePath,
    gitRoot: null,
    branch: null,
    commitSha: null,
    worktreePath: null,
    didSwitchBranch: false,
    didCreateBranch: false,
    didCreateWorktree: false,
    stashPopConflict: false,
  }
  const folder = await findGitFolder(workspacePath)
  if (!folder)
    return { ...result, errorCode: 'not_git_repository', message: NO_REPOSITORY }

  const { gitRoot } = folder
  result.gitRoot = folder.gitCommonRoot
  let targetBranch = request.targetBranch?.trim() || undefined
  let createBranchName = request.createBranchName?.trim() || undefined
  let conversationWorktreePath = request.conversationWorktreePath?.trim() ? request.conversationWorktreePath : undefined
  const inWorktree = useWorktree === true
  // A page that was loaded anew asks again for the branch that was just made for it. Only this program makes branches with such names.
  if (inWorktree && createBranchName?.startsWith(OWN_BRANCHES) && await localBranchExists(gitRoot, createBranchName)) {
    targetBranch = createBranchName
    conversationWorktreePath ??= (await listWorktrees(gitRoot)).find(({ branch }) => branch === targetBranch)?.path
    createBranchName = conversationWorktreePath ? undefined : await drawBranchName(gitRoot)
  }
  const currentBranch = await resolveCurrentBranch(gitRoot)
  const mustSwitch = !inWorktree && Boolean(createBranchName || (targetBranch && targetBranch !== currentBranch))
  try {
    await checkNames(gitRoot, { targetBranch, createBranchName, isNameMissing: inWorktree && !createBranchName && !conversationWorktreePath })
    if (mustSwitch)
      await refuseUnfinishedWork(gitRoot)
  }
  catch (error) {
    return { ...result, ...describeFailure(error) }
  }

  if (mustSwitch && !dirtyResolution && (await readDirtyState(gitRoot)).isDirty) {
    return {
      ...result,
      requiresDirtyResolution: true,
      branch: currentBranch,
      commitSha: await resolveHeadSha(gitRoot),
      message: 'Workspace has uncommitted changes.',
    }
  }

  const wish: Wish = { folder, targetBranch, createBranchName, conversationWorktreePath, dirtyResolution, currentBranch, signal }
  try {
    if (inWorktree)
      await useOwnWorktree(wish, result)
    else if (mustSwitch)
      await switchInPlace(wish, result)
    result.success = true
  }
  catch (error) {
    Object.assign(result, describeFailure(error))
  }
  const place = result.worktreePath ?? gitRoot
  return { ...result, branch: await resolveCurrentBranch(place), commitSha: await resolveHeadSha(place) }
}

async function checkNames(
  gitRoot: string,
  { targetBranch, createBranchName, isNameMissing }: { targetBranch?: string, createBranchName?: string, isNameMissing: boolean },
): Promise<void> {
  if (isNameMissing)
    throw new SetupError('missing_worktree_branch_name', 'Worktree branch name is required.')
  if (targetBranch && !await isBranchName(gitRoot, targetBranch))
    throw new SetupError('invalid_branch_name', 'Selected branch name is invalid.')
  if (createBranchName && !await isBranchName(gitRoot, createBranchName))
    throw new SetupError('invalid_branch_name', 'New branch name is invalid.')
  if (createBranchName && await localBranchExists(gitRoot, createBranchName))
    throw new SetupError('branch_exists', `Branch '${createBranchName}' already exists.`)
  if (targetBranch)
    await checkBranch(gitRoot, targetBranch)
}

async function checkBranch(gitRoot: string, branch: string): Promise<void> {
  if (!await localBranchExists(gitRoot, branch))
    throw new SetupError('branch_not_found', `Branch '${branch}' does not exist locally.`)
}

function describeFailure(error: unknown): Pick<Result, 'errorCode' | 'message'> {
  const { message } = error as Error
  const isInTheWay = /would be overwritten by (?:checkout|switch)|untracked working tree files would be overwritten/i.test(message)
  const errorCode = error instanceof SetupError ? error.code : isInTheWay ? 'untracked_conflict' : undefined
  return { ...(errorCode && { errorCode }), message }
}

/** Where a new branch begins. The name is whole, since a tag may be called the same. */
async function chooseBase({ folder: { gitRoot }, targetBranch, currentBranch }: Wish): Promise<string> {
  const base = targetBranch ?? currentBranch
  if (!base)
    return 'HEAD'
  await checkBranch(gitRoot, base)
  return `refs/heads/${base}`
}

/** Whether git's own work is done there. What still runs is the user's hook. */
async function isOnBranch(place: string, branch: string): Promise<boolean> {
  // Git holds a worktree locked until it is complete.
  const lock = existsSync(place) ? await askGit(place, ['rev-parse', '--git-path', 'locked']) : null
  return lock !== null && !existsSync(resolve(place, lock)) && await resolveCurrentBranch(place) === branch
}

/** Puts a working tree on a branch. The user's hook runs last and may fail or never end, but the branch stands by then: stopping the prompt ends the hook, and nothing before it. */
async function checkOut(gitRoot: string, args: string[], [place, branch]: [string, string], { signal }: Wish, result: Result): Promise<void> {
  const hook = new AbortController()
  async function endHook(): Promise<void> {
    while (!hook.signal.aborted && !await isOnBranch(place, branch).catch(() => false))
      await wait(HOOK_LOOK_MS)
    hook.abort()
  }
  signal.addEventListener('abort', endHook)
  if (signal.aborted)
    void endHook()
  try {
    await runGit(gitRoot, args, { signal: hook.signal })
  }
  catch (error) {
    if (!await isOnBranch(place, branch))
      throw error
    if (!hook.signal.aborted)
      result.message = (error as Error).message
  }
  finally {
    hook.abort()
    signal.removeEventListener('abort', endHook)
  }
}

async function switchTo(place: string, wish: Wish, result: Result): Promise<void> {
  const looseCommit = await resolveCurrentBranch(place) ? null : await resolveHeadSha(place)
  if (wish.createBranchName) {
    await checkOut(
      place,
      ['switch', '--quiet', '--no-track', '--create', wish.createBranchName, await chooseBase(wish)],
      [place, wish.createBranchName],
      wish,
      result,
    )
    result.didCreateBranch = true
  }
  else {
    await checkOut(place, ['switch', '--quiet', '--no-guess', wish.targetBranch!], [place, wish.targetBranch!], wish, result)
  }
  result.didSwitchBranch = true
  // Stashes do not count: they hold the commit for a moment only.
  if (looseCommit && !await askGit(place, ['for-each-ref', '--count=1', '--contains', looseCommit, 'refs/heads', 'refs/remotes', 'refs/tags']))
    result.leftCommit = looseCommit
}

/** Uncommitted changes are put aside first, so that they are still there when the switch fails. */
async function switchInPlace(wish: Wish, result: Result): Promise<void> {
  const { folder: { gitRoot }, dirtyResolution } = wish
  await chooseBase(wish)
  const isDiscarded = dirtyResolution === 'force'
  // Git cannot stash conflicts.
  if (isDiscarded && await askGit(gitRoot, ['ls-files', '--unmerged']))
    await runGit(gitRoot, ['reset', '--quiet'])
  const changes = isDiscarded || dirtyResolution === 'stash' ? await setChangesAside(gitRoot, !isDiscarded) : undefined
  try {
    await switchTo(gitRoot, wish, result)
  }
  catch (error) {
    const isBack = await changes?.bringBack().then(({ hasConflict }) => !hasConflict, () => false)
    if (isBack === false)
      (error as Error).message += `\n${changes!.note}`
    throw error
  }
  if (isDiscarded) {
    await changes?.discard()
  }
  else if (changes && (await changes.bringBack()).hasConflict) {
    result.stashPopConflict = true
    result.message = `Branch switched, but stashed changes had conflicts when reapplied. ${changes.note}`
  }
}

async function useOwnWorktree(wish: Wish, result: Result): Promise<void> {
  const { folder, targetBranch, createBranchName, conversationWorktreePath } = wish
  const { gitRoot, workspaceRelativeRoot } = folder
  const known = conversationWorktreePath ? await findWorktree(gitRoot, conversationWorktreePath) : undefined
  if (conversationWorktreePath && existsSync(conversationWorktreePath)) {
    if (!known)
      throw new Error(`${conversationWorktreePath} is not a worktree of this repository`)
    result.worktreePath = conversationWorktreePath
    if (createBranchName || (targetBranch && targetBranch !== known.branch))
      await switchTo(conversationWorktreePath, wish, result)
  }
  else {
    const path = conversationWorktreePath ?? await chooseWorktreePath(folder)
    const base = await chooseBase(wish)
    // Git still lists a worktree whose folder was deleted by hand. The new one goes on with its branch.
    const formerBranch = !createBranchName && known?.branch && (targetBranch ?? known.branch) === known.branch ? known.branch : undefined
    const branch = formerBranch ?? createBranchName ?? await drawBranchName(gitRoot)
    await checkOut(
      gitRoot,
      ['worktree', 'add', '--quiet', ...known ? ['--force'] : [], ...formerBranch ? [path, branch] : ['-b', branch, path, base]],
      [path, branch],
      wish,
      result,
    )
    // The worktree is of use even when submodules cannot be fetched.
    const missingSubmodules = await fetchSubmodules(path, folder)
    if (missingSubmodules.length > 0)
      result.missingSubmodules = missingSubmodules
    result.worktreePath = path
    result.didCreateWorktree = result.didSwitchBranch = true
    result.didCreateBranch = !formerBranch
  }

  result.effectiveWorkspacePath = workspaceRelativeRoot ? placeOnDisk(result.worktreePath, workspaceRelativeRoot) : result.worktreePath
  if (!statSync(result.effectiveWorkspacePath, { throwIfNoEntry: false })?.isDirectory())
    throw new SetupError('workspace_missing', 'Selected workspace path does not exist in the target branch.')
}

async function findWorktree(gitRoot: string, path: string) {
  if (!isAbsolute(path))
    throw new Error('conversationWorktreePath must be absolute')
  const realPath = await realpath(path).catch(() => resolve(path))
  return (await listWorktrees(gitRoot)).find(worktree => resolve(worktree.path) === realPath)
}
