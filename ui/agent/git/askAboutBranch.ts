import type { WorkspaceGitAgentModeSetupRequest } from '#shared/git/workspaceGit.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'

type DirtyResolution = NonNullable<WorkspaceGitAgentModeSetupRequest['dirtyResolution']>

/** What becomes of uncommitted changes when the branch changes. Closing the question answers nothing. */
export async function askAboutUncommittedChanges(): Promise<DirtyResolution | undefined> {
  let answer: DirtyResolution | undefined
  await useConfirmDialogs().confirmAction({
    header: t('agentMode.git.uncommitted'),
    message: t('agentMode.git.uncommittedMessage'),
    acceptLabel: t('agentMode.git.stash'),
    onConfirm: () => (answer = 'stash'),
    otherLabel: t('agentMode.git.forceDiscard'),
    onOther: () => (answer = 'force'),
  })
  return answer
}

/** Whether a worktree that was deleted by other means is to be made again. */
export async function askToRestoreWorktree({ path, hasBranch }: { path: string, hasBranch: boolean }): Promise<boolean> {
  let isWanted = false
  await useConfirmDialogs().confirmAction({
    header: t('agentMode.git.worktreeGone'),
    message: t(hasBranch ? 'agentMode.git.worktreeGoneMessage' : 'agentMode.git.worktreeAndBranchGoneMessage', { path }),
    acceptLabel: t('agentMode.git.restoreWorktree'),
    isAlwaysAsked: true,
    onConfirm: () => (isWanted = true),
  })
  return isWanted
}
