import type { AgentModeGitState, BranchChanges } from './useBranchDraft.ts'
import { isTrustedFolder } from '../agents/trustedFolders.ts'
import { requestWorkspaceGit } from './requestWorkspaceGit.ts'

interface LostWorktree {
  path: string
  /** The same folder in the main working tree. */
  workspacePath: string
  /** Else the worktree is restored on a new branch. */
  hasBranch: boolean
  /** The request that restores the worktree. */
  changes: BranchChanges
}

const isWithin = (path: string, folder: string) => path.startsWith(folder) && /^(?:[\\/]|$)/.test(path.slice(folder.length))

/** The split's worktree, when its folder was deleted by other means. */
export async function findLostWorktree(workspacePath: string, saved: AgentModeGitState | null): Promise<LostWorktree | undefined> {
  const { worktreePath: path, gitRoot, branch } = saved ?? {}
  if (!path || !gitRoot || !isWithin(workspacePath, path))
    return undefined
  const inMainTree = gitRoot + workspacePath.slice(path.length)
  // A saved conversation may come from anybody, and name any folder.
  if (!isTrustedFolder(inMainTree))
    return undefined
  const listed = await requestWorkspaceGit('workspaceGit:listWorktrees', { workspacePath: gitRoot })
  if (listed.isErr)
    return undefined
  const known = listed.value.worktrees.find(worktree => worktree.path === path)
  if (known && !known.isMissing)
    return undefined
  const state = await requestWorkspaceGit('workspaceGit:getAgentModeState', { workspacePath: gitRoot })
  // After a merge, users often delete the worktree and its branch.
  const hasBranch = Boolean(branch && state.isOk && state.value.branches.includes(branch))
  return {
    path,
    workspacePath: inMainTree,
    hasBranch,
    // Git may have forgotten the worktree since; then a new branch goes on from the old one.
    changes: { useWorktree: true, conversationWorktreePath: path, ...!known && hasBranch && { targetBranch: branch! } },
  }
}
