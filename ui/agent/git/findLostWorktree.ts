import type { AgentModeGitState, BranchChanges } from './useBranchDraft.ts'
import { requestWorkspaceGit } from './requestWorkspaceGit.ts'

interface LostWorktree {
  path: string
  /** The same folder in the main working tree. */
  workspacePath: string
  /** What brings it back. */
  changes: BranchChanges
}

const isWithin = (path: string, folder: string) => path.startsWith(folder) && /^(?:[\\/]|$)/.test(path.slice(folder.length))

/** The split's worktree, when its folder was deleted by other means. Its branch is still in the repository. */
export async function findLostWorktree(workspacePath: string, saved: AgentModeGitState | null): Promise<LostWorktree | undefined> {
  const { worktreePath: path, gitRoot, branch } = saved ?? {}
  if (!path || !gitRoot || !isWithin(workspacePath, path))
    return undefined
  const listed = await requestWorkspaceGit('workspaceGit:listWorktrees', { workspacePath: gitRoot })
  if (listed.isErr)
    return undefined
  const known = listed.value.worktrees.find(worktree => worktree.path === path)
  if (known && !known.isMissing)
    return undefined
  return {
    path,
    workspacePath: gitRoot + workspacePath.slice(path.length),
    // Git may have forgotten it since; then a new branch goes on from the old one.
    changes: { useWorktree: true, conversationWorktreePath: path, ...!known && branch && { targetBranch: branch } },
  }
}
