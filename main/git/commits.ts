import type { WorkspaceGitCommitRequest, WorkspaceGitPushRequest, WorkspaceGitPushResult } from '#shared/channels/workspaceGit.ts'
import { resolveCurrentBranch, resolveHeadSha } from './branches.ts'
import { refuseRepositories } from './fileOperations.ts'
import { isInWorkspace, openGitFolder } from './gitFolder.ts'
import { askGit, runGit } from './runGit.ts'
import { findUnfinishedWork } from './unfinishedWork.ts'
import { refuseUnseen, refuseUnseenStaged } from './workspaceStatus.ts'

/** Throws when the folder is on another branch than the one that the user saw: a terminal or an agent's prompt may have switched it. */
async function refuseOtherBranch(gitRoot: string, shown: string | null | undefined): Promise<void> {
  if (shown && shown !== (await resolveCurrentBranch(gitRoot) ?? 'HEAD'))
    throw new Error('The branch has changed since it was shown')
}

export async function commitChanges({ workspacePath, message, stageAll, seen, branch }: WorkspaceGitCommitRequest, signal: AbortSignal): Promise<void> {
  signal.throwIfAborted()
  const folder = await openGitFolder(workspacePath)
  const { gitRoot, pathspec } = folder
  const text = message.trim()
  if (!text)
    throw new Error('Commit message cannot be empty')
  await refuseOtherBranch(gitRoot, branch)
  // Staging a conflict would mark it as solved.
  if (stageAll === true && await askGit(gitRoot, ['ls-files', '--unmerged', '--', pathspec]))
    throw new Error('There are conflicts. Solve them and stage their files first.')
  if (stageAll === true) {
    refuseRepositories(Object.keys(seen ?? {}))
    await refuseUnseen(gitRoot, pathspec, seen)
    await runGit(gitRoot, ['add', '--all', '--', pathspec], { signal })
  }
  else {
    await refuseUnseenStaged(gitRoot, pathspec, seen)
  }

  const staged = await runGit(gitRoot, ['diff', '--cached', '--name-only', '--no-renames', '-z'], { context: 'failed to check staged changes' })
  const stagedPaths = staged.stdout.split('\0').filter(Boolean)
  // A merge can be committed with nothing staged.
  if (!stagedPaths.some(path => isInWorkspace(path, folder)) && await findUnfinishedWork(gitRoot) !== 'merge')
    throw new Error('There are no staged changes to commit')
  if (!stagedPaths.every(path => isInWorkspace(path, folder)))
    throw new Error('There are staged changes outside this workspace folder. Commit from the repository root workspace to include them.')
  const lastCommit = await resolveHeadSha(gitRoot)
  try {
    await runGit(gitRoot, ['commit', '--quiet', '--file=-'], { input: text, signal })
  }
  catch (error) {
    // When the hook that was stopped runs after the commit, the commit stands.
    if (!signal.aborted || await resolveHeadSha(gitRoot) === lastCommit)
      throw error
  }
}

/** A server that says nothing for a minute will not answer any more. */
export const ENDS_SILENCE = ['-c', 'http.lowSpeedLimit=1', '-c', 'http.lowSpeedTime=60']

export async function pushChanges(
  { workspacePath, setUpstream, branch: shownBranch }: WorkspaceGitPushRequest,
  signal: AbortSignal,
): Promise<WorkspaceGitPushResult> {
  const { gitRoot } = await openGitFolder(workspacePath)
  await refuseOtherBranch(gitRoot, shownBranch)
  const branch = await resolveCurrentBranch(gitRoot)
  if (!branch)
    throw new Error('Cannot push from a detached HEAD state')
  if (!await resolveHeadSha(gitRoot))
    throw new Error('There is no commit yet that could be pushed')
  // Git knows where the user wants new branches to go, such as to a fork.
  const command = setUpstream ? ['-c', 'push.default=current', 'push', '--set-upstream'] : ['push']
  const { stderr, stdout } = await runGit(gitRoot, [...ENDS_SILENCE, ...command], {
    context: 'git push failed',
    signal,
  })
  const remote = await askGit(gitRoot, ['for-each-ref', '--format=%(push:remotename)', `refs/heads/${branch}`]) ?? 'origin'
  return { success: true, remote, branch, summary: stderr.trim() || stdout.trim() }
}
