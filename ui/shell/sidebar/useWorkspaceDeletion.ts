/*
 * Deletes a workspace once the user has confirmed, and tells how it went. `deleteWorkspace` and
 * `confirmLocalRemoval` call each other: if the access token cannot be revoked, a second question
 * leads to a second run with `localOnly`. Whether the workspace was the open one decides if the
 * user is asked about leaving first, how the outcome is told and whether the app is refreshed.
 */
import type { WorkspaceRow } from '#ui/data/schema/schema.ts'
import { mayLeavePage } from '#ui/core/background/jobs.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatNotes, formatSentences } from '#ui/core/i18n/languageFormats.ts'
import { deferToast } from '#ui/core/notices/deferredToast.ts'
import { tellError, useAppToast } from '#ui/core/notices/toast.ts'
import { useAppRefresh } from '#ui/core/page/useAppRefresh.ts'
import { HalyxRevokeError } from '#ui/data/workspaces/revokeHalyxAccessToken.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { announceActiveWorkspace } from './useWorkspaceSwitch.ts'

const text = (name: string, workspaceName?: string) => t(`workspaces.deleteConfirmation.${name}`, { workspaceName })

/** Deletes a workspace after a question. A paired server that cannot be reached asks a second one. */
export function useWorkspaceDeletion() {
  const workspaces = useWorkspacesStore()
  const toast = useAppToast()
  const { confirmAction, confirmDelete } = useConfirmDialogs()

  async function deleteWorkspace(workspace: WorkspaceRow, localOnly = false): Promise<void> {
    const { id, name } = workspace
    // Read before the deletion, because afterwards the store's active workspace is the one that
    // took its place.
    const wasActive = workspaces.activeWorkspace?.id === id
    // Whoever chooses to stay ends it here, with nothing deleted.
    if (wasActive && !await mayLeavePage())
      return
    const deleted = await workspaces.deleteWorkspace(id, { localOnly })
    // Neither a success nor a final failure: this run ends, and the second question decides
    // whether another begins.
    if (deleted?.isErr && deleted.error instanceof HalyxRevokeError)
      return confirmLocalRemoval(workspace)
    // Also covers an answer of `undefined`. Without an error message the general text is shown
    // alone.
    if (!deleted?.isOk) {
      return tellError(
        deleted?.isErr && deleted.error.message
          ? t('labelled', { label: text('errorMessage.detail'), value: deleted.error.message })
          : text('errorMessage.detail'),
        8000,
      )
    }

    const { reasons, unreachableFolder } = deleted.value
    // Each of the two notes is a falsy value when it does not apply, and the branches below test
    // them as conditions.
    const tokenStays = localOnly && text('localHalyxRemovalSuccess', name)
    const filesStay = unreachableFolder && t('workspaces.filesStay', { workspaceName: name, folder: unreachableFolder })
    // The refresh below would take an ordinary notice away with the page, so for the open
    // workspace it is deferred.
    const tell = wasActive ? deferToast : toast.add
    // Reasons are listed only when no folder was unreachable; otherwise the note naming the folder
    // is shown instead, and stays for 15 seconds rather than 8.
    if (reasons.length > 0 && !filesStay)
      tell({ severity: 'warn', summary: text('successMessage.detail', name), detail: t('manageData.notAllRemoved', { reasons: formatNotes(reasons) }) })
    else if (tokenStays || filesStay)
      tell({ severity: 'warn', summary: t('warning'), detail: formatSentences([tokenStays, filesStay]), life: filesStay ? 15_000 : 8000 })
    else if (wasActive)
      announceActiveWorkspace(workspaces.activeWorkspace!)
    else
      tell({ severity: 'success', summary: t('done'), detail: text('successMessage.detail', name), life: 3000 })
    // Runs after the outcome has been handed over, whichever branch told it.
    if (wasActive)
      useAppRefresh().refresh('/')
  }

  const confirmLocalRemoval = (workspace: WorkspaceRow): Promise<void> => confirmAction({
    header: text('localHalyxRemovalTitle'),
    message: text('localHalyxRemovalDescription'),
    acceptLabel: text('deleteLocally'),
    acceptSeverity: 'danger',
    isAlwaysAsked: true,
    // Runs the whole deletion again, including the question about leaving the page if the
    // workspace is open.
    onConfirm: () => deleteWorkspace(workspace, true),
  })

  return {
    confirmDeletion: (workspace: WorkspaceRow): Promise<void> => confirmDelete({
      header: text('header'),
      message: text('message', workspace.name),
      onConfirm: () => deleteWorkspace(workspace),
    }),
  }
}
