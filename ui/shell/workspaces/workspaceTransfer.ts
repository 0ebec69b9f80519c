/*
 * Exports a workspace as a background job and tells the user how it ended; it also holds the flag
 * that shows the import dialog.
 */
import type { WorkspaceRow } from '#ui/data/schema/schema.ts'
import { ref } from 'vue'
import { runJob } from '#ui/core/background/jobs.ts'
import { translateDesktopError } from '#ui/core/i18n/desktopErrors.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { tellExported } from '#ui/core/notices/tellExported.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { exportWorkspace } from '#ui/data/workspaces/archives/workspaceArchives.ts'

/** The dialog stands beside the page; any menu opens it. */
export const isWorkspaceImportVisible = ref(false)

export async function downloadWorkspace(workspace: WorkspaceRow): Promise<void> {
  const toast = useAppToast()
  // Read first, so the messages keep the name from the start even if the workspace is renamed
  // meanwhile.
  const workspaceName = workspace.name
  // The job's signal goes on to the export, so that stopping the job can end the export as well.
  const exported = await runJob({ name: t('workspaces.exportWorkspace.title') }, ({ signal }) => exportWorkspace(workspace, signal))
  if (exported.isOk)
    return tellExported(t('workspaces.exportWorkspace.successMessage.detail', { workspaceName, fileName: exported.value.fileName }), exported.value.unreadable)
  // A stopped export is no failure, so it is neither logged nor shown as an error.
  if (exported.error.name === 'AbortError')
    return
  logError('Failed to export a workspace', exported.error)
  toast.add({
    severity: 'error',
    summary: t('workspaces.exportWorkspace.errorMessage.detail', { workspaceName }),
    detail: translateDesktopError(exported.error.message),
    life: 15_000,
  })
}
