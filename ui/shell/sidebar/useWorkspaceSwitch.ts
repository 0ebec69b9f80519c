import type { WorkspaceRow } from '#ui/data/schema/schema.ts'
import { readonly } from 'vue'
import { mayLeavePage } from '#ui/core/background/jobs.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { deferToast } from '#ui/core/notices/deferredToast.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { useAppRefresh } from '#ui/core/page/useAppRefresh.ts'
import { isSwitchingWorkspace } from '#ui/data/workspaces/isSwitchingWorkspace.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'

/** Says after the reload which workspace is open now. */
export function announceActiveWorkspace({ name }: WorkspaceRow): void {
  deferToast({ severity: 'success', summary: t('done'), detail: t('workspaces.switchAction.successMessage.detail', { workspaceName: name }), life: 3000 })
}

/** Opens another workspace and starts all screens anew on it. Answers whether it did, and tells the user when it cannot be opened. */
export function useWorkspaceSwitch() {
  const workspaces = useWorkspacesStore()
  const { refresh } = useAppRefresh()

  async function switchToWorkspace({ id, name }: WorkspaceRow): Promise<boolean> {
    if (id === workspaces.activeWorkspace?.id || isSwitchingWorkspace.value)
      return false
    isSwitchingWorkspace.value = true
    try {
      const opened = await mayLeavePage() && await workspaces.switchWorkspace(id)
      if (opened) {
        announceActiveWorkspace(opened)
        // The open conversation belongs to the former workspace.
        refresh('/')
        return true
      }
    }
    catch (error) {
      useAppToast().add({
        severity: 'error',
        summary: t('workspaces.switchAction.errorMessage.detail', { workspaceName: name }),
        detail: (error as Error).message,
        life: 5000,
      })
    }
    // The open workspace takes prompts again.
    isSwitchingWorkspace.value = false
    return false
  }

  return { isSwitching: readonly(isSwitchingWorkspace), switchToWorkspace }
}
